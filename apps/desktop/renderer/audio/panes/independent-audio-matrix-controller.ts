import { isDirectionAudioDestination, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { resolveAudioSendConfiguration } from '#domain/audio/audio-sends.ts'
import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import { element } from '../../toolkit/element.ts'
import { showTrouble } from '../../toolkit/setting-row.ts'
import { userFacingError } from '../../toolkit/user-facing-error.ts'
import { watchSight } from '../../toolkit/watch-sight.ts'
import type { AudioGraphController } from '../audio-graph-controller.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { setConferenceSending } from './conference-sending.ts'
import { createCustomOutputs } from './custom-outputs.ts'
import { createMatrixScroll } from './matrix-scroll.ts'
import { createSendCell } from './send-cell.ts'
import { cellHint, cellRowName, columnLabel, hasCell, matrixColumns, matrixRows, rowLabel } from './send-matrix-layout.ts'

export interface IndependentAudioMatrixOptions {
  readonly document: Document
  readonly graph: Pick<
    AudioGraphController,
    'snapshot' | 'subscribe' | 'setSend' | 'setDestinationEnabled' | 'configureDestination' | 'selectOutputDevice'
  >
  readonly runtime: Pick<AudioGraphRuntime, 'outputState' | 'listOutputDevices'>
}

const PLAIN_HINT = 'Каждая связь управляет фактическим звуковым маршрутом.'
const DIRECTION_HINT = 'Звук собственного показа управляется в строках «Материалы выхода» и «Захваты выхода».'

/** Every kind of sound against every place where it can be heard, and the operator's own outputs. */
export function createIndependentAudioMatrixController({ document, graph, runtime }: IndependentAudioMatrixOptions) {
  const place = document.querySelector<HTMLElement>('[data-independent-audio-matrix]')
  if (!place) return Object.freeze({ dispose() {} })

  const ending = new AbortController()
  const { signal } = ending
  let devices: readonly AudioOutputDevice[] = []
  let trouble = ''
  /** Rows and columns of the table as it stands. */
  let layout = ''
  let drawCells: (state: AudioGraphState, isForced: boolean) => void = () => {}

  const area = element(document, 'div', { class: 'matrix-area' })
  const status = element(document, 'p', { class: 'field-note', role: 'status' })
  const scroll = createMatrixScroll(document, area)
  place.replaceChildren(scroll.root, area, status)
  const outputsPlace = document.querySelector<HTMLElement>('[data-custom-audio-outputs]')
  const outputs = createCustomOutputs(
    document,
    outputsPlace,
    (id, configuration) => void act(() => graph.configureDestination(id, configuration)),
  )

  /** The mixer keeps the order of all changes, and has the last word about how the matrix looks. */
  async function act(change: () => Promise<unknown>, done = () => {}): Promise<void> {
    trouble = ''
    try {
      await change()
    } catch (error) {
      trouble = `Изменение не применено: ${userFacingError(error)}`
    }
    done()
    draw(true)
  }

  async function switchDestination(id: AudioDestinationId, on: boolean): Promise<void> {
    if (id === 'conference') await setConferenceSending(graph, on, await runtime.listOutputDevices())
    else await graph.setDestinationEnabled(id, on)
  }

  function createHead(id: AudioDestinationId) {
    const name = element(document, 'span')
    const note = element(document, 'small', {}, 'Устройство отключено')
    const box = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-send-destination': id })
    /** Changes that are on their way: the switch is newer than what the mixer has. */
    let waiting = 0
    box.addEventListener('change', () => {
      const { checked } = box
      waiting += 1
      void act(
        () => switchDestination(id, checked),
        () => (waiting -= 1),
      )
    })
    return {
      root: element(document, 'th', { scope: 'col' }, element(document, 'div', {}, name, note, box)),
      show(state: AudioGraphState): void {
        const { text, isOwnName } = columnLabel(state, id)
        const isGone = runtime.outputState()[id as 'air']?.status === 'unavailable'
        name.textContent = text
        name.translate = !isOwnName
        note.hidden = !isGone
        if (waiting === 0) box.checked = state.routes[id].enabled && !isGone
        box.setAttribute('aria-label', `${text}: включить выход`)
      },
    }
  }

  function createCell(row: string, column: AudioDestinationId) {
    const cell = createSendCell(
      document,
      row,
      (read, done) =>
        void act(() => {
          const { enabled, gainDb } = read()
          return graph.setSend(row, column, enabled, gainDb)
        }, done),
    )
    return {
      root: cell.root,
      show(state: AudioGraphState, isForced: boolean): void {
        cell.name({ row: cellRowName(row, column), column: columnLabel(state, column).text })
        cell.show(resolveAudioSendConfiguration(state, row, column), isForced)
        cell.root.title = cellHint(state, row, column)
        cell.root.classList.toggle('is-unheard', !state.routes[column].enabled)
      },
    }
  }

  function build(columns: readonly AudioDestinationId[], rows: readonly string[]): void {
    const heads = columns.map(createHead)
    const cells: ReturnType<typeof createCell>[] = []
    const lines = rows.map((row) =>
      element(
        document,
        'tr',
        {},
        element(document, 'th', { scope: 'row' }, rowLabel(row)),
        ...columns.map((column) => {
          if (!hasCell(row, column)) return element(document, 'td')
          const cell = createCell(row, column)
          cells.push(cell)
          return cell.root
        }),
      ),
    )
    const { scrollLeft, scrollTop } = area
    const head = element(
      document,
      'tr',
      {},
      element(document, 'th', { scope: 'col' }, 'Источник'),
      ...heads.map(({ root }) => root),
    )
    area.replaceChildren(
      element(document, 'table', {}, element(document, 'thead', {}, head), element(document, 'tbody', {}, ...lines)),
    )
    area.scrollTo(scrollLeft, scrollTop)
    drawCells = (state, isForced) => {
      for (const { show } of heads) show(state)
      for (const { show } of cells) show(state, isForced)
    }
  }

  function draw(isForced: boolean): void {
    // The mixer changes many times a second while somebody drags a level. Who isn't seen waits until he is.
    if (signal.aborted || !sights.some(({ isSeen }) => isSeen())) return
    const state = graph.snapshot()
    const columns = matrixColumns(state)
    const rows = matrixRows(columns)
    const wanted = [...columns, ...rows].join(' ')
    // The same controls stay in their places: whoever works with the keyboard keeps his.
    if (wanted !== layout) build(columns, rows)
    layout = wanted
    drawCells(state, isForced)
    outputs.show(state, devices)
    showTrouble(status, trouble)
    if (trouble === '') status.textContent = columns.some(isDirectionAudioDestination) ? DIRECTION_HINT : PLAIN_HINT
    scroll.update()
  }

  const unsubscribe = graph.subscribe(() => draw(false))
  document.addEventListener('lyr-audio-output-state', () => draw(false), { signal })

  async function readDevices(): Promise<void> {
    devices = await runtime.listOutputDevices().catch(() => [])
    draw(false)
  }
  navigator.mediaDevices?.addEventListener('devicechange', () => void readDevices(), { signal })
  const sights = [place, outputsPlace].map((part) => watchSight(part, () => draw(false)))
  void readDevices()

  return Object.freeze({
    dispose(): void {
      ending.abort()
      unsubscribe()
      for (const sight of sights) sight.dispose()
      scroll.dispose()
      place.replaceChildren()
    },
  })
}
