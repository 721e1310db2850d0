/** Attribute values: true stands for an attribute without value; false, null and undefined leave it out. */
export type ElementAttributes = Readonly<Record<string, string | number | boolean | null | undefined>>

/** Builds one element. Texts become text nodes, so a name can never turn into markup. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  document: Document,
  tag: Tag,
  attributes: ElementAttributes = {},
  ...children: (Node | string | null)[]
): HTMLElementTagNameMap[Tag] {
  const created = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) {
    if (value === false || value === null || value === undefined) continue
    created.setAttribute(name, value === true ? '' : String(value))
  }
  created.append(...children.filter((child) => child !== null))
  return created
}

/** A tooltip takes `title` away while it shows, so what a control is called stands in both. */
export function setControlTitle(control: HTMLElement, title: string): void {
  control.title = title
  control.setAttribute('aria-label', title)
}

/** Marks a button as switched on, for the eye and for a screen reader. */
export function setControlActive(control: HTMLElement, active: boolean): void {
  control.classList.toggle('active', active)
  control.setAttribute('aria-pressed', String(active))
}

/** Gives an element these children in this order. Whoever stays keeps his focus and what is being typed into him. */
export function arrangeChildren(parent: Element, children: readonly Element[]): void {
  const staying = new Set(children)
  for (const child of [...parent.children]) if (!staying.has(child)) child.remove()
  for (const [index, child] of children.entries()) {
    const present = parent.children[index] ?? null
    if (present === child) continue
    if (child.parentNode === parent) parent.moveBefore(child, present)
    else parent.insertBefore(child, present)
  }
}
