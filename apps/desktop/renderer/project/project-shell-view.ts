import { ALL_MATERIALS, type Material } from '#contracts/project/project-document.ts'
import { interfaceSourceText } from '../../localization/page-source-texts.ts'
import type { MaterialImportFailure } from '../material/describe-material-import-failure.ts'
import type { DiscreteKind } from '../scene/stage-transport-state.ts'
import type { AudioTransportActions, DiscreteTransportActions, VideoTransportActions } from '../scene/stage-transports.ts'
import { createStageView } from '../scene/stage-view.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { onCardControl } from './card-controls.ts'
import { createCardTray } from './card-tray.ts'
import { bindCatalogInteractions } from './catalog-interactions.ts'
import { createCompositionCard } from './composition-card.ts'
import { bindFileDrops } from './file-drops.ts'
import { createDeckCardList } from './deck-cards.ts'
import { createImageCardList } from './image-cards.ts'
import type { MaterialCardEntry } from './material-card.ts'
import { createMaterialCardList } from './material-card-list.ts'
import { createMaterialImportNotice } from './material-import-notice.ts'
import { createMaterialImportProgress } from './material-import-progress.ts'
import { createPageTabsView } from './page-tabs-view.ts'
import { createProjectHeaderView } from './project-header-view.ts'
import type { CatalogActions, ProjectShellActions } from './project-shell-controller.ts'
import type { ProjectShellSnapshot } from './project-shell-read-model.ts'
import { createThumbnailWatchers } from './thumbnail-watchers.ts'
import { createVideoCardList } from './video-cards.ts'

type OnMaterial = (materialId: string) => unknown

export interface RemovalActions {
  readonly remove: OnMaterial
}

export interface PageMaterialActions extends RemovalActions, DiscreteTransportActions {
  /** A press on the card itself. */
  readonly playback: (materialId: string, action: string) => unknown
}

export interface DeckActions extends PageMaterialActions {
  /** Has the show run by its program, ready to be taken. */
  readonly prepare: OnMaterial
  /** Takes the show to Program, where the keys then turn its pages. */
  readonly enter: OnMaterial
  readonly exportPdf: OnMaterial
}

export interface SoundMaterialActions extends RemovalActions {
  readonly toggleMute: OnMaterial
  readonly toggleLoop: OnMaterial
}

export interface VideoMaterialActions extends SoundMaterialActions, VideoTransportActions {
  /** Warms up the decoder of a film that will probably be shown. */
  readonly prepare: (materialId: string) => Promise<unknown>
}

export interface AudioMaterialActions extends SoundMaterialActions, AudioTransportActions {}

