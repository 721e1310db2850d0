const DESK = '.studio-stages, .workspace-modes, #lowerWorkspace'

const covers = new WeakMap<Document, Set<HTMLElement>>()

/** What lies under an open workspace can't be reached by the keyboard either. */
export function coverDesk(document: Document, panel: HTMLElement, isOpen: boolean): void {
  const open = covers.get(document) ?? new Set()
  covers.set(document, open)
  if (isOpen) open.add(panel)
  else open.delete(panel)
  for (const part of document.querySelectorAll<HTMLElement>(DESK)) part.inert = open.size > 0
}

/** Escape closes a workspace, but never takes it away from somebody who types. */
export function closeOnEscape(panel: HTMLElement, close: () => void): void {
  panel.addEventListener('keydown', (event) => {
    const isTyping = event.target instanceof Element && event.target.closest('input:not([type="range"]), select, textarea')
    if (event.key !== 'Escape' || event.defaultPrevented || isTyping) return
    event.stopPropagation()
    close()
  })
}
