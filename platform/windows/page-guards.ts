/*
 * Functions that run inside pages, before their own scripts: each may use nothing from outside itself.
 */

/** Every way out, be it the window's button or a key, becomes a question that the main process answers. */
export function askBeforeLeaving(): void {
  window.addEventListener('beforeunload', (event) => event.preventDefault())
}

/** Takes away what the browser offers for web pages: its menu and most of its keys. */
export function quietBrowser(developerTools: boolean): void {
  // The browser's own menu offers to go back, to print, to look at the source.
  window.addEventListener('contextmenu', (event) => event.preventDefault())

  // Keys of the browser, by their place on an English keyboard: new windows and tabs, opening, saving, printing, searching,
  // source, history, downloads, bookmarks, address bar, full screen with its hint, reloading: the studio would take that for
  // its end; zooming, of which it tells in a box over the desk. Editing and closing keep theirs.
  const browserKeys = /^(Key[BDEFGHJKLMNOPRSTU]|Digit\d|Tab|F4|PageUp|PageDown|Equal|Minus|Numpad(0|Add|Subtract))$/
  // Plus and minus lie elsewhere on a German keyboard, and on many others.
  const zoomKeys = /^[-+=_]$/
  const toolKeys = /^Key[CIJ]$/
  function refuse(event: KeyboardEvent): void {
    const { key, ctrlKey, altKey, shiftKey } = event
    // The browser goes by the letter, if it is a Latin one: a Turkish F keyboard has "a" where others have "f".
    const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : event.code
    const ofBrowser =
      (ctrlKey && !altKey && (browserKeys.test(code) || zoomKeys.test(key))) ||
      (ctrlKey && shiftKey && !developerTools && toolKeys.test(code)) ||
      (altKey && !ctrlKey && /^(ArrowLeft|ArrowRight|Home|KeyD|KeyE|KeyF)$/.test(code)) ||
      /^(F1|F3|F5|F6|F7|F10|F11|BrowserRefresh)$/.test(code) ||
      // Its list of processes, where each can be ended.
      (shiftKey && code === 'Escape') ||
      (code === 'F12' && !developerTools)
    if (ofBrowser) event.preventDefault()
  }
  // Before the page hears them: a field in which something is renamed tells nobody else of its keys.
  window.addEventListener('keydown', refuse, { capture: true })
  const keepSize = (event: WheelEvent) => event.ctrlKey && event.preventDefault()
  window.addEventListener('wheel', keepSize, { passive: false })
}
