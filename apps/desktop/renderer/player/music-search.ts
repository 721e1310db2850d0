import { setControlActive } from '../toolkit/element.ts'
import { bindMenuDismissal } from '../toolkit/menu-dismissal.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { ShownTracks } from './track-list-view.ts'

export interface MusicSearchOptions {
  readonly pane: HTMLElement
  readonly signal: AbortSignal
  readonly onChange: () => void
}

/** What the operator looks for, and whether in the open playlist or in all of them. */
export function createMusicSearch({ pane, signal, onChange }: MusicSearchOptions) {
  const field = pageElement<HTMLInputElement>(pane, '#musicSearch')
  const menu = pageElement(pane, '#musicScopeMenu')
  const opener = pageElement(pane, '#musicScopeBtn')
  let scope: ShownTracks['scope'] = 'playlist'

  function show(isOpen: boolean): void {
    menu.hidden = !isOpen
  }

  function lookIn(wanted: typeof scope): void {
    scope = wanted
    setControlActive(opener, scope === 'all')
    show(false)
    onChange()
  }

  const onClick = (selector: string, act: () => void) => pageElement(pane, selector).addEventListener('click', act, { signal })
  field.addEventListener('input', onChange, { signal })
  onClick('#musicSearchClear', () => {
    field.value = ''
    onChange()
  })
  onClick('#musicScopeBtn', () => show(menu.hidden !== false))
  onClick('#musicScopePlaylist', () => lookIn('playlist'))
  onClick('#musicScopeAll', () => lookIn('all'))
  bindMenuDismissal({ menu, opener, close: () => show(false), signal })
  setControlActive(opener, false)

  return { query: () => field.value, scope: () => scope }
}
