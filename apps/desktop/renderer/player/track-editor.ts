import { errorMessage } from '#contracts/core/coded-error.ts'
import type { Waveform } from '#contracts/player/player-files.ts'
import type { PlayerTrack } from '#contracts/player/player-set.ts'
import { PLAYER_CUE_COUNT, validatePlayerTrackEdit, type PlayerTrackEdit } from '#contracts/player/player-track-edit.ts'
import type { MaterialSoloController } from '../audio/solo/material-solo-controller.ts'
import { preciseClockText } from '../toolkit/clock-text.ts'
import { element, setControlActive, setControlTitle, type ElementAttributes } from '../toolkit/element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { paintWaveform } from './paint-waveform.ts'

export interface TrackEditorOptions {
  readonly document: Document
  readonly track: PlayerTrack
  /** Seconds; 0 while unknown. */
  readonly duration: number
  readonly analyse: () => Promise<Waveform | undefined>
  readonly save: (edit: PlayerTrackEdit) => Promise<unknown>
  /** Without headphones nothing can be listened to. */
  readonly solo: MaterialSoloController | undefined
  readonly onClose: (options: { readonly returnFocus: boolean }) => void
}

const NO_RANGE = 'Задайте корректное начало и конец трека.'
const OFF_TITLE = 'Включите «Соло» для прослушивания'

