import { createPublisher } from '#application/core/publisher.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  assertDirection,
  directionSurface,
  isAdditionalDirection,
  type AdditionalDirectionId,
  type DirectionId,
} from '#contracts/output/directions.ts'
import { outputPage } from '#contracts/project/normalize-catalog.ts'
import type { CatalogPage, ProjectDocument } from '#contracts/project/project-document.ts'
import type { ProgramCommittedEvent, SceneSnapshot } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import {
  createStreamCatalogReadModel,
  type EventSource,
  type StageSceneEvent,
  type StreamCatalogOptions,
} from '../stream/stream-catalog-read-model.ts'

/** How a direction stands when its workspace is opened. */
export interface DirectionConnection {
  readonly directionId: DirectionId
  readonly sourceDirectionId: DirectionId
  readonly scene: SceneSnapshot
  readonly awaited: NonNullable<ProgramCommittedEvent['awaited']>
  readonly previewPresentation: MaterialPresentation | null
  readonly programPresentation: MaterialPresentation | null
  readonly program: { readonly revision: number; readonly materialId: string | null }
}

/** A scene event of a further output, with the direction whose scene it shows. */
export interface DirectionSceneEvent extends DomainEvent, Partial<Omit<DirectionConnection, 'program'>> {
  readonly program?: DirectionConnection['program']
  readonly surface?: string
  readonly presentation?: MaterialPresentation | null
}

export interface DirectionWorkspaceModelOptions extends Pick<
  StreamCatalogOptions,
  'projectEvents' | 'materialEvents' | 'onPageMissing'
> {
  readonly sceneEvents: EventSource<DirectionSceneEvent>
}

const FIRST = 'physical-1'
/** Until a direction has told how it stands, its stages are empty. */
const EMPTY = { scene: { revision: 0, previewMaterialId: null, programMaterialId: null } }

/** The scene and the materials of one further output, as the cards and transports of a workspace read them. */
export function createDirectionWorkspaceModel({
  projectEvents,
  materialEvents,
  sceneEvents,
  onPageMissing = () => {},
}: DirectionWorkspaceModelOptions) {
  const stages = createPublisher<DomainEvent & StageSceneEvent>()
  let direction: AdditionalDirectionId | undefined
  let source: DirectionId | undefined
  let project: ProjectDocument | undefined
  let showsLibrary = false
  let isVisible = false
  let programRevision = 0
  let awaited: DirectionConnection['awaited'] = {}

  const sourceOf = () => source ?? direction ?? FIRST
  const page = (): CatalogPage | null => (project && direction ? outputPage(project, direction) : null)

  const catalog = createStreamCatalogReadModel({
    projectEvents: {
      subscribe: (listener) =>
        projectEvents.subscribe((event) => {
          project = event.project ?? project
          listener(event)
        }),
    },
    materialEvents: Object.fromEntries(
      Object.entries(materialEvents).map(([kind, events]) => [
        kind,
        {
          subscribe: (listener: (event: never) => void) =>
            events.subscribe((event) => {
              if (isVisible || ownField(event, 'purpose') !== 'clock-observation') listener(event as never)
            }),
        },
      ]),
    ),
    sceneEvents: { subscribe: (listener) => stages.subscribe(listener) },
    onPageMissing: (error) => isVisible && onPageMissing(error),
    // Nobody sees the cards of a closed workspace, and a catalogue may hold thousands.
    selectMaterialIds({ workspace: { catalog: stored } }) {
      if (!isVisible) return []
      return (
        (!showsLibrary && page()?.materialIds) || (stored.materialOrder ?? stored.pages.flatMap(({ materialIds }) => materialIds))
      )
    },
    roleSurfaces: () => ({
      preview: directionSurface(sourceOf(), 'preview'),
      live: directionSurface(sourceOf(), 'program'),
    }),
  })

  function adapt(event: DirectionSceneEvent): void {
    const { directionId, scene, sourceDirectionId, program, surface, presentation = null } = event
    if (!direction || directionId !== direction || !scene) return
    source = sourceDirectionId ?? sourceOf()
    awaited = event.awaited ?? {}
    const touched = changedStages(event)
    if (touched.length === 0) return
    if (touched.includes('program')) programRevision = program?.revision ?? scene.revision
    const isPreview = event.type === 'scene.preview.changed.v1' || surface === 'preview'
    stages.publish({
      type: event.type,
      surfaces: touched.map((stage) => directionSurface(sourceOf(), stage)),
      scene: {
        revision: scene.revision,
        previewMode: 'custom',
        previewMaterialId: scene.previewMaterialId,
        liveMode: 'custom',
        liveMaterialId: scene.programMaterialId,
      },
      previewPresentation: isPreview ? presentation : (event.previewPresentation ?? null),
      livePresentation: event.programPresentation ?? (surface === 'program' ? presentation : null),
    })
  }

  function select(directionId: unknown, connection?: DirectionConnection): void {
    const wanted = assertDirection(directionId)
    if (!isAdditionalDirection(wanted))
      throw codedError('DIRECTION_WORKSPACE_PRIMARY_FORBIDDEN', 'DIRECTION_WORKSPACE_PRIMARY_FORBIDDEN')
    direction = wanted
    source = connection?.sourceDirectionId ?? wanted
    programRevision = 0
    showsLibrary = false
    adapt({ ...(connection ?? EMPTY), type: 'scene.program.committed.v1', directionId: wanted, sourceDirectionId: source })
  }

  const unsubscribe = sceneEvents.subscribe(adapt)
  const snapshot = () => ({ ...catalog.snapshot(), programRevision, sourceDirectionId: sourceOf() })

  return Object.freeze({
    snapshot,
    subscribe: (reader: (current: ReturnType<typeof snapshot>) => unknown) => catalog.subscribe(() => reader(snapshot())),
    page,
    /** The name of what comes back by itself to an empty stage, Program first. */
    awaitedName: (): string | undefined =>
      project?.workspace.materials.find(({ id }) => id === (awaited.program ?? awaited.preview))?.name,
    direction: () => direction,
    isLibrary: () => showsLibrary || page() === null,
    setVisible(visible: boolean): void {
      isVisible = visible
      catalog.refresh()
    },
    setLibrary(shown: boolean): void {
      showsLibrary = shown
      catalog.refresh()
    },
    select,
    dispose(): void {
      unsubscribe()
      catalog.dispose()
      stages.dispose()
      project = undefined
    },
  })
}

export type DirectionWorkspaceModel = ReturnType<typeof createDirectionWorkspaceModel>
