import { normalizeStreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { normalizeStoredShowQueue } from '#contracts/queue/show-queue.ts'
import { bindOutputPage, ensureOutputPage, moveCatalog, type CatalogMove } from '#domain/catalog/catalog-rules.ts'
import {
  addPage,
  removeOutputPage,
  reorderPages,
  requirePage,
  requirePageName,
  selectPage,
  setCompact,
  unlinkPageMaterial,
  updatePage,
  type PageUpdate,
} from './catalog-edits.ts'
import type { ProjectStateCoordinator } from './project-state-coordinator.ts'

export interface ProjectEditsOptions {
  readonly coordinator: Pick<ProjectStateCoordinator, 'updateActive' | 'sessionToken'>
  /** Fails when no project is open. */
  readonly snapshot: () => ProjectDocument
  /** Tells the page at once of what has changed. */
  readonly tellChanges: () => void
  /** Removes an ordinary page together with its materials from the project and from every service. */
  readonly removeCatalogPage: ((pageId: string) => Promise<unknown>) | undefined
}

/** What the operator changes in the open project by hand: its pages, its show queue and the sound of the stream. */
export function createProjectEdits({ coordinator, snapshot, tellChanges, removeCatalogPage }: ProjectEditsOptions) {
  /** The page hears of the operator's own change before it gets the answer. */
  function edit(change: (document: ProjectDocument) => unknown): ProjectDocument {
    const project = coordinator.updateActive((document) => void change(document))
    tellChanges()
    return project
  }

  function updateShowQueue(update: {
    readonly projectId: string
    readonly sessionGeneration: number
    readonly queue: unknown
  }): ProjectDocument {
    const stale = () => codedError('PROJECT_SHOW_QUEUE_STALE', 'Открыт другой проект.')
    if (update.sessionGeneration !== coordinator.sessionToken()) throw stale()
    return edit((document) => {
      if (document.projectId !== update.projectId) throw stale()
      const next = normalizeStoredShowQueue(update.queue)
      const stored = document.workspace.showQueue
      // An older page knows one queue only: its steps belong to the selected one.
      document.workspace.showQueue =
        stored?.version === 2 && next.version === 1
          ? {
              ...stored,
              queues: stored.queues.map((queue) =>
                queue.id === stored.selectedQueueId ? { ...queue, steps: next.steps } : queue,
              ),
            }
          : next
    })
  }

  async function removePage({ pageId }: { readonly pageId: string }): Promise<ProjectDocument> {
    if (removeOutputPage(snapshot(), pageId)) return edit((document) => removeOutputPage(document, pageId))
    if (!removeCatalogPage) throw new Error('PROJECT_CATALOG_REMOVE_OWNER_REQUIRED')
    await removeCatalogPage(pageId)
    tellChanges()
    return snapshot()
  }

  return Object.freeze({
    updateShowQueue,
    updateStreamAudioMix: ({ mix }: { readonly mix: unknown }) =>
      edit(({ workspace }) => {
        workspace.streamScene.audioMix = normalizeStreamAudioMix(mix, normalizeStreamAudioMix(workspace.streamScene.audioMix))
      }),
    createCatalogOutputPage: ({ outputId, name }: { readonly outputId: string; readonly name?: string | undefined }) =>
      edit((document) => ensureOutputPage(document, outputId, name, { replace: true })),
    ensureCatalogOutputPage: ({ outputId, name }: { readonly outputId: string; readonly name?: string | undefined }) =>
      edit((document) => ensureOutputPage(document, outputId, name)),
    bindCatalogOutputPage: ({ outputId, pageId }: { readonly outputId: string; readonly pageId: string | null }) =>
      edit((document) => bindOutputPage(document, outputId, pageId)),
    selectCatalogPage: ({ pageId }: { readonly pageId: string }) => edit((document) => selectPage(document, pageId)),
    addCatalogPage: () => edit(addPage),
    renameCatalogPage({ pageId, name }: { readonly pageId: string; readonly name: string }) {
      const trimmed = requirePageName(name)
      return edit((document) => (requirePage(document, pageId).name = trimmed))
    },
    reorderCatalogPages: (move: { readonly pageId: string; readonly targetId: string; readonly after?: boolean | undefined }) =>
      edit((document) => reorderPages(document, move.pageId, move.targetId, move.after === true)),
    moveCatalogMaterial: (move: CatalogMove) => edit((document) => moveCatalog(document, move)),
    updateCatalogPage: (update: PageUpdate) => edit((document) => updatePage(document, update)),
    removePageMaterial: ({ pageId, materialId }: { readonly pageId: string; readonly materialId: string }) =>
      edit((document) => unlinkPageMaterial(document, pageId, materialId)),
    setMaterialCompact: ({ materialId, compact }: { readonly materialId: string; readonly compact: boolean }) =>
      edit((document) => setCompact(document, materialId, compact)),
    removeCatalogPage: removePage,
  })
}
