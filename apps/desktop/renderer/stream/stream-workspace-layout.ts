import { codedError } from '#contracts/core/coded-error.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import { setControlActive, setControlTitle } from '../toolkit/element.ts'
import { createLowerWorkspaceController, type LowerWorkspaceState } from '../toolkit/lower-workspace.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createSharedAudioModulePortal } from './shared-audio-module-portal.ts'
import type { StreamWorkspacePanel } from './stream-workspace-panel.ts'

export interface StreamWorkspaceLayoutOptions {
  readonly document: Document
  readonly panel: StreamWorkspacePanel
}

const LEFT_TABS = ['materials', 'capture'] as const
const SHARED = ['player', 'sampler'] as const
export type StreamTab = (typeof LEFT_TABS)[number] | (typeof SHARED)[number] | 'overlays' | 'audio'

const isLeft = isOneOf(LEFT_TABS)
const isShared = isOneOf(SHARED)

const EXPAND_TITLES = {
  overlays: ['Вернуть компактный редактор оверлеев', 'Открыть четыре карточки и полную настройку оверлеев'],
  other: ['Вернуть материалы слева', 'Развернуть рабочую область'],
} as const

/** The lower half of the stream's workspace: materials or sources at the left, one module beside them or alone. */
export function createStreamWorkspaceLayout({ document, panel }: StreamWorkspaceLayoutOptions) {
  const { lower, tabs, views, side, gallery, galleryList, galleryButton, expandButton } = panel
  const bindings = new AbortController()
  const { signal } = bindings
  let left: (typeof LEFT_TABS)[number] = 'materials'
  let showsGallery = false
  let shown: LowerWorkspaceState = { mode: 'none', expanded: false }

  const portal = createSharedAudioModulePortal({
    document,
    onExpand: () => workspace.toggleExpanded().expanded,
    onMount: (mode) => getStudioWorkspaceNavigation(document).prepareSharedModule(mode),
  })
  const workspace = createLowerWorkspaceController({
    nodes: {
      root: lower,
      materialsPane: panel.materialsPane,
      auxPane: side,
      title: panel.sideTitle,
      identity: panel.sideTitle,
      expandButton,
    },
    modules: {
      player: { pane: views.player, button: tabs.player, title: 'Плеер' },
      sampler: { pane: views.sampler, button: tabs.sampler, title: 'Сэмплер' },
      overlays: { pane: views.overlays, button: tabs.overlays, title: 'Оверлеи', header: panel.overlayTools },
      audio: { pane: views.audio, button: tabs.audio, title: 'Звук трансляции' },
    },
    overlayMode: 'overlays',
    hideIdentityModes: ['player', 'sampler', 'overlays'],
    bindModuleButtons: false,
    onLayoutChanged(next) {
      shown = next
      render()
    },
  })

  function render(): void {
    const { mode, expanded } = shown
    const isOverlays = mode === 'overlays' && !expanded
    showsGallery &&= isOverlays
    lower.dataset['gallery'] = String(showsGallery)
    gallery.hidden = !showsGallery
    // The wide editor has the cards beside it, where the materials were.
    const isWide = mode === 'overlays' && expanded
    if (isWide !== views.overlays.contains(galleryList)) {
      if (isWide) views.overlays.prepend(galleryList)
      else gallery.append(galleryList)
    }
    for (const name of LEFT_TABS) {
      views[name].hidden = showsGallery || name !== left
      setControlActive(tabs[name], mode === 'none' && name === left)
    }
    galleryButton.hidden = !isOverlays
    setControlActive(galleryButton, showsGallery)
    const [back, forth] = EXPAND_TITLES[mode === 'overlays' ? 'overlays' : 'other']
    setControlTitle(expandButton, expanded ? back : forth)
    panel.sideHead.hidden = isShared(mode)
    if (isShared(mode)) portal.mount(mode, views[mode])
    else portal.restore()
  }

  function show(tab: StreamTab, { toggle = false }: { readonly toggle?: boolean } = {}): void {
    const next = toggle && shown.mode === tab ? left : tab
    if (!isLeft(next)) {
      workspace.show(next)
      return
    }
    left = next
    showsGallery = false
    workspace.showMaterials()
  }

  for (const [name, tab] of Object.entries(tabs))
    tab.addEventListener('click', () => !panel.root.hidden && show(name as StreamTab, { toggle: true }), { signal })
  galleryButton.addEventListener(
    'click',
    () => {
      showsGallery = !showsGallery
      render()
    },
    { signal },
  )

  return Object.freeze({
    show,
    showMaterials: () => show('materials'),
    getState: workspace.getState,
    /** Shows the remembered tab again. Panes that are not there yet keep their tab switched off. */
    resume(): true {
      if (signal.aborted) throw codedError('STREAM_LAYOUT_DISPOSED', 'STREAM_LAYOUT_DISPOSED')
      const navigation = getStudioWorkspaceNavigation(document)
      for (const mode of SHARED) tabs[mode].disabled = !navigation.has(mode)
      render()
      return true
    },
    restoreSharedModules: portal.restore,
    dispose(): void {
      if (signal.aborted) return
      bindings.abort()
      portal.dispose()
      workspace.dispose()
    },
  })
}

export type StreamWorkspaceLayout = ReturnType<typeof createStreamWorkspaceLayout>
