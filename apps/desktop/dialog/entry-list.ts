import type { FolderEntry } from '#platform/dialogs/dialog-link.ts'

export interface EntryListOptions {
  readonly element: HTMLElement
  readonly multiple: boolean
  readonly emptyText: string
  readonly changed: () => void
  /** A double click or the return key. */
  readonly opened: (entry: FolderEntry) => void
  /** The return key with several chosen, or none. */
  readonly accepted: () => void
  /** The way back up. */
  readonly left: () => void
}

/** Sizes and dates speak the language of the page, whatever the browser's own may be. */
const language = document.documentElement.lang
const order = new Intl.Collator(language, { numeric: true })
const dates = new Intl.DateTimeFormat(language, { dateStyle: 'short', timeStyle: 'short' })
const SIZES = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'].map(
  (unit, step) => new Intl.NumberFormat(language, { style: 'unit', unit, maximumFractionDigits: step < 2 ? 0 : 1 }),
)
const PAGE = 15
const TYPING_PAUSE = 1_000

function readableSize(bytes: number): string {
  const step = bytes === 0 ? 0 : Math.min(SIZES.length - 1, Math.floor(Math.log10(bytes) / 3))
  return SIZES[step]?.format(bytes / 1_000 ** step) ?? ''
}

/** The contents of a folder: folders first, chosen with the mouse, the arrows or the first letters of a name. */
export function createEntryList({ element, multiple, emptyText, changed, opened, accepted, left }: EntryListOptions) {
  let entries: readonly FolderEntry[] = []
  let rows: readonly HTMLElement[] = []
  const selected = new Set<number>()
  let current = -1
  let anchor = 0
  let typed = ''
  let typedAt = Number.NEGATIVE_INFINITY

  function createRow({ name, folder, size, modifiedAt }: FolderEntry, index: number): HTMLElement {
    const row = document.createElement('div')
    row.id = `entry-${index}`
    row.className = 'row'
    row.role = 'option'
    row.dataset['sign'] = folder ? 'folder' : 'pages'
    const label = document.createElement('span')
    label.className = 'one-line'
    label.dir = 'auto'
    label.textContent = name
    label.title = name
    const length = document.createElement('small')
    length.textContent = folder ? '' : readableSize(size)
    const date = document.createElement('time')
    if (modifiedAt !== undefined) date.textContent = dates.format(modifiedAt)
    row.append(label, length, date)
    return row
  }

  /** @param start The name of the entry that is chosen first. */
  function show(next: readonly FolderEntry[], start?: string): void {
    entries = next.toSorted((a, b) => Number(b.folder) - Number(a.folder) || order.compare(a.name, b.name))
    rows = entries.map(createRow)
    selected.clear()
    current = -1
    const nothing = document.createElement('p')
    nothing.className = 'empty-place'
    nothing.textContent = emptyText
    element.replaceChildren(...(rows.length === 0 ? [nothing] : rows))
    element.scrollTop = 0
    const first = entries.findIndex(({ name }) => name === start)
    if (first === -1) mark()
    else choose(first)
  }

  function mark(): void {
    rows.forEach((row, index) => {
      row.ariaSelected = String(selected.has(index))
      row.classList.toggle('current', index === current)
    })
    if (current === -1) element.removeAttribute('aria-activedescendant')
    else element.setAttribute('aria-activedescendant', `entry-${current}`)
  }

  function choose(index: number, { range = false, toggle = false } = {}): void {
    if (entries.length === 0) return
    current = Math.max(0, Math.min(entries.length - 1, index))
    if (multiple && toggle) {
      if (!selected.delete(current)) selected.add(current)
    } else {
      selected.clear()
      const [from, to] = multiple && range ? [Math.min(anchor, current), Math.max(anchor, current)] : [current, current]
      for (let one = from; one <= to; one++) selected.add(one)
    }
    if (!range) anchor = current
    mark()
    rows[current]?.scrollIntoView({ block: 'nearest' })
    changed()
  }

  /** But not the folders in which projects keep copies of their media: whoever wants one of these chooses it by hand. */
  function chooseAll(): void {
    const isCopies = ({ name, folder }: FolderEntry) => folder && name.endsWith('.assets')
    entries.forEach((entry, index) => (isCopies(entry) ? selected.delete(index) : selected.add(index)))
    mark()
    changed()
  }

  const isTyping = () => performance.now() - typedAt < TYPING_PAUSE

  function findByLetters(letter: string): void {
    typed = isTyping() ? typed + letter : letter
    typedAt = performance.now()
    const prefix = typed.toLocaleLowerCase()
    const found = entries.findIndex(({ name }) => name.toLocaleLowerCase().startsWith(prefix))
    if (found !== -1) choose(found)
  }

  const steps: Readonly<Record<string, () => number>> = {
    ArrowDown: () => current + 1,
    ArrowUp: () => (current === -1 ? 0 : current - 1),
    PageDown: () => current + PAGE,
    PageUp: () => current - PAGE,
    Home: () => 0,
    End: () => entries.length - 1,
  }

  element.ariaMultiSelectable = String(multiple)
  element.addEventListener('keydown', (event) => {
    const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event
    const step = steps[key]
    const entry = entries[current]
    if (key === 'Backspace' || (altKey && key === 'ArrowUp')) left()
    else if (step) choose(step(), { range: shiftKey })
    else if (key === 'Enter' && entry && selected.size < 2) opened(entry)
    else if (key === 'Enter') accepted()
    // A French keyboard has this letter elsewhere; a Russian one writes another in its place.
    else if (ctrlKey && multiple && (key.toLowerCase() === 'a' || code === 'KeyA')) chooseAll()
    else if (key === ' ' && !isTyping()) choose(current, { toggle: true })
    else if (key.length === 1 && !ctrlKey && !altKey && !metaKey) findByLetters(key)
    else return
    event.preventDefault()
  })
  const indexOf = ({ target }: Event) => (target instanceof Element ? rows.indexOf(target.closest('.row') as HTMLElement) : -1)
  element.addEventListener('click', (event) => {
    const index = indexOf(event)
    if (index !== -1) choose(index, { range: event.shiftKey, toggle: event.ctrlKey })
  })
  element.addEventListener('dblclick', (event) => {
    const entry = entries[indexOf(event)]
    if (entry) opened(entry)
  })

  return { show, selected: () => entries.filter((_, index) => selected.has(index)) }
}
