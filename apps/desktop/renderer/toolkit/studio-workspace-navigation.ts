import { codedError } from '#contracts/core/coded-error.ts'
import { setControlActive, setControlTitle } from './element.ts'

/** A part of the studio that shows its pane in the lower half of the operator window. */
export interface WorkspaceModule {
  readonly pane: HTMLElement
  readonly button?: HTMLButtonElement | null
  readonly expandButton?: HTMLElement | null
  /** Whether its button, pressed again, leads back to the materials. */
  readonly toggle?: boolean
  readonly onEnter?: () => unknown
  readonly onLeave?: () => unknown
}

/** `mode` is "none" while the materials show, else the key of the shown module. */
export interface WorkspaceNavigationState {
  readonly mode: string
  readonly expanded: boolean
}

export interface ShowWorkspaceOptions {
  readonly toggle?: boolean
  readonly fromMaterialsButton?: boolean
}

const MATERIALS: WorkspaceNavigationState = Object.freeze({ mode: 'none', expanded: false })

const navigators = new WeakMap<Document, StudioWorkspaceNavigation>()

/** The one navigator of a page's lower half, made on the first call and forgotten with its last module. */
export function getStudioWorkspaceNavigation(document: Document): StudioWorkspaceNavigation {
  const existing = navigators.get(document)
  if (existing) return existing
  const navigator = createNavigation(document, () => navigators.delete(document))
  navigators.set(document, navigator)
  return navigator
}

function createNavigation(document: Document, onEmpty: () => void) {
  const [root, materialsPane, materialsButton] = ['lowerWorkspace', 'materialsWorkspacePane', 'materialsModeBtn'].map((id) =>
    document.getElementById(id),
  )
  if (!root || !materialsPane || !materialsButton) {
    throw codedError('STUDIO_WORKSPACE_MARKUP_REQUIRED', 'STUDIO_WORKSPACE_MARKUP_REQUIRED')
  }

  const modules = new Map<string, WorkspaceModule>()
  let state = MATERIALS
  let latestShow = 0
  let selectAllMaterials: (() => unknown) | null = null

  function render(): void {
    if (!root || !materialsPane || !materialsButton) return
    root.dataset.auxMode = state.mode
    root.dataset.auxExpanded = String(state.expanded)
    materialsPane.hidden = state.mode === 'sources' || state.expanded
    setControlActive(materialsButton, state.mode === 'none')
    for (const [key, { pane, button, expandButton }] of modules) {
      const shown = key === state.mode
      pane.hidden = !shown
      if (button) setControlActive(button, shown)
      if (!expandButton) continue
      expandButton.textContent = state.expanded ? '⤡' : '⤢'
      expandButton.setAttribute('aria-pressed', String(shown && state.expanded))
      setControlTitle(expandButton, state.expanded ? 'Вернуть половину рабочей области' : 'Развернуть рабочую область')
    }
  }

  /** Answers the new state, or false when another call came first while the module was still opening. */
  async function show(
    wanted = 'none',
    { toggle = false, fromMaterialsButton = false }: ShowWorkspaceOptions = {},
  ): Promise<WorkspaceNavigationState | false> {
    const asked = wanted === 'materials' ? 'none' : wanted
    if (asked !== 'none' && !modules.has(asked)) {
      throw codedError('STUDIO_WORKSPACE_MODULE_UNKNOWN', 'STUDIO_WORKSPACE_MODULE_UNKNOWN')
    }
    const own = (latestShow += 1)
    const previous = state.mode
    const mode = toggle && asked === previous ? 'none' : asked
    if (mode !== previous) {
      modules.get(previous)?.onLeave?.()
      state = Object.freeze({ mode, expanded: false })
    }
    render()
    const entered = modules.get(mode)?.onEnter?.()
    if (fromMaterialsButton && previous !== 'sources') selectAllMaterials?.()
    await entered
    return own === latestShow && state
  }

  function toggleExpanded(): WorkspaceNavigationState {
    if (state.mode !== 'none' && state.mode !== 'sources') {
      state = Object.freeze({ mode: state.mode, expanded: !state.expanded })
      render()
    }
    return state
  }

  function register(key: string, module: WorkspaceModule): () => void {
    if (modules.has(key)) throw codedError('STUDIO_WORKSPACE_DUPLICATE_MODULE', 'STUDIO_WORKSPACE_DUPLICATE_MODULE')
    modules.set(key, module)
    const clicks = new AbortController()
    const { button, expandButton, toggle = true } = module
    button?.addEventListener('click', () => void show(key, { toggle }), { signal: clicks.signal })
    expandButton?.addEventListener('click', toggleExpanded, { signal: clicks.signal })
    // The page ships every module's button disabled: it works from the moment there is something to show.
    if (button) button.disabled = false
    render()

    return () => {
      if (modules.get(key) !== module) return
      clicks.abort()
      modules.delete(key)
      module.pane.hidden = true
      if (button) {
        button.disabled = true
        setControlActive(button, false)
      }
      if (state.mode === key) {
        latestShow += 1
        state = MATERIALS
      }
      render()
      if (modules.size > 0) return
      materialsButton?.removeEventListener('click', onMaterialsClick)
      onEmpty()
    }
  }

  const onMaterialsClick = () => void show('none', { fromMaterialsButton: true })
  materialsButton.addEventListener('click', onMaterialsClick)

  return Object.freeze({
    register,
    has: (key: string): boolean => modules.has(key),
    show,
    showMaterials: () => show('none'),
    toggleExpanded,
    /** For the stream workspace, which borrows the player's and the sampler's pane. */
    prepareSharedModule: (key: string) => modules.get(key)?.onEnter?.(),
    /** What the materials button does besides showing the materials. */
    bindSelectAllMaterials(select: () => unknown): () => void {
      selectAllMaterials = select
      return () => {
        if (selectAllMaterials === select) selectAllMaterials = null
      }
    },
    snapshot: () => state,
  })
}

export type StudioWorkspaceNavigation = ReturnType<typeof createNavigation>
