import type { SamplerEvent } from '#application/sampler/sampler-event.ts'
import type { SamplerService } from '#application/sampler/sampler-service.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import type { Waveform } from '#contracts/player/player-files.ts'
import { DEFAULT_PAD_COLOR, type SamplerSlot } from '#contracts/sampler/sampler-set.ts'
import type { MaterialSoloController } from '../audio/solo/material-solo-controller.ts'
import { paintWaveform } from '../player/paint-waveform.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface PadEditorOptions {
  readonly document: Document
  readonly service: Pick<SamplerService, 'snapshot' | 'getEditorPlaybackState'>
  readonly send: (type: string, fields?: object) => Promise<SamplerEvent>
  readonly analyse: (location: string) => Promise<Waveform>
  /** Without headphones a pad is heard on its own bus only. */
  readonly solo: MaterialSoloController | undefined
  readonly complain: (error: unknown) => void
  readonly onClose: () => void
}

interface Pad {
  readonly bankId: string
  readonly slotId: string
}

const PALETTE = [
  ...['#ff1744', '#ff9100', '#ffd600', '#76ff03', '#00e676', '#00e5ff'],
  ...['#2979ff', '#651fff', '#aa00ff', '#f500d4', '#ff4081', '#ffffff'],
]
/** In seconds. Playing never ends exactly at the end. */
const LEAST_REST = 0.05
const NO_RANGE = 'Задайте начало и конец отрезка.'

/** Minutes, seconds and hundredths. */
function timeText(seconds: number): string {
  const hundredths = Math.floor(Math.max(0, seconds) * 100)
  const two = (value: number) => String(value).padStart(2, '0')
  return `${two(Math.floor(hundredths / 6000))}:${two(Math.floor(hundredths / 100) % 60)}.${two(hundredths % 100)}`
}

/** No finer than the fields' own steps. */
const fieldText = (seconds: number) => String(Math.round(seconds * 100) / 100)

