import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { CaptureThumbnailSource } from '../material/capture-thumbnail-reader.ts'
import { createSourceThumbnail } from '../material/source-thumbnail.ts'
import { element, setControlTitle } from '../toolkit/element.ts'

/** What the operator knows of an overlay slot. */
export interface OverlaySlotState {
  readonly name: string
  readonly visible: boolean
}

export interface SourceCardOptions {
  readonly document: Document
  readonly entry: CaptureSourceEntry
  readonly isCurrent: () => boolean
  readonly readThumbnail: (entry: CaptureSourceEntry) => Promise<string>
  /** The newest picture of the source, when the card has none. */
  readonly freshPicture: (id: string) => string
  readonly choose: (entry: CaptureSourceEntry) => Promise<unknown>
  /** Absent where there are no overlays. */
  readonly overlays?: {
    readonly slots: () => readonly (OverlaySlotState | null)[]
    readonly assign: (entry: CaptureSourceEntry, slot: number) => Promise<unknown>
  }
  readonly onError: (error: unknown) => void
}

const KINDS: Readonly<Record<string, string>> = {
  screen: 'Экран',
  device: 'Видеовход',
  browser: 'Управляемый браузер',
  window: 'Окно',
}

/** One thing that can be captured: a press adds it, and a list below it puts it over the program. */
export function createSourceCard(options: SourceCardOptions): HTMLElement {
  const { document, entry, isCurrent, readThumbnail, freshPicture, choose, overlays, onError } = options
  const thumbnail = createSourceThumbnail({
    document,
    source: entry as CaptureSourceEntry & CaptureThumbnailSource,
    readThumbnail: () => readThumbnail(entry),
    isCurrent,
  })
  const name = element(document, 'span', { dir: 'auto', title: entry.name }, entry.name)
  if (entry.kind === 'browser' && entry.name === `Браузер ${entry.browserSlot}`) name.dataset['localizeDisplayName'] = ''
  const attributes = { type: 'button', class: 'source-choice-card', 'data-capture-source-id': entry.id }
  const button = element(
    document,
    'button',
    attributes,
    thumbnail,
    name,
    element(document, 'small', {}, KINDS[entry.kind] ?? 'Окно'),
  )

  /** With the picture that the operator saw when he chose it. */
  function selected(): CaptureSourceEntry {
    const shown = thumbnail.querySelector('img')?.getAttribute('src')
    return { ...entry, thumbnailUrl: shown || entry.thumbnailUrl || freshPicture(entry.id) }
  }

  button.addEventListener('click', () => {
    button.disabled = true
    choose(selected())
      .catch(onError)
      .finally(() => (button.disabled = false))
  })

  const card = element(document, 'div', { class: 'source-entry' }, button)
  if (overlays) card.append(createSlotChoice(document, { ...overlays, selected, button, onError }))
  return card
}

interface SlotChoiceOptions extends NonNullable<SourceCardOptions['overlays']> {
  readonly selected: () => CaptureSourceEntry
  readonly button: HTMLButtonElement
  readonly onError: (error: unknown) => void
}

const SLOT_COUNT = 8

function createSlotChoice(document: Document, { slots, assign, selected, button, onError }: SlotChoiceOptions): HTMLElement {
  let isAssigning = false
  const buttons = Array.from({ length: SLOT_COUNT }, (_, index) =>
    element(document, 'button', { type: 'button', 'aria-label': `Слот ${index + 1}` }, String(index + 1)),
  )

  function paint(): void {
    const states = slots()
    for (const [index, slot] of buttons.entries()) {
      const state = states[index]
      slot.disabled = isAssigning || state?.visible === true
      const free = state?.name ? `Слот ${index + 1} · ${state.name}` : `Слот ${index + 1} · Свободно`
      setControlTitle(slot, state?.visible ? `Слот ${index + 1} в эфире. Сначала скройте его.` : free)
    }
  }

  async function choose(index: number): Promise<void> {
    if (isAssigning || button.disabled) return
    isAssigning = button.disabled = true
    paint()
    try {
      await assign(selected(), index + 1)
    } catch (error) {
      onError(error)
    } finally {
      isAssigning = button.disabled = false
      paint()
    }
  }

  for (const [index, slot] of buttons.entries()) slot.addEventListener('click', () => void choose(index))
  const details = element(
    document,
    'details',
    {},
    element(document, 'summary', {}, 'Назначить в оверлей'),
    element(document, 'div', { class: 'slot-choice' }, ...buttons),
  )
  details.addEventListener('toggle', () => {
    if (!details.open) return
    for (const other of details.closest('.source-grid')?.querySelectorAll('details[open]') ?? [])
      if (other !== details) other.removeAttribute('open')
    paint()
  })
  return details
}