/** The project area of the operator page. It shows what controllers hand it and passes on what the operator does. */
export function createDomProjectShellView(
  document: Document,
  /** A material of the open project, whatever has become of its file. */
  materialOf: (materialId: string) => Material | undefined = () => undefined,
) {
  const bindings = new AbortController()
  const { signal } = bindings
  const header = createProjectHeaderView(document)
  const tabs = createPageTabsView(document)
  const tray = createCardTray(document)
  const { dispose: disposeStages, ...stages } = createStageView(document, tray)
  const importNotice = createMaterialImportNotice(document)
  const importProgress = createMaterialImportProgress(
    document,
    pageElement(document, '#imageAdd'),
    pageElement(document, '#compositionAdd'),
  )
  const thumbnails = createThumbnailWatchers(document)
  const images = createImageCardList(document, signal)
  const imageFolders = createMaterialCardList(document, '#imageFolderMaterials', 'image-folder')
  const pdfs = createMaterialCardList(document, '#pdfMaterials', 'pdf')
  const decks = createDeckCardList(document, signal)
  const videos = createVideoCardList(document, signal)
  const audio = createMaterialCardList(document, '#audioMaterials', 'audio')
  const compositions = pageElement(document, '#compositionMaterials')
  let generation = 0
  /** The file that is on its way now, and its page. */
  let importing: { readonly location: string; readonly pageId: string | undefined } | undefined
  let shownCompositions: readonly Material[] = []
  let removeComposition: (composition: Material) => unknown = () => {}

  const disposers = new Set<() => void>([
    () => bindings.abort(),
    header.dispose,
    disposeStages,
    tray.dispose,
    importNotice.dispose,
    importProgress.dispose,
    thumbnails.dispose,
  ])

  /** Whoever binds something may end it earlier than the page does. */
  function binding(unbind: () => void): () => void {
    const end = () => {
      if (disposers.delete(end)) unbind()
    }
    disposers.add(end)
    return end
  }

  /** While the file of a material is read, and when it can't be, the card is known by what the project says of it. */
  const named = new WeakMap<MaterialCardEntry, MaterialCardEntry>()
  function nameOne(entry: MaterialCardEntry): MaterialCardEntry {
    if (entry.material.kind !== undefined) return entry
    const present = named.get(entry) ?? { ...entry, material: materialOf(entry.material.id) ?? entry.material }
    named.set(entry, present)
    return present
  }
  const known = (entries: readonly MaterialCardEntry[]) => entries.map(nameOne)

  /** The operator may turn to another page meanwhile. */
  function tellImport(): void {
    if (!importing) return
    const { location, pageId } = importing
    const { pages = [], activePageId } = tray.catalog()
    const isSeen = activePageId === ALL_MATERIALS || activePageId === pageId
    importProgress.show(location, isSeen ? undefined : pages.find(({ id }) => id === pageId)?.name)
  }

  function renderTabs(): void {
    const { pages = [], activePageId } = tray.catalog()
    tabs.render(pages, activePageId ?? 'page-1')
  }

  function bindRemoval(list: HTMLElement, { remove }: RemovalActions): void {
    onCardControl(list, signal, ({ control, materialId }) => {
      if (control === 'remove') remove(materialId)
    })
  }

  function bindPages(
    list: HTMLElement,
    kind: DiscreteKind,
    actions: PageMaterialActions,
    attribute = `data-${kind}-playback`,
  ): void {
    bindRemoval(list, actions)
    stages.bindDiscreteTransport(kind, actions)
    onCardControl(list, signal, ({ materialId, mark }) => {
      const action = mark(attribute)
      if (action !== null) actions.playback(materialId, action)
    })
  }

  onCardControl(compositions, signal, ({ control, materialId }) => {
    if (control === 'settings') {
      document.dispatchEvent(new CustomEvent('lyr-composition-edit', { detail: { materialId } }))
    }
    const composition = shownCompositions.find(({ id }) => id === materialId)
    if (control === 'remove' && composition) removeComposition(composition)
  })

  return Object.freeze({
    ...stages,
    render(snapshot: ProjectShellSnapshot): void {
      generation = snapshot.generation
      header.render(snapshot)
      tray.render(snapshot.catalog)
      renderTabs()
      tellImport()
    },
    bind: (actions: ProjectShellActions) => header.bind(actions),
    bindCatalogActions(actions: CatalogActions): void {
      const unbind = bindCatalogInteractions({
        document,
        getCatalog: tray.catalog,
        getGeneration: () => generation,
        actions,
        onAdd: actions.addCatalogPage,
        onRenameEnd: renderTabs,
      })
      binding(unbind)
    },
    reportSaveError: header.reportSaveError,
    reportLeftOut: header.reportLeftOut,
    reportOpenError: header.reportOpenError,

    bindMaterialImportAction(add: () => unknown): () => void {
      const clicks = new AbortController()
      pageElement(document, '#imageAdd').addEventListener('click', () => void add(), { signal: clicks.signal })
      return binding(() => clicks.abort())
    },
    bindMaterialDropAction: (receive: (files: readonly File[]) => unknown) =>
      binding(bindFileDrops(tray.element, (files) => void receive(files))),
    showMaterialImport(location: string | null, pageId?: string): void {
      importing = location === null ? undefined : { location, pageId }
      if (importing) tellImport()
      else importProgress.show(null)
    },
    reportMaterialImportFailure: (failure: MaterialImportFailure) => importNotice.show(failure),

    materialError(materialId: string): string {
      const card = tray.element.querySelector(`[data-material-id='${CSS.escape(materialId)}']`)
      return interfaceSourceText(card?.querySelector(':scope > [data-material-error]'))
    },

    renderImages: (entries: readonly MaterialCardEntry[]) => images.render(known(entries)),
    renderImageFolders: (entries: readonly MaterialCardEntry[]) => imageFolders.render(known(entries)),
    renderPdfs: (entries: readonly MaterialCardEntry[]) => pdfs.render(known(entries)),
    renderPresentations: (entries: readonly MaterialCardEntry[]) => decks.render(known(entries)),
    showPresentationExport: decks.showExport,
    renderVideos: (entries: readonly MaterialCardEntry[]) => videos.render(known(entries)),
    renderAudioMaterials: (entries: readonly MaterialCardEntry[]) => audio.render(known(entries)),
    renderCompositionMaterials(
      materials: readonly Material[],
      referenced: ReadonlyMap<string, Material>,
      remove: (composition: Material) => unknown,
    ): void {
      shownCompositions = materials
      removeComposition = remove
      thumbnails.clear()
      compositions.replaceChildren(
        ...materials.map((composition) => createCompositionCard(document, composition, referenced, thumbnails)),
      )
    },

    bindImageActions: (actions: RemovalActions) => bindRemoval(images.element, actions),
    bindPdfActions: (actions: PageMaterialActions) => bindPages(pdfs.element, 'pdf', actions),
    bindImageFolderActions: (actions: PageMaterialActions) => bindPages(imageFolders.element, 'image-folder', actions),
    bindPresentationActions(actions: DeckActions): void {
      bindPages(decks.element, 'presentation', actions, 'data-pptx-playback')
      onCardControl(decks.element, signal, ({ control, materialId }) => {
        if (control === 'prepare') actions.prepare(materialId)
        else if (control === 'enter') actions.enter(materialId)
        else if (control === 'pdf') actions.exportPdf(materialId)
      })
    },
    bindVideoActions(actions: VideoMaterialActions): void {
      bindRemoval(videos.element, actions)
      stages.bindVideoTransport(actions)
      onCardControl(videos.element, signal, ({ control, materialId, mark }) => {
        if (control === 'loop') actions.toggleLoop(materialId)
        else if (mark('data-video-audio-action') === 'toggle-mute') actions.toggleMute(materialId)
      })
      videos.onRest(actions.prepare)
    },
    bindAudioMaterialActions(actions: AudioMaterialActions): void {
      bindRemoval(audio.element, actions)
      stages.bindAudioTransport(actions)
      onCardControl(audio.element, signal, ({ materialId, mark }) => {
        const action = mark('data-audio-material-action')
        if (action === 'toggle-loop') actions.toggleLoop(materialId)
        else if (action === 'toggle-mute') actions.toggleMute(materialId)
      })
    },

    dispose(): void {
      for (const dispose of [...disposers]) {
        disposers.delete(dispose)
        dispose()
      }
    },
  })
}

export type DomProjectShellView = ReturnType<typeof createDomProjectShellView>
