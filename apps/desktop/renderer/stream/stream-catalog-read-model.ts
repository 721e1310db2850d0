import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { StreamSceneState } from '#contracts/stream/stream-scene-state.ts'
import type { MaterialStatus } from '../material/paint-material-thumbnail.ts'
import type { MaterialFrame } from '../project/material-card.ts'

/** The two stages of a workspace: what comes, and what the audience has. */
export const STAGE_ROLES = Object.freeze(['preview', 'live'] as const)
export type StageRole = (typeof STAGE_ROLES)[number]

/** A listed material with all that is known of it. */
export interface StreamCatalogItem {
  readonly material: Material
  readonly frame: (MaterialFrame & PlainRecord) | null
  readonly status: MaterialStatus
  readonly error: { readonly code?: string; readonly message: string } | null
  /** How it stands on each surface, as its owner tells it. */
  readonly surfaces: Readonly<Record<string, PlainRecord>>
}

export interface StreamCatalogSnapshot {
  readonly projectId: string | null
  readonly scene: StreamSceneState
  readonly presentations: Readonly<Record<StageRole, MaterialPresentation | null>>
  /** What the studio itself has on Program. */
  readonly studioProgram: Material | null
  readonly items: readonly StreamCatalogItem[]
  /** What stands on a stage without being listed: its card may have gone, and yet it is steered. */
  readonly unlisted?: readonly StreamCatalogItem[]
}

export interface EventSource<Event = never> {
  subscribe(listener: (event: Event) => void): () => void
}

/** A change of the stages; one without surfaces changes the scene alone. */
export interface StageSceneEvent {
  readonly scene?: StreamSceneState
  readonly surfaces?: readonly string[]
  readonly presentation?: MaterialPresentation | null
  readonly previewPresentation?: MaterialPresentation | null
  readonly livePresentation?: MaterialPresentation | null
}

export interface StreamCatalogOptions {
  readonly projectEvents: EventSource<{ readonly project?: ProjectDocument }>
  /** By kind of material. */
  readonly materialEvents: Readonly<Record<string, EventSource<DomainEvent>>>
  readonly sceneEvents: EventSource<StageSceneEvent>
  /** Which materials are listed, in their order. */
  readonly selectMaterialIds?: (project: ProjectDocument) => readonly string[]
  readonly roleSurfaces?: () => Readonly<Record<StageRole, MaterialSurface>>
  /** Told why a page did not come to one of the stages: its material is as good as before. */
  readonly onPageMissing?: (error: unknown) => void
}

type Known = Omit<StreamCatalogItem, 'material'> & { readonly kind?: string }

export const STREAM_SURFACES = Object.freeze({ preview: 'stream-preview', live: 'stream-program' } as const)

const UNKNOWN: Known = Object.freeze({ status: 'preparing', error: null, frame: null, surfaces: Object.freeze({}) })
const NO_SCENE: StreamSceneState = Object.freeze({
  revision: 0,
  previewMode: 'custom',
  previewMaterialId: null,
  liveMode: 'mirror',
  liveMaterialId: null,
})

const streamMaterials = ({ workspace }: ProjectDocument) => workspace.streamScene?.materialIds ?? []

/** What an event says of the whole material. What happens on one surface leaves it as it is. */
function statusAfter(event: DomainEvent, { status, error }: Known): Pick<Known, 'status' | 'error'> {
  const says = (word: string) => event.type.includes(`.${word}.`)
  // A film that lost its decoder plays again when it is told to, and behind a damaged picture come good ones.
  if (says('runtime') || ownField(event, 'surface') !== undefined) return { status, error }
  if (says('failed')) return { status: 'failed', error: (ownField(event, 'error') as Known['error'] | undefined) ?? null }
  if (says('preparing')) return { status: 'preparing', error }
  if (says('ready') || says('opened'))
    return { status: ownField(event, 'deferred') === true ? 'needs-prepare' : 'ready', error: null }
  return { status, error }
}

/**
 * What a workspace knows of its materials and of its two stages, put together from the events that reach the page. Readers
 * hear of changes once in each frame of the display, however many come.
 */
