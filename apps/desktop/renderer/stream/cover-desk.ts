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
