/** A text that the page shows in place of the one that its code wrote. */
interface Shown {
  readonly source: string
  readonly rendered: string
}

const texts = new WeakMap<Node, Shown>()
const attributes = new WeakMap<Element, Map<string, Shown>>()

/** What the code wrote last: a value that it read from the page and wrote back stands for its source. */
const sourceOf = (shown: Shown | undefined, current: string) => (shown?.rendered === current ? shown.source : current)

export const sourceOfText = (node: Text): string => sourceOf(texts.get(node), node.data)

export function rememberText(node: Text, source: string, rendered: string): void {
  if (source === rendered) texts.delete(node)
  else texts.set(node, { source, rendered })
}

export const sourceOfAttribute = (element: Element, name: string, current: string): string =>
  sourceOf(attributes.get(element)?.get(name), current)

export function rememberAttribute(element: Element, name: string, source: string, rendered: string): void {
  const own = attributes.get(element) ?? new Map<string, Shown>()
  if (source === rendered) own.delete(name)
  else own.set(name, { source, rendered })
  if (own.size > 0) attributes.set(element, own)
  else attributes.delete(element)
}

const TEXT_NODE = 3

/** The texts in the language in which they were written, whatever the page shows. */
export function interfaceSourceText(node: Node | null | undefined): string {
  if (!node) return ''
  if (node.nodeType === TEXT_NODE) return sourceOfText(node as Text)
  return [...node.childNodes].map(interfaceSourceText).join('')
}

export function interfaceSourceAttribute(element: Element, name: string): string | undefined {
  const current = element.getAttribute(name)
  return current === null ? undefined : sourceOfAttribute(element, name, current)
}
