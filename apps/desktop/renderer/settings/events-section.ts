import { textOf } from '#contracts/core/shape.ts'
import { UNKNOWN_FAILURE } from '../toolkit/user-facing-error.ts'
import type { EventJournalEntry, SessionEventController } from '../toolkit/session-event-controller.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

export type ShownJournal = Pick<SessionEventController, 'snapshot' | 'subscribe' | 'clear'>

const MOST_ROWS = 300
const FILTERS: readonly (readonly [value: string, label: string, passes: (entry: EventJournalEntry) => boolean])[] = [
  ['all', 'Все', () => true],
  ['error', 'Ошибки', ({ level }) => level === 'error'],
  ['scene', 'Сцена', ({ source }) => source === 'scene'],
  ['output', 'Эфир', ({ source }) => source === 'output'],
]

/** Elsewhere a failure without a sentence of its own sends the operator here: here he reads the reason as it came. */
function journalMessage({ message, details }: EventJournalEntry): string {
  const reason = message === UNKNOWN_FAILURE && (textOf(details?.['message']) || textOf(details?.['code']))
  return reason || message
}
const timesOf = ({ count = 1 }: EventJournalEntry) => (count > 1 ? ` ×${count}` : '')
const TIME = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit', second: '2-digit', hour12: false })

const lineOf = (entry: EventJournalEntry) =>
  `${entry.timestamp} [${entry.level}] ${entry.sourceLabel}: ${journalMessage(entry)}${timesOf(entry)}`

/** What has happened since the studio was started, as it happens. */
export function createEventsSection(document: Document, place: SectionPlace) {
  let journal: ShownJournal | undefined
  let unsubscribe = () => {}
  let filter = 'all'

  const button = (text: string, attributes: object) => element(document, 'button', { type: 'button', ...attributes }, text)
  const filters = FILTERS.map(([value, label]) => button(label, { 'data-events-filter': value }))
  const list = element(document, 'div', { 'data-events-list': true, tabindex: 0, 'aria-label': 'Журнал событий' })

  function drawRow(entry: EventJournalEntry): HTMLElement {
    return element(
      document,
      'div',
      { class: 'journal-line' },
      element(document, 'time', { datetime: entry.timestamp }, TIME.format(new Date(entry.timestamp))),
      element(document, 'b', {}, entry.sourceLabel),
      element(document, 'span', { class: entry.level === 'error' ? 'is-error' : null }, journalMessage(entry), timesOf(entry)),
    )
  }

  function render(): void {
    for (const one of filters) setControlActive(one, one.dataset['eventsFilter'] === filter)
    if (!journal) return
    const passes = FILTERS.find(([value]) => value === filter)?.[2] ?? (() => true)
    const rows = journal.snapshot().filter(passes).slice(-MOST_ROWS).map(drawRow)
    const note = element(document, 'p', { class: 'field-note' }, 'В выбранной категории событий пока нет.')
    list.replaceChildren(...(rows.length > 0 ? rows : [note]))
    list.scrollTop = list.scrollHeight
  }
  render()

  const section: SettingsSection = {
    page: [
      element(
        document,
        'header',
        { class: 'journal-head' },
        element(document, 'p', { class: 'field-note' }, 'Текущая сессия программы, новые события появляются автоматически'),
        button('Копировать', { 'data-events-copy': true }),
        button('Очистить', { 'data-events-clear': true }),
      ),
      element(document, 'div', { class: 'journal-filters', role: 'group', 'aria-label': 'Фильтр журнала' }, ...filters),
      element(document, 'p', { class: 'field-note', 'data-events-status': true }, 'Журнал активен'),
      list,
    ],
    clicks: {
      'data-events-filter'(marked) {
        filter = marked.dataset['eventsFilter'] ?? 'all'
        render()
      },
      'data-events-copy'() {
        const text = (journal?.snapshot() ?? []).slice(-MOST_ROWS).map(lineOf).join('\n')
        void document.defaultView?.navigator.clipboard?.writeText(text)
      },
      'data-events-clear'() {
        journal?.clear()
        render()
      },
    },
    activate: render,
    dispose: () => unsubscribe(),
  }

  return {
    section,
    attach(next: ShownJournal): void {
      unsubscribe()
      journal = next
      unsubscribe = next.subscribe(() => place.isActive() && render())
      if (place.isActive()) render()
    },
  }
}
