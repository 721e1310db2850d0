import type { AudioBus } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { HardwareAudioInput } from '#domain/audio/hardware-audio-inputs.ts'
import type { AudioGraphController } from '../audio/audio-graph-controller.ts'
import { arrangeChildren, element, setControlActive } from '../toolkit/element.ts'
import type { SectionPlace } from './settings-section.ts'

/** The inputs of sound devices with many channels. */
export interface AudioInputs {
  listInputs(): readonly (HardwareAudioInput & { readonly connected: boolean })[]
  setLevel(id: string, level: number): unknown
  setMuted(id: string, muted: boolean): unknown
  setEnabled(id: string, enabled: boolean): unknown
}

export interface SourceLevelsOptions {
  readonly document: Document
  readonly window: Window
  readonly place: SectionPlace
  readonly graph: Pick<AudioGraphController, 'snapshot' | 'setBusLevel' | 'setBusMuted' | 'setBusEnabled'>
  readonly inputs: () => AudioInputs | undefined
  readonly signal: AbortSignal
}

/** Microphones have rows of their own, one for each input. */
const BUSES: readonly (readonly [AudioBus, string])[] = [
  ['master', 'Мастер'],
  ['preview', 'Предпросмотр'],
  ['material', 'Материалы эфира'],
  ['capture', 'Захват окна'],
  ['auxiliary', 'Приложение'],
  ['sampler', 'Сэмплер'],
  ['player', 'Аудиоплеер'],
]

/** What the button of a source says, and what it is called. */
const ACTIVITIES = {
  Активно: (title: string) => `${title} — Активно`,
  'Ожидание входа': (title: string) => `${title} — Ожидание входа`,
  Включить: (title: string) => `${title} — Включить`,
}

interface LevelState {
  readonly title: string
  readonly level: number
  readonly muted: boolean
  readonly isOn: boolean
  readonly activity: keyof typeof ACTIVITIES
}

type Marks = Readonly<Record<'row' | 'level' | 'enabled' | 'mute', string>>
const BUS_MARKS: Marks = {
  row: 'data-audio-bus',
  level: 'data-audio-level',
  enabled: 'data-audio-enabled',
  mute: 'data-audio-mute',
}
const INPUT_MARKS: Marks = {
  row: 'data-audio-input',
  level: 'data-hardware-level',
  enabled: 'data-hardware-enabled',
  mute: 'data-hardware-mute',
}

const ON: Pick<LevelState, 'level' | 'muted' | 'isOn'> = { level: 1, muted: false, isOn: true }

/** How loud each kind of sound is, whether it takes part and whether it is muted. */
export function createSourceLevels({ document, window, place, graph, inputs, signal }: SourceLevelsOptions) {
  const grid = element(document, 'div', { 'data-audio-mixer': true })
  /** The operator holds it: it stays under the pointer, whatever the mixer says. */
  let held: { readonly slider: Element; readonly pointerId: number } | undefined

  function createRow(
    marks: Marks,
    id: string,
    act: { readonly level: (level: number) => unknown; readonly enabled: () => unknown; readonly mute: () => unknown },
  ) {
    const name = element(document, 'span', { translate: marks === INPUT_MARKS ? 'no' : null })
    const slider = element(document, 'input', { type: 'range', min: 0, max: 100, step: 1, [marks.level]: id })
    const value = element(document, 'output')
    const enabled = element(document, 'button', { type: 'button', [marks.enabled]: id })
    const mute = element(document, 'button', { type: 'button', [marks.mute]: id }, 'Заглушить')
    slider.addEventListener('input', () => void place.run(() => act.level(Number(slider.value) / 100)))
    enabled.addEventListener('click', () => void place.run(act.enabled))
    mute.addEventListener('click', () => void place.run(act.mute))
    const root = element(document, 'div', { class: 'bus-line', [marks.row]: id }, name, slider, value, enabled, mute)

    function show({ title, level, muted, isOn, activity }: LevelState): void {
      const percent = String(Math.round(level * 100))
      if (slider !== held?.slider) slider.value = percent
      slider.dataset['inactive'] = String(muted || !isOn)
      value.textContent = `${percent}%`
      name.textContent = title
      enabled.textContent = activity
      setControlActive(enabled, isOn)
      setControlActive(mute, muted)
      slider.setAttribute('aria-label', marks === INPUT_MARKS ? `Уровень ${title}` : `${title} — Громкость`)
      enabled.setAttribute('aria-label', ACTIVITIES[activity](title))
      mute.setAttribute('aria-label', `${title} — Заглушить`)
    }
    return { root, value, show }
  }

  function busState(state: AudioGraphState, bus: AudioBus) {
    const { level, muted, enabled } = state.buses[bus] ?? { ...ON, enabled: true }
    return { level, muted, isOn: enabled !== false }
  }
  const currentBus = (bus: AudioBus) => busState(graph.snapshot(), bus)

  const buses = BUSES.map(([bus, title]) => ({
    bus,
    title,
    row: createRow(BUS_MARKS, bus, {
      level: (level) => graph.setBusLevel(bus, level),
      enabled: () => graph.setBusEnabled(bus, !currentBus(bus).isOn),
      mute: () => graph.setBusMuted(bus, !currentBus(bus).muted),
    }),
  }))
  const inputRows = new Map<string, ReturnType<typeof createRow>>()

  function createInputRow(id: string): ReturnType<typeof createRow> {
    const current = () =>
      inputs()
        ?.listInputs()
        .find((input) => input.id === id)
    const row = createRow(INPUT_MARKS, id, {
      level(level) {
        row.value.textContent = `${Math.round(level * 100)}%`
        return inputs()?.setLevel(id, level)
      },
      enabled() {
        const input = current()
        return input && inputs()?.setEnabled(id, !input.enabled)
      },
      mute() {
        const input = current()
        return input && inputs()?.setMuted(id, !input.muted)
      },
    })
    inputRows.set(id, row)
    return row
  }

  function render(): void {
    const state = graph.snapshot()
    for (const { bus, title, row } of buses) row.show({ title, activity: 'Активно', ...busState(state, bus) })
    const listed = inputs()?.listInputs() ?? []
    for (const { id, name, level, muted, enabled, connected } of listed) {
      const activity = connected ? 'Активно' : enabled ? 'Ожидание входа' : 'Включить'
      const row = inputRows.get(id) ?? createInputRow(id)
      row.show({ title: name, level, muted, isOn: connected, activity })
    }
    for (const id of inputRows.keys()) if (!listed.some((input) => input.id === id)) inputRows.delete(id)
    // Rows stay the same elements: what the operator holds or has the focus on must not be taken from him.
    arrangeChildren(grid, [...buses.map(({ row }) => row.root), ...[...inputRows.values()].map(({ root }) => root)])
  }

  function release(event?: Event): void {
    if (!held || (event instanceof PointerEvent && event.pointerId !== held.pointerId)) return
    held = undefined
    if (place.isActive() && !place.isDisposed()) render()
  }
  grid.addEventListener('pointerdown', ({ target, button, pointerId }) => {
    const isLevel = target instanceof HTMLInputElement && target.type === 'range'
    if (isLevel && button === 0) held = { slider: target, pointerId }
  })
  grid.addEventListener('lostpointercapture', release)
  for (const type of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(type, release, { signal })

  return { root: grid, render, release: () => release() }
}