export function createStreamCatalogReadModel({
  projectEvents,
  materialEvents,
  sceneEvents,
  selectMaterialIds = streamMaterials,
  roleSurfaces = () => STREAM_SURFACES,
  onPageMissing = () => {},
}: StreamCatalogOptions) {
  const readers = new Set<(snapshot: StreamCatalogSnapshot) => unknown>()
  const known = new Map<string, Known>()
  let project: ProjectDocument | null = null
  let scene = NO_SCENE
  let presentations: StreamCatalogSnapshot['presentations'] = { preview: null, live: null }
  let announcing = 0
  let disposed = false

  function snapshot(): StreamCatalogSnapshot {
    const materials = new Map(project?.workspace.materials.map((material) => [material.id, material]))
    const itemOf = (id: string): StreamCatalogItem | [] => {
      const material = materials.get(id)
      if (!material) return []
      const { status, error, frame, surfaces } = known.get(id) ?? UNKNOWN
      // Nothing has to be prepared for what is made of other materials, and nothing tells of it.
      const isReady = material.kind === 'composition'
      return { material, status: isReady ? 'ready' : status, error, frame, surfaces }
    }
    const listed = new Set(project ? selectMaterialIds(project) : [])
    const staged = new Set([scene.previewMaterialId, scene.liveMaterialId])
    return {
      projectId: project?.projectId ?? null,
      scene,
      presentations,
      studioProgram: materials.get(project?.workspace.scene.programMaterialId ?? '') ?? null,
      items: [...listed].flatMap(itemOf),
      unlisted: [...staged].flatMap((id) => (id === null || listed.has(id) ? [] : itemOf(id))),
    }
  }

  function tell(reader: (snapshot: StreamCatalogSnapshot) => unknown, current: StreamCatalogSnapshot): void {
    try {
      reader(current)
    } catch (error) {
      console.error('[LYR2 STREAM CATALOG READER FAILED]', error)
    }
  }

  function announce(): void {
    announcing = 0
    const current = snapshot()
    for (const reader of [...readers]) tell(reader, current)
  }

  function changed(): void {
    if (!disposed && announcing === 0 && readers.size > 0) announcing = requestAnimationFrame(announce)
  }

  function followProject({ project: next }: { readonly project?: ProjectDocument }): void {
    if (!next?.workspace) return
    project = next
    const present = new Set(next.workspace.materials.map(({ id }) => id))
    for (const id of known.keys()) if (!present.has(id)) known.delete(id)
    changed()
  }

  function followMaterial(kind: string, event: DomainEvent): void {
    const surface = ownField(event, 'surface') as string | undefined
    const isOnStage = Object.values(roleSurfaces()).some((own) => own === surface)
    if (ownField(event, 'purpose') === 'clock-observation' && !isOnStage) return
    if (isOnStage && /^[\w-]+\.failed\./.test(event.type)) onPageMissing(ownField(event, 'error'))
    if (event.type.includes('.library.reset.')) {
      for (const [id, entry] of known) if (entry.kind === kind) known.delete(id)
      changed()
      return
    }
    const id = ownField(ownField(event, 'material'), 'id') ?? ownField(event, 'materialId')
    if (typeof id !== 'string') return
    if (event.type.includes('.removed.') || event.type.includes('.readonly.declined.')) {
      known.delete(id)
      changed()
      return
    }
    const before = known.get(id) ?? { ...UNKNOWN, kind }
    const [frame, state, playing] = ['frame', 'state', 'playing'].map((field) => ownField(event, field))
    const entry = { ...before, ...statusAfter(event, before) }
    if (surface === undefined) known.set(id, isRecord(frame) ? { ...entry, frame } : entry)
    else {
      const place = {
        ...before.surfaces[surface],
        ...(isRecord(state) && state),
        ...(isRecord(frame) && frame),
        ...(playing !== undefined && { playing }),
      }
      known.set(id, { ...entry, surfaces: { ...before.surfaces, [surface]: place } })
    }
    changed()
  }

  function followScene(event: StageSceneEvent): void {
    if (!event.scene) return
    scene = event.scene
    for (const [role, surface] of Object.entries(roleSurfaces()) as [StageRole, MaterialSurface][]) {
      if (!event.surfaces?.includes(surface)) continue
      const told = role === 'preview' ? (event.previewPresentation ?? event.presentation) : event.livePresentation
      const presentation = told ?? null
      presentations = { ...presentations, [role]: presentation }
      const materialId = scene[`${role}MaterialId`]
      if (scene[`${role}Mode`] !== 'custom' || !materialId || !presentation) continue
      const before = known.get(materialId) ?? UNKNOWN
      known.set(materialId, { ...before, surfaces: { ...before.surfaces, [surface]: { ...presentation } } })
    }
    changed()
  }

  const ends = [
    projectEvents.subscribe(followProject),
    ...Object.entries(materialEvents).map(([kind, events]) => events.subscribe((event) => followMaterial(kind, event))),
    sceneEvents.subscribe(followScene),
  ]

  return Object.freeze({
    snapshot,
    /** The reader hears at once how things stand. */
    subscribe(reader: (snapshot: StreamCatalogSnapshot) => unknown): () => void {
      if (disposed) throw new Error('STREAM_CATALOG_DISPOSED')
      readers.add(reader)
      tell(reader, snapshot())
      return () => void readers.delete(reader)
    },
    /** After a change of what is listed. */
    refresh: changed,
    dispose(): void {
      if (disposed) return
      disposed = true
      cancelAnimationFrame(announcing)
      for (const end of ends) end()
      readers.clear()
      known.clear()
      project = null
    },
  })
}

export type StreamCatalogReadModel = ReturnType<typeof createStreamCatalogReadModel>
