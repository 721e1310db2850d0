import type { StreamAudioMix } from '../audio/stream-audio-mix.ts'
import type { Composition } from '../composition/composition.ts'
import type { ShowQueueCollection, ShowQueueDocument } from '../queue/show-queue.ts'

export const PROJECT_FORMAT = 'lyr-studio-project'
export const PROJECT_SCHEMA_VERSION = 2
export const MAX_PROJECT_BYTES = 16 * 1024 * 1024

/** The pseudo page that shows every material in the global order. */
export const ALL_MATERIALS = 'all-materials'

/** The whole stored state of one project. Fields that no contract names pass through untouched. */
export interface ProjectDocument {
  format: typeof PROJECT_FORMAT
  schemaVersion: typeof PROJECT_SCHEMA_VERSION
  projectId: string
  /** Raised by every save, never by an edit. */
  revision: number
  createdAt: string
  updatedAt: string
  title: string
  workspace: Workspace
  /** What was taken over from a project of the previous generation. */
  migrationReport?: unknown
}

export interface Workspace {
  materials: Material[]
  catalog: Catalog
  scene: StoredScene
  /** The scenes of the additional directions, by direction id. */
  directionScenes?: Record<string, StoredScene>
  overlays: StoredOverlay[]
  streamScene: StreamScene
  showQueue?: ShowQueueDocument | ShowQueueCollection
}

/** Source, settings, metadata and positions belong to the service of the material's kind. */
export interface Material {
  id: string
  kind: string
  name: string
  source: ProjectFileSource
  settings: Record<string, unknown>
  metadata?: Record<string, unknown>
  composition?: Composition
  /** Page, slide or playback time per surface, as they were at the last save. */
  positions?: Record<string, unknown>
}

export interface ProjectFileSource {
  uri: string
  /** Absolute path where the file was last found. */
  lastKnownPath?: string
  fingerprint?: unknown
  /** The pictures of an image folder, as project files and as absolute paths. */
  itemFiles?: string[]
  itemPaths?: string[]
  [field: string]: unknown
}

export interface Catalog {
  /** In display order, the pinned pages first. */
  pages: CatalogPage[]
  /** Output id to page id; null for an output that was left without a page on purpose. */
  outputPages?: Record<string, string | null>
  /** Every material once: the order of the pseudo page, and of the materials on each page. */
  materialOrder?: string[]
  /** Materials that the operator took off their page. */
  unpagedMaterialIds?: string[]
  /** Captures and live slide shows that the operator took off their pinned page. */
  unlinkedSpecialIds?: string[]
  activePageId: string | null
  nextPageNumber?: number
}

export interface CatalogPage {
  id: string
  name: string
  materialIds: string[]
  isSourcesPage?: boolean
  isComplexPptxPage?: boolean
  /** Live slide shows stay on a page that once belonged to an output. */
  keepSpecialMaterials?: boolean
  /** Where older projects bound a page to an output. */
  outputId?: string | null
}

export interface StoredScene {
  previewMaterialId: string | null
  programMaterialId: string | null
}

export const STREAM_STAGE_MODES = Object.freeze(['mirror', 'custom', 'mix'] as const)
export type StreamStageMode = (typeof STREAM_STAGE_MODES)[number]

export interface StreamScene {
  /** The stream's own catalogue. */
  materialIds?: string[]
  previewMode?: StreamStageMode
  liveMode?: StreamStageMode
  previewMaterialId?: string | null
  liveMaterialId?: string | null
  /** The direction whose program a stage in mode "mix" shows. */
  previewMixId?: string | null
  liveMixId?: string | null
  audioMix?: Partial<StreamAudioMix>
  overlays?: StoredOverlay[]
  /** Kept empty for older readers of the file. */
  materials?: unknown[]
}

/** An overlay definition in any stored form; readers normalise it. */
export interface StoredOverlay {
  id?: string
  slot?: number
  source?: ProjectFileSource | null
  sourceUrl?: string
  [field: string]: unknown
}
