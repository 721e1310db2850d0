import { codedError } from '#contracts/core/coded-error.ts'
import { setControlTitle } from '../toolkit/element.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'

export type SharedModule = 'player' | 'sampler'

export interface SharedAudioModulePortalOptions {
  readonly document: Document
  /** Widens the place that a pane was lent to. Answers whether it is wide now. */
  readonly onExpand: () => boolean
  readonly onMount?: (mode: SharedModule) => unknown
}

const PANES: Readonly<Record<SharedModule, { readonly pane: string; readonly expandButton: string }>> = {
  player: { pane: 'playerWorkspacePane', expandButton: 'auxWorkspaceExpandBtn' },
  sampler: { pane: 'samplerWorkspacePane', expandButton: 'samplerExpand' },
}
const MODES = Object.keys(PANES) as readonly SharedModule[]

const refuse = (code: string) => codedError(code, code)

/** Lends the studio's player and its sampler to another workspace: there is only one of each. */
export function createSharedAudioModulePortal({ document, onExpand, onMount = () => {} }: SharedAudioModulePortalOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  /** Where the panes that have left stood. */
  const homes = new Map<SharedModule, Comment>()
  let mounted: SharedModule | null = null

  const paneOf = (mode: SharedModule) => document.getElementById(PANES[mode].pane)
  const expandButtonOf = (mode: SharedModule) => document.getElementById(PANES[mode].expandButton)

  function showExpanded(button: HTMLElement, isExpanded: boolean, titles?: readonly [wide: string, narrow: string]): void {
    button.textContent = isExpanded ? '⤡' : '⤢'
    button.setAttribute('aria-pressed', String(isExpanded))
    if (titles) setControlTitle(button, titles[isExpanded ? 0 : 1])
  }

  function restore(): void {
    mounted = null
    if (homes.size === 0) return
    const { mode: shown, expanded } = getStudioWorkspaceNavigation(document).snapshot()
    for (const [mode, home] of homes) {
      const pane = paneOf(mode)
      if (!pane) continue
      if (pane.parentNode !== home.parentNode) home.after(pane)
      delete pane.dataset['outsideHome']
      pane.hidden = shown !== mode
    }
    for (const mode of MODES) {
      const button = expandButtonOf(mode)
      if (button) showExpanded(button, expanded)
    }
  }

  function mount(mode: SharedModule, target: HTMLElement | null | undefined): HTMLElement {
    if (signal.aborted) throw refuse('SHARED_MODULE_PORTAL_DISPOSED')
    const pane = MODES.includes(mode) ? paneOf(mode) : null
    if (!pane || !target) throw refuse('SHARED_MODULE_NOT_FOUND')
    const isNew = mounted !== mode
    if (isNew) restore()
    if (!homes.has(mode)) {
      const home = document.createComment(`${mode}-home`)
      pane.before(home)
      homes.set(mode, home)
    }
    if (pane.parentElement !== target) target.append(pane)
    pane.dataset['outsideHome'] = 'true'
    pane.hidden = false
    mounted = mode
    if (isNew) onMount(mode)
    return pane
  }

  // Taken before the studio's own handler hears of it: away from home the button widens the other workspace.
  document.addEventListener(
    'click',
    (event) => {
      const button = mounted && expandButtonOf(mounted)
      if (!button || !(event.target instanceof Node) || !button.contains(event.target)) return
      event.stopImmediatePropagation()
      event.preventDefault()
      showExpanded(button, onExpand(), ['Вернуть половинную ширину рабочей области', 'Развернуть рабочую область на всю ширину'])
    },
    { capture: true, signal },
  )

  return Object.freeze({
    mount,
    restore,
    active: () => mounted,
    dispose(): void {
      if (signal.aborted) return
      restore()
      bindings.abort()
      for (const home of homes.values()) home.remove()
    },
  })
}

export type SharedAudioModulePortal = ReturnType<typeof createSharedAudioModulePortal>
