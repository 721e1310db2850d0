import { setControlActive, setControlTitle } from './element.ts'

export interface LowerWorkspaceState {
  readonly mode: string
  readonly expanded: boolean
}

export type LowerWorkspaceAction =
  | { readonly type: 'show'; readonly mode: string; readonly toggle?: boolean }
  | { readonly type: 'materials' }
  | { readonly type: 'expand' }

export interface LowerWorkspaceModule {
  readonly pane?: HTMLElement | null
  readonly button?: HTMLElement | null
  readonly header?: HTMLElement | null
  readonly settingsButton?: HTMLElement | null
  readonly title?: string
  readonly subtitle?: string
}

export interface LowerWorkspaceOptions {
  readonly nodes: {
    readonly root: HTMLElement | null
    readonly materialsPane: HTMLElement | null
    readonly auxPane: HTMLElement | null
    readonly title?: HTMLElement | null
    readonly subtitle?: HTMLElement | null
    readonly identity?: HTMLElement | null
    readonly materialsButton?: HTMLElement | null
    readonly expandButton?: HTMLElement | null
    readonly overlayGalleryButton?: HTMLElement | null
    readonly overlayGalleryPanel?: HTMLElement | null
  }
  readonly modules: Readonly<Record<string, LowerWorkspaceModule>>
  /** The module that brings the gallery of overlays. */
  readonly overlayMode?: string
  /** Modules that name themselves, so that the common title would say it twice. */
  readonly hideIdentityModes?: readonly string[]
  readonly toggleActiveClass?: boolean
  readonly bindModuleButtons?: boolean
  readonly onLayoutChanged?: (state: LowerWorkspaceState) => void
}

const MATERIALS: LowerWorkspaceState = Object.freeze({ mode: 'none', expanded: false })
const SHARED_MODES = ['player', 'sampler', 'overlay']

export const normalizeMode = (mode: unknown): string => SHARED_MODES.find((known) => known === mode) ?? 'none'

export function reduceLowerWorkspaceState(state: LowerWorkspaceState, action: LowerWorkspaceAction): LowerWorkspaceState {
  const mode = normalizeMode(state.mode)
  const expanded = mode !== 'none' && state.expanded
  if (action.type === 'materials') return MATERIALS
  if (action.type === 'expand' && mode !== 'none') return { mode, expanded: !expanded }
  if (action.type !== 'show') return { mode, expanded }
  const next = normalizeMode(action.mode)
  if (next === 'none' || (next === mode && action.toggle)) return MATERIALS
  return { mode: next, expanded }
}

/** The lower half of another workspace: materials, and one module beside or in place of them. */
export function createLowerWorkspaceController({
  nodes,
  modules,
  overlayMode = 'overlay',
  hideIdentityModes = ['player', 'sampler'],
  toggleActiveClass = false,
  bindModuleButtons = true,
  onLayoutChanged,
}: LowerWorkspaceOptions) {
  const { root, materialsPane, auxPane } = nodes
  if (!root || !materialsPane || !auxPane) throw new Error('Lower workspace markup is incomplete.')

  let state = MATERIALS
  const clicks = new AbortController()

  function next(action: LowerWorkspaceAction): LowerWorkspaceState {
    if (action.type === 'show' && Object.hasOwn(modules, action.mode)) {
      return action.toggle && action.mode === state.mode ? MATERIALS : { mode: action.mode, expanded: state.expanded }
    }
    if (action.type === 'expand' && Object.hasOwn(modules, state.mode)) return { mode: state.mode, expanded: !state.expanded }
    return reduceLowerWorkspaceState(state, action)
  }

  function act(action: LowerWorkspaceAction): LowerWorkspaceState {
    state = Object.freeze(next(action))
    render()
    return state
  }

  function render(): void {
    if (!root || !materialsPane || !auxPane) return
    const { mode, expanded } = state
    root.dataset.auxMode = mode
    root.dataset.auxExpanded = String(expanded)
    auxPane.hidden = mode === 'none'
    materialsPane.hidden = mode !== 'none' && expanded
    for (const [key, module] of Object.entries(modules)) {
      const shown = key === mode
      for (const part of [module.pane, module.header, module.settingsButton]) if (part) part.hidden = !shown
      if (module.button) setControlActive(module.button, shown)
      if (toggleActiveClass) module.pane?.classList.toggle('active', shown)
    }
    renderOverlayGallery(mode === overlayMode)
    if (nodes.identity) nodes.identity.hidden = hideIdentityModes.includes(mode)
    if (nodes.materialsButton) setControlActive(nodes.materialsButton, mode === 'none')
    if (nodes.title) nodes.title.textContent = modules[mode]?.title ?? ''
    if (nodes.subtitle) nodes.subtitle.textContent = modules[mode]?.subtitle ?? ''
    renderExpandButton()
    onLayoutChanged?.({ ...state })
  }

  function renderOverlayGallery(shown: boolean): void {
    if (nodes.overlayGalleryButton) nodes.overlayGalleryButton.hidden = !shown
    if (shown) return
    if (nodes.overlayGalleryPanel) nodes.overlayGalleryPanel.hidden = true
    if (nodes.overlayGalleryButton) setControlActive(nodes.overlayGalleryButton, false)
  }

  function renderExpandButton(): void {
    const { expandButton } = nodes
    if (!expandButton) return
    const { mode, expanded } = state
    const [back, forth] =
      mode === overlayMode
        ? ['Вернуть компактные слоты оверлеев', 'Открыть восемь карточек и полную настройку оверлеев']
        : ['Вернуть материалы слева', 'Развернуть рабочую область']
    expandButton.textContent = expanded ? '⤡' : '⤢'
    expandButton.setAttribute('aria-pressed', String(expanded))
    setControlTitle(expandButton, expanded ? back : forth)
  }

  const onClick = (button: HTMLElement | null | undefined, action: LowerWorkspaceAction) =>
    button?.addEventListener('click', () => act(action), { signal: clicks.signal })
  onClick(nodes.materialsButton, { type: 'materials' })
  onClick(nodes.expandButton, { type: 'expand' })
  if (bindModuleButtons) {
    for (const [mode, { button }] of Object.entries(modules)) onClick(button, { type: 'show', mode, toggle: true })
  }
  render()

  return Object.freeze({
    show: (mode: string) => act({ type: 'show', mode }),
    showMaterials: () => act({ type: 'materials' }),
    showPlayer: () => act({ type: 'show', mode: 'player' }),
    showSampler: () => act({ type: 'show', mode: 'sampler' }),
    showOverlay: () => act({ type: 'show', mode: overlayMode }),
    toggleExpanded: () => act({ type: 'expand' }),
    getState: () => state,
    dispose: () => clicks.abort(),
  })
}

export type LowerWorkspaceController = ReturnType<typeof createLowerWorkspaceController>
