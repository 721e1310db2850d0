import type { PlayerGroup, PlayerPlaylist, PlayerSet, PlayerTrack } from '#contracts/player/player-set.ts'
import { playlistOf } from '#domain/player/player-tracks.ts'
import { clockText } from '../toolkit/clock-text.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { createLongList, type LongListLine } from '../toolkit/long-list.ts'
import { searchableText } from '../toolkit/searchable-text.ts'

export interface ShownTracks {
  readonly set: PlayerSet
  readonly selectedTrackId: string | null
  /** What the operator looks for; empty for everything. */
  readonly query: string
  readonly scope: 'playlist' | 'all'
  /** A duration that was measured since the track was added. */
  readonly durationOf: (trackId: string) => number | undefined
}

interface Row {
  readonly element: HTMLElement
  readonly mark: HTMLInputElement
  readonly number: HTMLElement
  readonly name: HTMLElement
  readonly time: HTMLElement
  readonly remove: HTMLElement
  /** What it shows. Most rows have nothing new at all. */
  shown?: readonly unknown[]
}

/** Its parts stay while songs come into the folder: one of them may just be pressed. */
interface Header {
  readonly element: HTMLElement
  readonly arrow: HTMLElement
  readonly name: HTMLElement
  readonly count: HTMLElement
}

export const isGone = ({ available, status }: PlayerTrack): boolean => available === false || status === 'missing'

/** The tracks of the player, thousands of them if need be. */
export function createTrackListView(document: Document, list: HTMLElement) {
  const longList = createLongList(list)
  let rows = new Map<string, Row>()
  let headers = new Map<string, Header>()
  const empty = element(document, 'p', { class: 'empty-place' })

  function createRow(trackId: string): Row {
    const mark = element(document, 'input', { type: 'checkbox', title: 'Отметка: композиция ещё не использована' })
    const number = element(document, 'span', { class: 'music-track-number' })
    const name = element(document, 'span', { class: 'one-line music-track-name', translate: 'no' })
    const time = element(document, 'small')
    const remove = element(document, 'button', { type: 'button', class: 'icon-button' }, '×')
    const select = element(document, 'button', { type: 'button', class: 'music-track-select' }, number, name, time)
    const attributes = { class: 'row music-track', 'data-track-id': trackId, draggable: 'true' }
    return { element: element(document, 'div', attributes, mark, select, remove), mark, number, name, time, remove }
  }

  function drawRow(track: PlayerTrack, number: number, isSelected: boolean, measured: number | undefined): HTMLElement {
    const row = rows.get(track.id) ?? createRow(track.id)
    rows.set(track.id, row)
    const shown = [track, number, isSelected, measured]
    if (row.shown?.every((value, index) => value === shown[index])) return row.element
    row.shown = shown
    const { name, used } = track
    row.mark.checked = !used
    row.mark.ariaLabel = `Ещё не использована: ${name}`
    row.number.textContent = String(number)
    row.name.textContent = name
    row.name.title = name
    row.time.textContent = isGone(track) ? 'нет файла' : clockText(measured ?? track.duration)
    setControlTitle(row.remove, 'Убрать из плейлиста')
    row.remove.ariaLabel = `Удалить композицию «${name}»`
    row.element.classList.toggle('active', isSelected)
    row.element.classList.toggle('is-unavailable', isGone(track))
    row.element.classList.toggle('is-used', used)
    return row.element
  }

  function createHeader(id: string): Header {
    const arrow = element(document, 'span', { class: 'music-group-arrow', 'aria-hidden': 'true' })
    const name = element(document, 'strong', { class: 'one-line' })
    const count = element(document, 'small')
    const attributes = {
      type: 'button',
      class: 'row music-group-toggle',
      'data-group-id': id,
      'data-app-tooltip-delay': 1500,
      draggable: 'true',
      translate: 'no',
    }
    const sign = element(document, 'span', { 'data-sign': 'folder' })
    return { element: element(document, 'button', attributes, arrow, sign, name, count), arrow, name, count }
  }

  function drawHeader({ id, name, collapsed }: PlayerGroup, count: number): HTMLElement {
    const header = headers.get(id) ?? createHeader(id)
    headers.set(id, header)
    header.element.title = name
    header.element.ariaLabel = name
    header.element.ariaExpanded = String(!collapsed)
    header.arrow.textContent = collapsed ? '▸' : '▾'
    header.name.textContent = name
    header.count.textContent = String(count)
    return header.element
  }

  function numbersOf(playlists: readonly PlayerPlaylist[]): ReadonlyMap<string, number> {
    return new Map(playlists.flatMap(({ trackIds }) => trackIds.map((id, index) => [id, index + 1] as const)))
  }

  function draw({ set, selectedTrackId, query, scope, durationOf }: ShownTracks): void {
    const active = playlistOf(set, set.activePlaylistId)
    const known = new Map(set.tracks.map((track) => [track.id, track]))
    const wanted = searchableText(query.trim())
    const offered = scope === 'all' ? set.tracks : (active?.trackIds ?? []).flatMap((id) => known.get(id) ?? [])
    const visible = wanted === '' ? offered : offered.filter(({ name }) => searchableText(name).includes(wanted))
    const numbers = numbersOf(scope === 'all' ? set.playlists : active ? [active] : [])
    const row = (track: PlayerTrack): LongListLine => ({
      key: `track:${track.id}`,
      draw: () => drawRow(track, numbers.get(track.id) ?? 0, track.id === selectedTrackId, durationOf(track.id)),
    })

    const isFlat = wanted !== '' || scope === 'all'
    const groups = isFlat ? [] : (active?.groups ?? [])
    const lines = (isFlat ? visible : visible.filter(({ groupId }) => groupId === null)).map(row)
    for (const group of groups) {
      const own = visible.filter(({ groupId }) => groupId === group.id)
      lines.push({ key: `group:${group.id}`, draw: () => drawHeader(group, own.length) })
      if (!group.collapsed) lines.push(...own.map(row))
    }
    empty.textContent =
      wanted === '' ? 'Дважды нажмите здесь, чтобы добавить музыку, или перетащите файлы и папки' : 'Совпадений не найдено'
    longList.show(lines, empty)
    rows = new Map([...rows].filter(([id]) => known.has(id)))
    headers = new Map([...headers].filter(([id]) => groups.some((group) => group.id === id)))
  }

  return {
    draw,
    nameButton: (trackId: string) => rows.get(trackId)?.element.querySelector<HTMLElement>('.music-track-select'),
    nameOf: (trackId: string) => rows.get(trackId)?.name,
    dispose: longList.dispose,
  }
}

export type TrackListView = ReturnType<typeof createTrackListView>
