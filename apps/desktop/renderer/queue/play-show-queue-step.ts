import { ownField } from '#contracts/core/shape.ts'
import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { createAudioMaterialPlaybackCommand, createAudioMaterialSeekCommand } from '#contracts/material/audio-material-command.ts'
import type { OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { createPresentationOpenCommand } from '#contracts/presentation/presentation-command.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { ShowQueueStep } from '#contracts/queue/show-queue.ts'
import {
  createScenePreviewAssignCommand,
  createSceneQueueVideoLoopReleaseCommand,
  createSceneTakeCommand,
} from '#contracts/scene/scene-command.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { createVideoPlaybackCommand, createVideoSeekCommand } from '#contracts/video/create-video-command.ts'
import { overlayGroupLayers } from '#domain/overlay/overlay-group.ts'
import { canAdvanceOnEnd, canLoopShowQueueMaterial, hasShowQueueAction } from '#domain/queue/show-queue-step.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import type { StepRun } from './show-queue-runner.ts'

interface CommandPort {
  handle(command: object): Promise<unknown>
}

export interface QueueOverlays {
  readonly slots: () => readonly (OverlayDefinition | null)[]
  readonly showSlots: (slots: readonly number[]) => Promise<unknown>
}

export interface StepPlayerOptions {
  readonly sceneCommands: CommandPort
  readonly videoCommands: CommandPort
  readonly audioMaterialCommands: CommandPort
  readonly presentationCommands: CommandPort
  readonly overlays: QueueOverlays | undefined
  /** Settles once the cards and takes that the operator has pressed are there, or never will be. */
  readonly operatorIsAnswered: () => Promise<unknown>
  /** The same for his takes alone. */
  readonly operatorHasTaken: () => Promise<unknown>
  readonly findMaterial: (materialId: string) => Material | undefined
  readonly generation: () => number | undefined
  /** What is on Program when a step brings nothing. */
  readonly lastProgram: () => string | null
  readonly stamp: () => CommandStamp
  readonly idFactory: () => string
}

/** The operator has put another card on Preview while a step was on its way over it. */
const CAME_BETWEEN = [SCENE_SUPERSEDED, 'SCENE_CANDIDATE_STALE', 'SCENE_PREVIEW_CHANGED']
const MOST_TRIES = 10
/** Milliseconds for which a card that the operator has pressed can hold a step up. */
const PATIENCE = 5000

const isOk = (answer: unknown) => ownField(answer, 'ok') === true

function assertPlayable(step: ShowQueueStep, material: Material | undefined, continueQueue: boolean): void {
  if (!hasShowQueueAction(step)) throw new Error('Выберите материал или оверлеи для этого шага.')
  if (step.materialId !== null && !material) throw new Error('Материал этого шага недоступен.')
  if (continueQueue && step.advance === 'ended' && !canAdvanceOnEnd(material))
    throw new Error('Для этого материала выберите время или ручной переход.')
}

/** What can't be shown must be known before the material is on air. */
function assertOverlays(group: readonly number[], overlays: QueueOverlays | undefined): void {
  const layers = group.length > 0 ? overlayGroupLayers(overlays?.slots() ?? [], group) : []
  if (layers.some((layer) => ownField(layer, 'sourceAvailable') === false))
    throw new Error('Один из оверлеев этого шага недоступен.')
}

/** Carries a step of a queue out on the main direction: material to Preview, from its beginning, to Program, then overlays. */
export function createShowQueueStepPlayer(options: StepPlayerOptions) {
  const {
    sceneCommands,
    videoCommands,
    audioMaterialCommands,
    presentationCommands,
    overlays,
    operatorIsAnswered,
    operatorHasTaken,
    findMaterial,
    generation,
    lastProgram,
    stamp,
    idFactory,
  } = options
  /** Whatever direction the page shows, queues play on the main one. */
  const send = (port: CommandPort, command: object) => port.handle({ ...command, directionId: 'main' })

  async function cue({ id: materialId, kind, settings }: Material): Promise<void> {
    const surface = 'preview'
    if (kind === 'video') {
      const start = settings['pingPong'] === true ? 0 : Number(settings['trimStart']) || 0
      await send(videoCommands, createVideoSeekCommand({ ...stamp(), materialId, surface, positionSeconds: start }))
    } else if (kind === 'audio') {
      await send(audioMaterialCommands, createAudioMaterialSeekCommand({ ...stamp(), materialId, surface, position: 0 }))
    }
  }

  async function play({ id: materialId, kind }: Material): Promise<void> {
    const order = { ...stamp(), materialId, surface: 'program', action: 'play' } as const
    if (kind === 'video') await send(videoCommands, createVideoPlaybackCommand(order))
    else if (kind === 'audio') await send(audioMaterialCommands, createAudioMaterialPlaybackCommand(order))
  }

  /** Answers the event of the take, or nothing when the step is no longer wanted. */
  async function take(
    step: ShowQueueStep,
    material: Material,
    sessionGeneration: number,
    { continueQueue, retainStepResource }: StepRun,
    isWanted: () => boolean,
    mayGoOn: () => Promise<boolean>,
  ): Promise<unknown> {
    const materialId = material.id
    if (isLiveSlideShow(material)) {
      await presentationCommands.handle(createPresentationOpenCommand({ ...stamp(), materialId }))
      if (!(await mayGoOn())) return undefined
    }
    // A player that still has to move tells for a moment where the song was heard last, and the take would believe it.
    if (material.kind === 'audio') await cue(material)
    const assigned = await send(sceneCommands, createScenePreviewAssignCommand({ ...stamp(), materialId, isAutomatic: true }))
    if (!isWanted()) return undefined
    if (!isOk(assigned)) throw new Error('Не удалось подготовить материал в предпросмотре.')
    await cue(material)
    if (!(await mayGoOn())) return undefined

    const { transition } = step
    const isLooped = continueQueue && canLoopShowQueueMaterial(step, material)
    const queueVideoLoop = isLooped ? { enabled: step.loopMaterial !== false, token: idFactory() } : undefined
    if (queueVideoLoop) {
      const { token } = queueVideoLoop
      retainStepResource(() => send(sceneCommands, createSceneQueueVideoLoopReleaseCommand({ ...stamp(), token })))
    }
    const expectedPreview = { materialId, sessionGeneration }
    const answer = await send(
      sceneCommands,
      createSceneTakeCommand({ ...stamp(), transition, expectedPreview, ...(queueVideoLoop && { queueVideoLoop }) }),
    )
    if (!isWanted()) return undefined
    const event = ownField(answer, 'event')
    if (!isOk(answer) || ownField(ownField(event, 'scene'), 'programMaterialId') !== materialId)
      throw new Error('Не удалось вывести материал на основной экран.')
    return event
  }

  /** Another card on Preview only holds a step up. */
  async function insist(attemptTake: () => Promise<unknown>, mayGoOn: () => Promise<boolean>): Promise<unknown> {
    for (let attempt = 1; ; ++attempt) {
      try {
        return await attemptTake()
      } catch (error) {
        if (!CAME_BETWEEN.includes(failureCode(error) ?? '') || attempt === MOST_TRIES) throw error
        // The command that came between has only begun.
        await Promise.race([operatorIsAnswered(), new Promise((resolve) => setTimeout(resolve, PATIENCE))])
        if (!(await mayGoOn())) return undefined
      }
    }
  }

  async function showOverlays(slots: readonly number[]): Promise<void> {
    const answer = await overlays?.showSlots(slots)
    if (ownField(answer, 'ok') !== false) return
    const message = ownField(ownField(answer, 'error'), 'message')
    throw new Error(typeof message === 'string' ? message : 'Не удалось показать оверлеи этого шага.')
  }

  return async (step: ShowQueueStep, run: StepRun): Promise<string | null> => {
    const session = generation()
    const isWanted = () => run.isCurrent() && generation() === session
    const material = step.materialId === null ? undefined : findMaterial(step.materialId)
    assertPlayable(step, material, run.continueQueue)
    assertOverlays(step.overlaySlots, overlays)
    const before = lastProgram()
    /** Whoever takes something himself while a step is on its way ends it. */
    async function mayGoOn(): Promise<boolean> {
      await operatorHasTaken()
      if (isWanted() && lastProgram() !== before) throw new Error('Оператор выбрал другую команду.')
      return isWanted()
    }
    let isOnAir = false
    try {
      if (material) {
        const event = await insist(() => take(step, material, session ?? 0, run, isWanted, mayGoOn), mayGoOn)
        if (event === undefined) return null
        isOnAir = true
        run.programCommitted(material.id)
        if (ownField(ownField(event, 'programPresentation'), 'playing') !== true) await play(material)
      } else run.programCommitted(lastProgram())
      if (isWanted() && step.overlaySlots.length > 0) await showOverlays(step.overlaySlots)
      return material?.id ?? lastProgram()
    } catch (error) {
      if (!material) throw error
      const isTakenByHim = !isOnAir && lastProgram() !== before && lastProgram() === material.id
      if (isTakenByHim) run.programCommitted(material.id)
      else if (!isOnAir) throw new Error(`Материал «${material.name}» не показан. ${userFacingError(error)}`, { cause: error })
      throw new Error(`Материал уже на основном экране. ${userFacingError(error)}`, { cause: error })
    }
  }
}
