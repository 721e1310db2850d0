import { expect, test } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { ShowQueueStep } from '#contracts/queue/show-queue.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { createShowQueueStepPlayer } from './play-show-queue-step.ts'

const SONG = 'song'
const song = { id: SONG, name: 'Song', kind: 'audio', settings: {} } as unknown as Material
const step = { id: '1', materialId: SONG, overlaySlots: [], transition: { type: 'cut', durationMs: 0 }, advance: 'manual' }

/** A scene in which the operator comes between the step and Program once. */
function setUp(operator: { readonly puts: 'preview' | 'program'; readonly failure: string }) {
  let program: string | null = 'before'
  let isDisturbed = false
  const takes: string[] = []
  const quiet = { handle: async () => ({ ok: true }) }
  const playStep = createShowQueueStepPlayer({
    sceneCommands: {
      async handle(command) {
        const { type } = command as { type: string }
        if (type !== 'scene.take.v1') return { ok: true }
        takes.push(type)
        if (isDisturbed)
          return { ok: true, event: { scene: { programMaterialId: SONG }, programPresentation: { playing: true } } }
        isDisturbed = true
        throw codedError(operator.failure, 'Оператор выбрал другую команду.')
      },
    },
    videoCommands: quiet,
    audioMaterialCommands: quiet,
    presentationCommands: quiet,
    overlays: undefined,
    async operatorIsAnswered() {
      if (operator.puts === 'program') program = 'his own'
    },
    findMaterial: () => song,
    generation: () => 1,
    lastProgram: () => program,
    stamp: () => ({ commandId: 'c', createdAt: 'now' }),
    idFactory: () => 'id',
  })
  const run = { isCurrent: () => true, continueQueue: true, programCommitted() {}, retainStepResource() {} }
  return { takes, play: () => playStep(step as unknown as ShowQueueStep, run) }
}

test.each([SCENE_SUPERSEDED, 'SCENE_PREVIEW_CHANGED'])(
  'a card that the operator puts on Preview only holds a step up: %s',
  async (failure) => {
    const { takes, play } = setUp({ puts: 'preview', failure })
    expect(await play()).toBe(SONG)
    expect(takes).toHaveLength(2)
  },
)

test.each([SCENE_SUPERSEDED, 'SCENE_CANDIDATE_STALE'])(
  'what the operator takes himself while a step is on its way stays on Program: %s',
  async (failure) => {
    const { takes, play } = setUp({ puts: 'program', failure })
    await expect(play()).rejects.toThrow('Оператор выбрал другую команду.')
    expect(takes).toHaveLength(1)
  },
)