/** Sets which part of a track is played and where it can start, and lets the operator hear that before he keeps it. */
export function openTrackEditor(options: TrackEditorOptions) {
  const { document, track, analyse, save, solo, onClose } = options
  const edit = track.edit ?? { start: 0, end: null, cues: [] }
  const ending = new AbortController()
  const { signal } = ending
  let { duration } = options
  let cursor = track.position || edit.start
  let points: readonly number[] = []
  let isSaving = false
  /** Rises with every start, pause and stop of the listening: older ones have nothing more to say. */
  let generation = 0

  /* ------------------------------------------------------------ the form */

  function button(text: string, title: string, attributes: ElementAttributes = {}): HTMLButtonElement {
    const created = element(document, 'button', { type: 'button', ...attributes }, text)
    if (title !== '') setControlTitle(created, title)
    return created
  }
  const seconds = (label: string, value: number | null | undefined, placeholder: string) =>
    element(document, 'input', { type: 'number', min: 0, step: 'any', 'aria-label': label, value: value ?? '', placeholder })

  const play = button('▶', 'Продолжить прослушивание', { class: 'icon-button', disabled: true })
  const pause = button('Ⅱ', 'Пауза прослушивания', { class: 'icon-button', disabled: true })
  pause.ariaLabel = 'Приостановить прослушивание'
  const listen = button('Соло', '')
  listen.title = 'Прослушать через выход «Наушники»'
  const place = element(document, 'output', { 'aria-label': 'Текущая позиция' })
  const listening = element(
    document,
    'div',
    { role: 'group', 'aria-label': 'Прослушивание трека', class: 'editor-listening' },
    ...[play, pause, listen],
  )
  listening.hidden = !solo
  const closeButton = button('×', '', { class: 'icon-button', 'aria-label': 'Закрыть настройки трека' })
  const canvas = element(document, 'canvas')
  const playHead = element(document, 'span', { class: 'editor-play-head', hidden: true })
  const slider = element(document, 'input', { type: 'range', min: 0, step: 'any', 'aria-label': 'Положение на шкале' })
  const total = element(document, 'output')
  const start = seconds('Начало, с', edit.start, '')
  const end = seconds('Конец, с', edit.end, 'Конец трека')
  const byCursor = (label?: string) => {
    const created = button('По курсору', '')
    if (label) created.ariaLabel = label
    return created
  }
  const [startByCursor, endByCursor] = [byCursor(), byCursor()]
  const cues = Array.from({ length: PLAYER_CUE_COUNT }, (_, index) => {
    const number = index + 1
    const field = seconds(`Точка ${number}, секунды`, edit.cues[index], '—')
    const jump = button(String(number), '', { 'aria-label': `Перейти к точке ${number}` })
    const set = byCursor(`Точка ${number} по курсору`)
    const clear = button('×', '', { class: 'icon-button', 'aria-label': `Очистить точку ${number}` })
    return { field, jump, set, clear }
  })
  const trouble = element(document, 'p', { role: 'alert', class: 'is-error' })
  const addCue = button('＋ Добавить точку', '')
  const cancel = button('Отмена', '')
  const submit = element(document, 'button', { type: 'submit', class: 'main-button' }, 'Сохранить')
  const bound = (label: string, field: HTMLElement, set: HTMLElement) =>
    element(document, 'div', { class: 'editor-bound' }, element(document, 'span', { class: 'field-label' }, label), field, set)
  const form = element(
    document,
    'form',
    { class: 'track-editor', 'aria-label': 'Настроить трек', novalidate: true },
    element(
      document,
      'header',
      { class: 'section-title' },
      element(
        document,
        'span',
        {},
        element(document, 'strong', {}, 'Настроить трек'),
        ' ',
        element(document, 'span', { translate: 'no', class: 'field-label' }, track.name),
      ),
      ...[listening, place, closeButton],
    ),
    element(document, 'div', { class: 'editor-timeline' }, canvas, playHead, slider, total),
    element(
      document,
      'div',
      { class: 'editor-bounds' },
      bound('Начало, с', start, startByCursor),
      bound('Конец, с', end, endByCursor),
    ),
    element(
      document,
      'div',
      { class: 'editor-cues', role: 'group', 'aria-label': 'Точки запуска' },
      ...cues.map(({ field, jump, set, clear }) => element(document, 'div', { class: 'editor-cue' }, jump, field, set, clear)),
    ),
    trouble,
    element(document, 'footer', { class: 'studio-dialog-actions' }, addCue, cancel, submit),
  )

  /* ------------------------------------------------------------ what it says */

  const numberOf = ({ value }: HTMLInputElement) => (value === '' ? null : Number(value))
  /** Rounded up, the end of the track would lie behind it. */
  const written = (value: number) => String(Math.min(duration, Math.round(value * 1000) / 1000))

  function read(): PlayerTrackEdit {
    const all = cues.map(({ field }) => numberOf(field))
    return { start: Number(start.value), end: numberOf(end), cues: all.slice(0, all.findLastIndex((cue) => cue !== null) + 1) }
  }

  function range(): { readonly start: number; readonly end: number } | undefined {
    const from = start.value === '' ? Number.NaN : Number(start.value)
    const to = numberOf(end) ?? duration
    return from >= 0 && to > from && to <= duration ? { start: from, end: to } : undefined
  }

  const mine = () => {
    const snapshot = solo?.editorSnapshot(track.id)
    return snapshot?.trackId === track.id ? snapshot : undefined
  }

  function drawListening(): void {
    const heard = mine()
    const phase = heard?.phase
    setControlActive(listen, heard !== undefined)
    listen.ariaBusy = String(phase === 'loading')
    listen.disabled = !heard && !(duration > 0)
    play.disabled = phase !== 'paused' && phase !== 'ended'
    play.title = heard ? 'Продолжить прослушивание' : OFF_TITLE
    pause.disabled = phase !== 'playing' && phase !== 'loading'
    const isPlaced = heard && (phase === 'playing' || phase === 'paused' || phase === 'ended')
    place.textContent = preciseClockText(isPlaced ? heard.position : cursor)
    playHead.hidden = !isPlaced || !(duration > 0)
    if (isPlaced) playHead.style.insetInlineStart = `${(100 * heard.position) / (duration || 1)}%`
    if (phase === 'error') trouble.textContent = heard?.error || 'Не удалось прослушать трек.'
  }

  function draw(): void {
    if (signal.aborted) return
    paintWaveform(canvas, { points, position: cursor, duration, edit: read(), withCues: true })
    const isKnown = duration > 0
    total.textContent = isKnown ? preciseClockText(duration) : ''
    slider.disabled = !isKnown
    slider.max = String(duration || 1)
    slider.value = String(cursor)
    for (const { field, jump } of cues) jump.disabled = field.value === ''
    addCue.disabled = !isKnown || isSaving || cues.every(({ field }) => field.value !== '')
    submit.disabled = !isKnown || isSaving
    drawListening()
  }

  /* ------------------------------------------------------------ listening */

  async function hear(work: () => unknown): Promise<void> {
    const own = generation
    try {
      await work()
    } catch (error) {
      if (own === generation && !signal.aborted) trouble.textContent = userFacingError(error)
    }
  }

  function stopListening(): void {
    generation++
    solo?.stopEditor(track.id)
  }

  function toggleListening(): void {
    trouble.textContent = ''
    if (mine()) {
      stopListening()
      return
    }
    const wanted = range()
    if (!wanted) {
      trouble.textContent = NO_RANGE
      return
    }
    generation++
    const position = cursor >= wanted.start && cursor < wanted.end ? cursor : wanted.start
    void hear(() => solo?.startEditor({ trackId: track.id, location: track.location, position, end: wanted.end }))
  }

  function resumeListening(): void {
    const wanted = range()
    if (!wanted) {
      trouble.textContent = NO_RANGE
      return
    }
    trouble.textContent = ''
    const isInside = (time: number) => time >= wanted.start && time < wanted.end
    const heard = mine()
    const goesOn = heard?.phase === 'paused' && isInside(heard.position)
    const position = goesOn ? undefined : isInside(cursor) ? cursor : wanted.start
    void hear(() => solo?.resumeEditor({ trackId: track.id, position, end: wanted.end }))
  }

  /** What is listened to follows the cursor and the bounds. */
  function follow(isCursorMove: boolean): void {
    const wanted = range()
    const heard = mine()
    if (!wanted || !heard) return
    const isInside = cursor >= wanted.start && cursor < wanted.end
    if (isCursorMove && !isInside) return
    const position = isCursorMove ? cursor : heard.position < wanted.start ? wanted.start : undefined
    void hear(() => solo?.seekEditor({ trackId: track.id, position, end: wanted.end }))
  }

  /* ------------------------------------------------------------ what the operator does */

  function moveTo(time: number): void {
    cursor = Math.min(duration, Math.max(0, time))
    trouble.textContent = ''
    draw()
    follow(true)
  }

  function setBound(field: HTMLInputElement): void {
    field.value = written(cursor)
    trouble.textContent = ''
    draw()
    follow(false)
  }

  function setCue(field: HTMLInputElement | undefined): void {
    const last = numberOf(end) ?? duration
    if (!field) return
    if (cursor >= Number(start.value) && cursor < last) {
      field.value = written(cursor)
      trouble.textContent = ''
    } else trouble.textContent = 'Поставьте курсор внутри выбранного отрезка.'
    draw()
  }

  async function keep(): Promise<void> {
    if (isSaving || !(duration > 0)) return
    try {
      const next = validatePlayerTrackEdit(read(), duration)
      isSaving = true
      draw()
      await save(next)
      close({ returnFocus: true })
    } catch (error) {
      trouble.textContent = errorMessage(error)
    } finally {
      isSaving = false
      draw()
    }
  }

  function close({ returnFocus = false } = {}): void {
    if (signal.aborted) return
    ending.abort()
    sizes.disconnect()
    endSolo?.()
    stopListening()
    form.remove()
    onClose({ returnFocus })
  }

  const on = (target: HTMLElement, name: string, act: () => void) => target.addEventListener(name, act, { signal })
  on(slider, 'input', () => moveTo(Number(slider.value)))
  canvas.addEventListener(
    'pointerdown',
    ({ clientX }) => {
      const { left, width } = canvas.getBoundingClientRect()
      if (duration > 0) moveTo(Math.round(((clientX - left) / width) * duration * 1000) / 1000)
    },
    { signal },
  )
  on(startByCursor, 'click', () => setBound(start))
  on(endByCursor, 'click', () => setBound(end))
  for (const { field, jump, set, clear } of cues) {
    on(jump, 'click', () => moveTo(Number(field.value)))
    on(set, 'click', () => setCue(field))
    on(clear, 'click', () => {
      field.value = ''
      draw()
    })
  }
  on(addCue, 'click', () => setCue(cues.find(({ field }) => field.value === '')?.field))
  form.addEventListener(
    'input',
    ({ target }) => {
      if (target === slider) return
      trouble.textContent = ''
      draw()
      if (target === start || target === end) follow(false)
    },
    { signal },
  )
  on(listen, 'click', toggleListening)
  on(play, 'click', resumeListening)
  on(pause, 'click', () => {
    generation++
    solo?.pauseEditor(track.id)
  })
  for (const control of [closeButton, cancel]) on(control, 'click', () => close({ returnFocus: true }))
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void keep()
  })
  form.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    close({ returnFocus: true })
  })
  const sizes = new ResizeObserver(draw)
  sizes.observe(canvas)
  const endSolo = solo?.subscribeEditor(drawListening)

  async function learn(): Promise<void> {
    const analysis = await analyse()
    if (signal.aborted) return
    points = analysis?.waveform ?? []
    duration ||= analysis?.duration ?? 0
    cursor = Math.min(cursor, duration)
    if (!(duration > 0)) trouble.textContent = 'Не удалось определить продолжительность трека.'
    draw()
  }

  return {
    element: form,
    /** Once it stands in the page. */
    begin(): void {
      draw()
      const first = slider.disabled ? start : slider
      first.focus()
      void learn()
    },
    stopListening,
    close,
  }
}

export type TrackEditor = ReturnType<typeof openTrackEditor>
