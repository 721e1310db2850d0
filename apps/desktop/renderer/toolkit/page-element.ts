/** An element of the page's own markup. Without it the page is broken, and the message says which one is missing. */
export function pageElement<Type extends HTMLElement = HTMLElement>(root: ParentNode, selector: string): Type {
  const found = root.querySelector<Type>(selector)
  if (!found) throw new Error(`The page has no "${selector}"`)
  return found
}
