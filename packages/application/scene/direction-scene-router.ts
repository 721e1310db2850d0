import type { CommandEnvelope, DomainEvent } from '#contracts/core/envelopes.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import {
  ADDITIONAL_DIRECTION_IDS,
  assertDirection,
  DIRECTION_IDS,
  directionSurface,
  isDirectionStage,
  MAIN_DIRECTION_ID,
  surfaceDirection,
  type DirectionId,
  type DirectionStage,
} from '#contracts/output/directions.ts'
import type { ProjectDocument, StoredScene } from '#contracts/project/project-document.ts'
import type { ExpectedPreview, QueueVideoLoop } from '#contracts/scene/scene-command.ts'
import { CUT, type SceneEvent, type SceneSnapshot } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createPublisher } from '../core/publisher.ts'
import { settleOwners } from '../core/settle-owners.ts'
import type { SceneCoordinator } from './scene-coordinator.ts'
import type { SurfaceRefreshOptions } from './scene-refresh.ts'
import type { RestoreSceneOptions } from './scene-restore.ts'
import { storedDirectionScene } from './scoped-scene-project.ts'

export interface DirectionScene extends SceneCoordinator {
  /** Resolves once the scene that the project holds has been shown. */
  ready?(): Promise<unknown>
}

/** What a direction shows, and since which revision of its scene. */
export interface DirectionPresentations {
  readonly preview: ScenePresentation | null
  readonly program: ScenePresentation | null
  readonly previewRevision: number
  readonly programRevision: number
}

export interface DirectionSceneRouterOptions {
  /** The scene of the main direction. It is disposed by its owner. */
  readonly primary: DirectionScene
  readonly createDirection: (directionId: DirectionId) => DirectionScene
  /** Finished before a selection takes effect. */
  readonly onSelect?: (
    directionId: DirectionId,
    scene: DirectionScene,
    shown: DirectionPresentations,
    isCurrent: () => boolean,
  ) => unknown
  readonly onScene?: (directionId: DirectionId, event: SceneEvent, shown: DirectionPresentations) => void
  readonly onError?: (error: unknown) => void
  /** Whether a direction is restored even when the project holds nothing for it. */
  readonly shouldRestore?: (directionId: DirectionId) => boolean
}

/** A direction that was cleared of materials, and what stood there before. */
export type ClearedDirection = readonly [scene: DirectionScene, before: StoredScene]

const NOTHING: DirectionPresentations = Object.freeze({ preview: null, program: null, previewRevision: 0, programRevision: 0 })

function follow(shown: DirectionPresentations, event: SceneEvent): DirectionPresentations {
  switch (event.type) {
    case 'scene.program.committed.v1': {
      const { revision } = event.scene
      const { previewPresentation: preview, programPresentation: program } = event
      return { preview, program, previewRevision: revision, programRevision: revision }
    }
    case 'scene.preview.changed.v1':
      return { ...shown, preview: event.presentation, previewRevision: event.scene.revision }
    case 'scene.surface.refreshed.v1':
      return { ...shown, [event.surface]: event.presentation, [`${event.surface}Revision`]: event.scene.revision }
    default:
      return shown
  }
}

