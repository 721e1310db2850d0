import type { HardwareAudioDevice } from '#contracts/audio/hardware-audio-protocol.ts'
import type { HardwareAudioInput } from '#domain/audio/hardware-audio-inputs.ts'
import { element, setControlActive } from '../../toolkit/element.ts'
import { offerChoices, settingRow, type Choice } from '../../toolkit/setting-row.ts'
import { createSignalLine } from './signal-line.ts'

export type InputRoute = keyof HardwareAudioInput['routes']
/** What of the input the operator wants to be another. */
export type InputWiring = Partial<Pick<HardwareAudioInput, 'deviceId' | 'channels'>>

export interface InputCardActions {
  readonly rename: (name: string) => void
  readonly rewire: (wiring: InputWiring) => void
  readonly setGain: (gainDb: number) => void
  readonly setLevel: (level: number) => void
  readonly toggleMuted: () => void
  readonly toggleEnabled: () => void
  readonly remove: () => void
  readonly setRoute: (route: InputRoute, on: boolean) => void
}

export interface ShownInput {
  readonly input: HardwareAudioInput
  readonly devices: readonly HardwareAudioDevice[]
  readonly isAttached: boolean
}

const LONGEST_NAME = 80
const ROUTES: readonly (readonly [InputRoute, string])[] = [
  ['air', 'Эфир'],
  ['record', 'Запись'],
  ['stream', 'Трансляция'],
  ['monitor', 'Мониторинг'],
  ['conference', 'В конференцию'],
]

export const gainText = (gainDb: number): string => `${gainDb > 0 ? '+' : ''}${gainDb} дБ`

/** A stereo input starts with the channel it had and another one beside it. */
const stereoOf = ([first = 1]: readonly number[]): number[] => [first, first === 1 ? 2 : 1]

function stateText({ input, devices, isAttached }: ShownInput): string {
  if (isAttached) return 'Принимается звук'
  if (!input.enabled) return 'Выключен'
  return devices.some(({ id }) => id === input.deviceId) ? 'Ожидание сигнала' : 'Устройство не подключено'
}

/** One input of a sound device: which channels it takes, how loud, and where it is heard. */
export function createHardwareInputCard(document: Document, actions: InputCardActions) {
  let channels: readonly number[] = [1]

  const name = element(document, 'input', { type: 'text', maxlength: LONGEST_NAME })
  name.addEventListener('change', () => actions.rename(name.value))
  const select = (change: (value: string) => InputWiring) => {
    const created = element(document, 'select')
    created.addEventListener('change', () => actions.rewire(change(created.value)))
    return created
  }
  const device = select((deviceId) => ({ deviceId, channels: [1] }))
  const mode = select((value) => ({ channels: value === 'stereo' ? stereoOf(channels) : channels.slice(0, 1) }))
  const first = select((value) => ({ channels: [Number(value), ...channels.slice(1)] }))
  const second = select((value) => ({ channels: [channels[0] ?? 1, Number(value)] }))
  const secondRow = settingRow(document, 'Второй канал', second)

  const slider = (range: object, change: (value: number) => void) => {
    const created = element(document, 'input', { type: 'range', step: 1, ...range })
    created.addEventListener('input', () => change(Number(created.value)))
    return created
  }
  const gain = slider({ min: -12, max: 12 }, actions.setGain)
  const gainValue = element(document, 'output')
  const level = slider({ min: 0, max: 100 }, (value) => actions.setLevel(value / 100))
  const levelValue = element(document, 'output')

  const button = (act: () => void, text = '') => {
    const created = element(document, 'button', { type: 'button' }, text)
    created.addEventListener('click', act)
    return created
  }
  const mute = button(actions.toggleMuted)
  const enable = button(actions.toggleEnabled)
  const routes = ROUTES.map(([route, label]) => {
    const box = element(document, 'input', { type: 'checkbox', role: 'switch' })
    box.addEventListener('change', () => actions.setRoute(route, box.checked))
    return { route, box, row: element(document, 'label', { class: 'switch-line' }, box, label) }
  })
  const signal = createSignalLine(document, 'Входной сигнал')

  const ranged = (label: string, control: HTMLInputElement, value: HTMLOutputElement) => {
    control.setAttribute('aria-label', label)
    return element(document, 'div', { class: 'setting with-value' }, element(document, 'span', {}, label), control, value)
  }
  const firstRow = settingRow(document, 'Канал', first)
  const root = element(
    document,
    'div',
    { class: 'input-card', role: 'group' },
    settingRow(document, 'Название', name),
    settingRow(document, 'Устройство', device),
    settingRow(document, 'Режим', mode),
    firstRow,
    secondRow,
    ranged('Усиление входа', gain, gainValue),
    ranged('Громкость', level, levelValue),
    element(document, 'div', { class: 'button-line' }, mute, enable, button(actions.remove, 'Удалить')),
    element(document, 'div', { class: 'switch-lines' }, ...routes.map(({ row }) => row)),
    signal.root,
  )

  function showChannels(shown: ShownInput): void {
    const { input, devices } = shown
    const listed = devices.find(({ id }) => id === input.deviceId)
    const count = listed?.channels ?? Math.max(2, ...input.channels)
    const isStereo = input.channels.length > 1
    const numbers: readonly Choice[] = Array.from({ length: count }, (_, index) => {
      const value = String(index + 1)
      return { value, text: value }
    })
    offerChoices(
      mode,
      [
        { value: 'mono', text: 'Моно' },
        { value: 'stereo', text: 'Стерео', disabled: count < 2 },
      ],
      isStereo ? 'stereo' : 'mono',
    )
    offerChoices(first, numbers, String(input.channels[0]))
    offerChoices(second, numbers, String(input.channels[1] ?? 2))
    secondRow.hidden = !isStereo
    const label = isStereo ? 'Первый канал' : 'Канал'
    if (firstRow.firstChild) firstRow.firstChild.textContent = label
    first.setAttribute('aria-label', label)
  }

  return {
    root,
    show(shown: ShownInput): void {
      const { input, devices } = shown
      const { deviceId, gainDb, muted, enabled } = input
      channels = input.channels
      if (document.activeElement !== name) name.value = input.name
      root.setAttribute('aria-label', input.name)
      const known = devices.map((one) => ({ value: one.id, text: `${one.name} — ${one.channels} каналов` }))
      const isListed = known.some(({ value }) => value === deviceId)
      offerChoices(device, isListed ? known : [{ value: deviceId, text: 'Устройство не подключено' }, ...known], deviceId)
      showChannels(shown)
      gain.value = String(gainDb)
      gainValue.textContent = gainText(gainDb)
      level.value = String(Math.round(input.level * 100))
      levelValue.textContent = `${level.value}%`
      mute.textContent = muted ? 'Снять заглушение' : 'Заглушить'
      setControlActive(mute, muted)
      enable.textContent = enabled ? 'Выключить' : 'Включить'
      setControlActive(enable, enabled)
      for (const { route, box } of routes) box.checked = input.routes[route]
      signal.tell(stateText(shown))
    },
    showSignal: signal.show,
  }
}

export type HardwareInputCard = ReturnType<typeof createHardwareInputCard>
