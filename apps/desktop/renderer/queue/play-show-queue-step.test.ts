import { expect, test } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { ShowQueueStep } from '#contracts/queue/show-queue.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { createShowQueueStepPlayer } from './play-show-queue-step.ts'
import type { StepRun } from './show-queue-runner.ts'

const SONG = 'song'
const song = { id: SONG, name: 'Song', kind: 'audio', settings: {} } as unknown as Material
const step = { id: '1', materialId: SONG, overlaySlots: [], transition: { type: 'cut', durationMs: 0 }, advance: 'manual' }

const [ASSIGN, TAKE] = ['scene.preview.assign.v1', 'scene.take.v1']

interface Operator {
  /** What he takes himself. */
  readonly takes?: string
  /** The command of the step that he comes between with it. */
  readonly during?: string
  /** How the step's first take ends. */
  readonly failure?: string
}

/** A scene in which the operator comes between the step and Program once. */
function setUp({ takes, during, failure = SCENE_SUPERSEDED }: Operator) {
  let program = 'before'
  const sent: string[] = []
  const committed: unknown[] = []
  /** How many commands the scene had got each time that the song was moved. */
  const movedAfter: number[] = []
  const quiet = { handle: async () => ({ ok: true }) }
  const playStep = createShowQueueStepPlayer({
    sceneCommands: {
      async handle(command) {
        const { type } = command as { type: string }
        sent.push(type)
        if (type !== TAKE) return { ok: true }
        if (sent.indexOf(TAKE) === sent.length - 1) throw codedError(failure, 'Оператор выбрал другую команду.')
        return { ok: true, event: { scene: { programMaterialId: SONG }, programPresentation: { playing: true } } }
      },
    },
    videoCommands: quiet,
    audioMaterialCommands: { handle: async () => movedAfter.push(sent.length) },
    presentationCommands: quiet,
    overlays: undefined,
    operatorIsAnswered: async () => {},
    async operatorHasTaken() {
      if (takes !== undefined && sent.at(-1) === during) program = takes
    },
    findMaterial: () => song,
    generation: () => 1,
    lastProgram: () => program,
    stamp: () => ({ commandId: 'c', createdAt: 'now' }),
    idFactory: () => 'id',
  })
  const run: StepRun = {
    isCurrent: () => true,
    continueQueue: true,
    programCommitted: (materialId) => committed.push(materialId),
    retainStepResource() {},
  }
  return { sent, committed, movedAfter, play: () => playStep(step as unknown as ShowQueueStep, run) }
}

test.each([SCENE_SUPERSEDED, 'SCENE_PREVIEW_CHANGED'])(
  'a card that the operator puts on Preview only holds a step up: %s',
  async (failure) => {
    const { sent, play } = setUp({ failure })
    expect(await play()).toBe(SONG)
    expect(sent).toEqual([ASSIGN, TAKE, ASSIGN, TAKE])
  },
)

test('a song stands at its beginning before it comes to Preview', async () => {
  const { movedAfter, play } = setUp({})
  await play()
  expect(movedAfter[0]).toBe(0)
})

test.each([
  { during: ASSIGN, steps: [ASSIGN] },
  { during: TAKE, steps: [ASSIGN, TAKE] },
])('what the operator takes himself while a step is on its way stays on Program: $during', async ({ during, steps }) => {
  const other = setUp({ takes: 'his own', during })
  await expect(other.play()).rejects.toThrow('Материал «Song» не показан. Оператор выбрал другую команду.')
  expect([other.sent, other.committed]).toEqual([steps, []])
  const same = setUp({ takes: SONG, during })
  await expect(same.play()).rejects.toThrow('Материал уже на основном экране. Оператор выбрал другую команду.')
  expect([same.sent, same.committed]).toEqual([steps, [SONG]])
})