/** Knows the scene of every direction. Those of the additional ones are made when they are first needed. */
export function createDirectionSceneRouter({
  primary,
  createDirection,
  onSelect = () => {},
  onScene = () => {},
  onError = () => {},
  shouldRestore = () => false,
}: DirectionSceneRouterOptions) {
  interface Direction {
    readonly scene: DirectionScene
    shown: DirectionPresentations
    readonly stopListening: () => void
  }
  const directions = new Map<DirectionId, Direction>()
  const selectedEvents = createPublisher<SceneEvent>()
  const allEvents = createPublisher<SceneEvent>()
  let selected: DirectionId = MAIN_DIRECTION_ID
  /** Rises with every selection: only the newest takes effect. */
  let selection = 0
  let disposed = false
  /** Aborted when a project gets no more time to bring back its sources; absent when they are there. */
  let opening: AbortSignal | undefined

  /** Shown before its sources are there, a scene would only turn its display black. */
  function create(directionId: DirectionId): DirectionScene {
    const scene = createDirection(directionId)
    return { ...scene, ready: async () => (opening?.aborted === false ? undefined : scene.ready?.()) }
  }

  function add(directionId: DirectionId, scene: DirectionScene): Direction {
    const direction: Direction = {
      scene,
      shown: NOTHING,
      stopListening: scene.subscribe((event) => {
        direction.shown = follow(direction.shown, event)
        try {
          onScene(directionId, event, direction.shown)
        } catch (error) {
          onError(error)
        }
        const addressed = { ...event, directionId }
        allEvents.publish(addressed)
        if (directionId === selected) selectedEvents.publish(addressed)
      }),
    }
    directions.set(directionId, direction)
    return direction
  }
  add(MAIN_DIRECTION_ID, primary)

  function direction(directionId: DirectionId): Direction {
    if (disposed) throw new Error('DIRECTION_SCENES_DISPOSED')
    return directions.get(assertDirection(directionId)) ?? add(directionId, create(directionId))
  }
  const owner = (directionId: DirectionId = selected) => direction(directionId).scene
  const shownBy = (directionId: DirectionId) => directions.get(directionId)?.shown ?? NOTHING
  const additional = () => [...directions.values()].filter(({ scene }) => scene !== primary)

  const snapshot = () => ({ ...owner().snapshot(), directionId: selected })

  function publishSelection(): void {
    const { preview, program } = shownBy(selected)
    selectedEvents.publish({
      type: 'scene.program.committed.v1',
      directionId: selected,
      selectionOnly: true,
      scene: owner().snapshot(),
      previewPresentation: preview,
      programPresentation: program,
      transition: CUT,
    })
  }

  async function select(directionId: DirectionId) {
    assertDirection(directionId)
    selection += 1
    const own = selection
    const isCurrent = () => !disposed && own === selection
    const { scene, shown } = direction(directionId)
    await onSelect(directionId, scene, shown, isCurrent)
    if (isCurrent()) {
      selected = directionId
      publishSelection()
    }
    return snapshot()
  }

  async function clearMaterials(materialIds: readonly string[]): Promise<readonly ClearedDirection[]> {
    const cleared: ClearedDirection[] = []
    try {
      for (const { scene } of additional()) {
        const before = scene.wanted()
        const { previewMaterialId, programMaterialId } = before
        if (!materialIds.some((id) => id === previewMaterialId || id === programMaterialId)) continue
        await scene.removeMaterials(materialIds, { keepMaterials: true })
        cleared.push([scene, before])
      }
    } catch (error) {
      await restoreCleared(cleared)
      throw error
    }
    return cleared
  }

  /** Before another project's sources are restored: what belonged to the old one goes. */
  async function reset(signal?: AbortSignal): Promise<void> {
    opening = signal
    selection += 1
    await onSelect(MAIN_DIRECTION_ID, primary, shownBy(MAIN_DIRECTION_ID), () => !disposed)
    const old = additional()
    for (const { stopListening } of old) stopListening()
    for (const directionId of ADDITIONAL_DIRECTION_IDS) directions.delete(directionId)
    selected = MAIN_DIRECTION_ID
    // A source that did not let go must not keep the next project from opening.
    await settleOwners(old.map(({ scene }) => scene.dispose)).catch(onError)
  }

  async function restore(project: ProjectDocument, options: RestoreSceneOptions = {}): Promise<void> {
    opening = undefined
    const failures: unknown[] = []
    for (const directionId of ADDITIONAL_DIRECTION_IDS) {
      const scene = storedDirectionScene(project, directionId)
      const isEmpty = scene.previewMaterialId === null && scene.programMaterialId === null
      if (isEmpty && !shouldRestore(directionId)) continue
      // One output that does not come back must not keep the other dark.
      await owner(directionId)
        .restoreProject(options)
        .catch((error: unknown) => failures.push(error))
      options.signal?.throwIfAborted()
    }
    publishSelection()
    if (failures.length > 0) throw failures[0]
  }

  /** Material services know every surface by its own name; the page says "preview" and "program" of a direction. */
  function mapCommand<Command extends CommandEnvelope>(command: Command): Command {
    const surface = ownField(command.payload, 'surface')
    if (command.type === 'audio-material.clock.v1' || !isRecord(command.payload) || !isDirectionStage(surface)) return command
    const ownSurface = directionSurface(command.directionId ?? selected, surface)
    return { ...command, payload: { ...command.payload, surface: ownSurface } }
  }

  function mapEvent<Event extends DomainEvent>(event: Event): Event {
    const directionId = surfaceDirection(event['surface'])
    if (directionId === null || directionId !== selected) return event
    const surface = event['surface'] === directionSurface(directionId, 'preview') ? 'preview' : 'program'
    return { ...event, surface, directionId }
  }

  async function dispose(): Promise<void> {
    if (disposed) return
    try {
      await reset()
    } finally {
      disposed = true
      for (const { stopListening } of directions.values()) stopListening()
      selectedEvents.dispose()
      allEvents.dispose()
    }
  }

  return Object.freeze({
    owner,
    select,
    selected: () => selected,
    snapshot,
    presentation: (directionId: DirectionId, stage: DirectionStage = 'program') => structuredClone(shownBy(directionId)[stage]),
    presentationRevision: (directionId: DirectionId, stage: DirectionStage = 'program') =>
      shownBy(directionId)[`${stage}Revision`],
    /** The material that takes a direction's Preview as soon as it is ready. */
    comingToPreview: (directionId: DirectionId) => directions.get(directionId)?.scene.comingToPreview(),
    assignPreview: async (materialId: string, directionId?: DirectionId, isAutomatic?: boolean) =>
      owner(directionId).assignPreview(materialId, isAutomatic),
    take: async (
      transition?: unknown,
      directionId?: DirectionId,
      expectedPreview?: ExpectedPreview,
      queueVideoLoop?: QueueVideoLoop,
    ) => owner(directionId).take(transition, expectedPreview, queueVideoLoop),
    releaseQueueVideoLoop: async (token: string, directionId: DirectionId = selected) =>
      directions.get(directionId)?.scene.releaseQueueVideoLoop(token),
    async refreshMaterial(materialId: string): Promise<void> {
      await Promise.all(additional().map(({ scene }) => scene.refreshMaterial(materialId)))
    },
    async recoverSource(materialId: string): Promise<void> {
      await Promise.all([...directions.values()].map(({ scene }) => scene.recoverSource(materialId)))
    },
    /** Null for a surface of no direction. */
    async refreshSurface(materialId: string, surface: string, options?: SurfaceRefreshOptions): Promise<SceneSnapshot | null> {
      const directionId = surfaceDirection(surface)
      if (directionId === null) return null
      const stage = surface === directionSurface(directionId, 'preview') ? 'preview' : 'program'
      return owner(directionId).refreshSurface(materialId, stage, options)
    },
    clearMaterials,
    mapCommand,
    mapEvent,
    /** Events of the selected direction. */
    subscribe: selectedEvents.subscribe,
    subscribeAll: allEvents.subscribe,
    reset,
    restore,
    dispose,
    diagnostics: () =>
      DIRECTION_IDS.map((id) => {
        const scene = directions.get(id)?.scene.snapshot() ?? null
        return { id, selected: id === selected, created: scene !== null, scene }
      }),
  })
}

/** Puts directions back after a removal that failed elsewhere. All are tried, whatever becomes of each. */
export async function restoreCleared(cleared: readonly ClearedDirection[]): Promise<void> {
  await Promise.allSettled(cleared.map(([scene, before]) => scene.restore(before)))
}

export type DirectionSceneRouter = ReturnType<typeof createDirectionSceneRouter>