/** Name, colour and range of one pad, over the pads. */
export function createPadEditor(options: PadEditorOptions) {
  const { document, service, send, analyse, solo, complain, onClose } = options
  const window = document.defaultView ?? globalThis.window
  let pad: Pad | undefined
  let cursor = 0
  let peaks: readonly number[] = []
  /** Rises with every opening and closing: what was asked for before is not wanted any more. */
  let generation = 0
  let soloGeneration = 0
  let isSoloStarting = false
  let frame: number | undefined

  /* ------------------------------------------------------------ the panel */

  function tool(text: string, title: string, kind = 'icon-button'): HTMLButtonElement {
    const created = element(document, 'button', { type: 'button', class: kind }, text)
    if (title) setControlTitle(created, title)
    return created
  }
  const play = tool('▶', 'Прослушать')
  const pause = tool('Ⅱ', 'Пауза')
  const listen = tool('Соло', '', '')
  listen.title = 'Прослушать через выход «Наушники»'
  listen.hidden = !solo
  const time = element(document, 'output', {}, timeText(0))
  const closeButton = tool('×', 'Закрыть')
  const canvas = element(document, 'canvas')
  const playHead = element(document, 'span', { class: 'editor-play-head', hidden: true })
  const setStart = tool('Поставить начало', '', '')
  const setEnd = tool('Поставить конец', '', '')
  const field = (label: string, attributes: object) => {
    const input = element(document, 'input', { 'aria-label': label, ...attributes })
    return { input, line: element(document, 'label', { class: 'setting-line' }, element(document, 'span', {}, label), input) }
  }
  const name = field('Название', { type: 'text', maxlength: 120 })
  const start = field('Начало, с', { type: 'number', min: 0, step: 0.01 })
  const end = field('Конец, с', { type: 'number', min: 0, step: 0.01 })
  const color = field('Цвет', { type: 'color' })
  const trouble = element(document, 'p', { role: 'status', class: 'is-error', hidden: true })
  const palette = element(
    document,
    'div',
    { class: 'show-queue-palette' },
    ...PALETTE.map((code) => {
      const choice = element(document, 'button', { type: 'button', title: code, 'aria-label': code })
      choice.style.setProperty('--queue-color', code)
      choice.addEventListener('click', () => (color.input.value = code))
      return choice
    }),
  )
  const keep = tool('Сохранить', '', 'main-button')
  const panel = element(
    document,
    'section',
    { class: 'pad-editor', 'aria-label': 'Настройка пэда', hidden: true },
    element(
      document,
      'header',
      { class: 'section-title' },
      element(document, 'span', {}, 'Настройка пэда'),
      ...[play, pause, listen, time, closeButton],
    ),
    element(document, 'div', { class: 'pad-timeline' }, canvas, playHead),
    element(
      document,
      'div',
      { class: 'preset-line' },
      ...[setStart, setEnd],
      element(document, 'span', { class: 'field-note' }, 'Щёлкните по форме волны для выбора позиции'),
    ),
    element(document, 'div', { class: 'pad-editor-fields' }, name.line, start.line, end.line, color.line),
    palette,
    trouble,
    element(document, 'footer', { class: 'studio-dialog-actions' }, keep),
  )

  function say(text: string): void {
    trouble.textContent = text
    trouble.hidden = text === ''
  }

  /* ------------------------------------------------------------ what is edited */

  function slot(): SamplerSlot | undefined {
    const bank = service.snapshot().banks.find(({ id }) => id === pad?.bankId)
    return ownEntry(bank?.slots, pad?.slotId ?? '')
  }

  function range() {
    const duration = slot()?.duration ?? 0
    const first = Math.min(duration, Math.max(0, Number(start.input.value) || 0))
    const last = Math.min(duration, Math.max(first, Number(end.input.value) || 0))
    return { duration, start: first, end: last, position: cursor >= first && cursor < last ? cursor : first }
  }

  const soloTrack = () => `sampler-pad:${JSON.stringify([pad?.bankId, pad?.slotId])}`
  const heardAlone = () => {
    const snapshot = pad && solo?.editorSnapshot(soloTrack())
    return snapshot?.trackId === null ? undefined : snapshot
  }

  function draw(): void {
    if (panel.hidden) return
    const { duration, start: first, end: last } = range()
    const heard = heardAlone()
    const isPlaced = heard?.phase === 'playing' || heard?.phase === 'ended'
    paintWaveform(canvas, { points: peaks, position: cursor, duration, edit: { start: first, end: last, cues: [] } })
    playHead.hidden = !isPlaced || !(duration > 0)
    if (isPlaced) playHead.style.insetInlineStart = `${(100 * heard.position) / (duration || 1)}%`
    time.textContent = timeText(isPlaced ? heard.position : cursor)
    setControlActive(listen, isSoloStarting || heard !== undefined)
    listen.ariaBusy = String(isSoloStarting || heard?.phase === 'loading')
    if (heard?.error) say(heard.error)
  }

  /* ------------------------------------------------------------ listening */

  function stopFollowing(): void {
    if (frame !== undefined) window.cancelAnimationFrame(frame)
    frame = undefined
  }

  function stopSolo(): void {
    soloGeneration++
    isSoloStarting = false
    if (pad) solo?.stopEditor(soloTrack())
  }

  function follow(): void {
    frame = undefined
    const state = service.getEditorPlaybackState()
    if (!state || state.bankId !== pad?.bankId || state.slotId !== pad.slotId) return
    if (state.position !== null) cursor = state.position
    draw()
    if (state.playing) frame = window.requestAnimationFrame(follow)
  }

  async function startPlaying(): Promise<void> {
    if (isSoloStarting || !pad) return
    const wanted = range()
    if (heardAlone()) {
      if (wanted.end > wanted.start) solo?.seekEditor({ trackId: soloTrack(), position: wanted.position, end: wanted.end })
      return
    }
    const there = Math.max(wanted.start, cursor)
    // Heard to its end, the pad begins anew.
    const from = wanted.end - there < LEAST_REST ? wanted.start : there
    if (!slot() || wanted.end <= from) return
    stopFollowing()
    await send('sampler.slot.preview.v1', { ...pad, start: from, end: wanted.end })
    follow()
  }

  async function stopPlaying(): Promise<void> {
    stopSolo()
    stopFollowing()
    await send('sampler.preview.stop.v1')
    draw()
  }

  async function toggleSolo(): Promise<void> {
    if (!solo || isSoloStarting || heardAlone()) {
      stopSolo()
      say('')
      draw()
      return
    }
    if (!pad) return
    say('')
    if (range().end <= range().start) {
      say(NO_RANGE)
      return
    }
    const own = ++soloGeneration
    isSoloStarting = true
    stopFollowing()
    draw()
    try {
      await send('sampler.preview.stop.v1')
      const { start: first, end: last, position } = range()
      const location = slot()?.location
      if (own !== soloGeneration || location === undefined) return
      if (last <= first) throw new Error(NO_RANGE)
      await solo.startEditor({ trackId: soloTrack(), location, position, end: last })
    } catch (error) {
      if (own === soloGeneration) say(userFacingError(error))
    } finally {
      if (own === soloGeneration) isSoloStarting = false
      draw()
    }
  }

  /** What is heard alone keeps to the new bounds. */
  function followBounds(): void {
    draw()
    const heard = heardAlone()
    const { start: first, end: last } = range()
    if (!heard || last <= first) return
    solo?.seekEditor({ trackId: soloTrack(), position: heard.position < first ? first : undefined, end: last })
  }

  /* ------------------------------------------------------------ opening and closing */

  function hide(): void {
    panel.hidden = true
    onClose()
  }

  async function open(next: Pad): Promise<void> {
    stopSolo()
    stopFollowing()
    send('sampler.preview.stop.v1').catch(complain)
    pad = next
    const edited = slot()
    if (!edited) return
    const own = ++generation
    cursor = edited.start
    peaks = []
    name.input.value = edited.name
    start.input.value = String(edited.start)
    end.input.value = String(edited.end || edited.duration)
    color.input.value = edited.color || DEFAULT_PAD_COLOR
    panel.hidden = false
    say('')
    draw()
    const analysis = await analyse(edited.location).catch(() => undefined)
    if (own !== generation) return
    peaks = analysis?.waveform ?? []
    draw()
  }

  async function save(): Promise<void> {
    if (!pad) return
    const own = ++generation
    const edited = pad
    await stopPlaying()
    const patch = {
      name: name.input.value,
      start: Number(start.input.value),
      end: Number(end.input.value),
      color: color.input.value,
    }
    await send('sampler.slot.update.v1', { ...edited, patch })
    if (own === generation) hide()
  }

  async function close(): Promise<void> {
    const own = ++generation
    await stopPlaying()
    if (own === generation) hide()
  }

  const on = (target: HTMLElement, act: () => unknown) =>
    target.addEventListener('click', () => void (async () => act())().catch(complain))
  on(play, startPlaying)
  on(pause, stopPlaying)
  on(listen, toggleSolo)
  on(keep, save)
  on(closeButton, close)
  on(setStart, () => {
    start.input.value = fieldText(Math.min(cursor, Number(end.input.value)))
    followBounds()
  })
  on(setEnd, () => {
    end.input.value = fieldText(Math.max(cursor, Number(start.input.value)))
    followBounds()
  })
  for (const { input } of [start, end]) input.addEventListener('input', followBounds)
  canvas.addEventListener('click', ({ clientX }) => {
    const { left, width } = canvas.getBoundingClientRect()
    const wanted = range()
    if (!(wanted.duration > 0)) return
    cursor = Math.min(1, Math.max(0, (clientX - left) / width)) * wanted.duration
    draw()
    if (!heardAlone() || wanted.end <= wanted.start) return
    const position = cursor >= wanted.start && cursor < wanted.end ? cursor : undefined
    solo?.seekEditor({ trackId: soloTrack(), position, end: wanted.end })
  })
  const sizes = new ResizeObserver(draw)
  sizes.observe(canvas)
  const endSolo = solo?.subscribeEditor(draw)

  return {
    panel,
    open,
    stopSolo,
    /** The operator turns to something else. */
    leave(): void {
      if (panel.hidden) return
      generation++
      stopPlaying().catch(complain)
      panel.hidden = true
    },
    dispose(): void {
      stopSolo()
      stopFollowing()
      endSolo?.()
      sizes.disconnect()
    },
  }
}
