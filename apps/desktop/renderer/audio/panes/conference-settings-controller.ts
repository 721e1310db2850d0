import { AUDIO_COMMAND_TYPES } from '#contracts/audio/audio-command.ts'
import type { SourceAudioBus } from '#contracts/audio/audio-destination.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import { element, setControlActive } from '../../toolkit/element.ts'
import { offerChoices, settingNote, settingRow, showTrouble } from '../../toolkit/setting-row.ts'
import { userFacingError } from '../../toolkit/user-facing-error.ts'
import { watchSight } from '../../toolkit/watch-sight.ts'
import type { AudioGraphController } from '../audio-graph-controller.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { conferenceView, setConferenceSending } from './conference-sending.ts'
import { createConferenceMeter } from './conference-meter.ts'

export interface ConferenceInstallation {
  readonly opened?: boolean
  /** Absent where the device is there at once. */
  readonly restartRequired?: boolean
}

export interface ConferenceSettingsOptions {
  readonly document: Document
  readonly window: Window
  readonly graph: Pick<
    AudioGraphController,
    | 'snapshot'
    | 'subscribe'
    | 'listOutputDevices'
    | 'selectOutputDevice'
    | 'setDestinationEnabled'
    | 'setDestinationBus'
    | 'getDestinationStream'
  >
  readonly runtime: Pick<AudioGraphRuntime, 'getProcessingContext' | 'outputState'>
  /** Installs the virtual device. */
  readonly setup: (() => Promise<ConferenceInstallation>) | undefined
}

const BUSES: readonly (readonly [SourceAudioBus, string])[] = [
  ['microphone', 'Микрофоны'],
  ['player', 'Плеер'],
  ['sampler', 'Сэмплер'],
  ['material', 'Материалы основного экрана'],
]

const INSTALLER_OPENED = 'Установщик открыт. Завершите установку, при необходимости перезапустите компьютер и нажмите «Обновить».'

/** What a video call hears of the studio. */
export function createConferenceSettingsController({ document, window, graph, runtime, setup }: ConferenceSettingsOptions) {
  const place = document.querySelector<HTMLElement>('[data-conference-settings]')
  if (!place) return Object.freeze({ refresh: async () => {}, dispose: async () => {} })

  const ending = new AbortController()
  const { signal } = ending
  const work = createSerialQueue()
  let devices: readonly AudioOutputDevice[] = []
  let isBusy = false
  let refreshes = 0
  let refreshing: Promise<void> | undefined

  /* ------------------------------------------------------------ the pane */

  const button = (text: string, act: () => unknown) => {
    const created = element(document, 'button', { type: 'button' }, text)
    created.addEventListener('click', () => run(act))
    return created
  }
  const status = element(document, 'span', { class: 'field-note' })
  const select = element(document, 'select', { 'data-conference-device': true })
  select.addEventListener('change', () => {
    const { value } = select
    run(() => choose(value))
  })
  const install = button('Установить вход «ЛИР Darave»…', installDevice)
  const refreshButton = button('Обновить', refresh)
  const toggle = button('Включить отправку', switchSending)
  const buses = BUSES.map(([bus, label]) => {
    const box = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-conference-bus': bus })
    box.addEventListener('change', () => {
      const { checked } = box
      run(() => graph.setDestinationBus('conference', bus, checked))
    })
    return { bus, box, row: element(document, 'label', { class: 'switch-line' }, box, label) }
  })
  const message = element(document, 'p', { class: 'field-note', role: 'status' })
  const sight = watchSight(place, () => meter.follow())
  const meter = createConferenceMeter({
    document,
    context: runtime.getProcessingContext,
    stream: () => graph.getDestinationStream('conference'),
    isSending: () => graph.snapshot().routes.conference.enabled,
    isVisible: sight.isSeen,
  })
  const text = (words: string) => settingNote(document, words)
  const microphone = element(document, 'strong', { translate: 'no' }, '«ЛИР Darave»')

  place.classList.add('settings-group')
  place.replaceChildren(
    element(document, 'h3', { class: 'titled-status' }, 'Виртуальный вход / выход', status),
    text('Отправляйте выбранные звуки Студии в Zoom или другую программу конференции.'),
    settingRow(document, 'Виртуальный вход', select),
    element(document, 'div', { class: 'button-line' }, install, refreshButton, toggle),
    message,
    element(document, 'p', { class: 'field-label' }, 'Что отправлять'),
    element(document, 'div', { class: 'switch-lines' }, ...buses.map(({ row }) => row)),
    meter.root,
    text('Микрофоны зала отправляются в конференцию. Звук захвата Zoom направляется в колонки отдельным маршрутом.'),
    element(
      document,
      'ol',
      { class: 'field-note numbered' },
      element(document, 'li', {}, 'В программе конференции выберите микрофон ', microphone, '.'),
      element(
        document,
        'li',
        {},
        'В Студии добавьте захват окна Zoom и направьте его звук в колонки. Проверьте отправку встроенной проверкой микрофона программы конференции.',
      ),
    ),
    text(
      'Микрофоны идут с пульта в колонки зала и по USB в выбранные входы Студии. Отправка в конференцию включается здесь отдельно; она не меняет громкость микрофонов на пульте.',
    ),
  )

  function render(): void {
    if (!place || signal.aborted) return
    const { routes } = graph.snapshot()
    const { deviceId } = routes.conference
    const view = conferenceView({ routes }, devices, runtime.outputState().conference)
    const { available, selected, enabled, canEnable, active } = view
    place.dataset['state'] = active ? 'sending' : available.length > 0 ? 'ready' : 'missing'
    status.textContent = view.status
    status.classList.toggle('is-live', active)
    const choices = available.map(({ id, label = id }) => ({ value: id, text: label, isOwnName: true }))
    if (available.length === 0) offerChoices(select, [{ value: '', text: 'Вход не обнаружен' }], '')
    else if (selected || available.length === 1) offerChoices(select, choices, selected ? deviceId : (available[0]?.id ?? ''))
    else offerChoices(select, [{ value: '', text: 'Выберите вход' }, ...choices], '')
    select.disabled = isBusy || available.length === 0
    install.hidden = available.length > 0
    install.disabled = isBusy || !setup
    refreshButton.disabled = isBusy
    toggle.textContent = enabled ? 'Выключить отправку' : 'Включить отправку'
    setControlActive(toggle, enabled)
    toggle.disabled = isBusy || (!enabled && !canEnable)
    for (const { bus, box } of buses) {
      box.checked = routes.conference.buses[bus]
      box.disabled = isBusy
    }
  }

  /* ------------------------------------------------------------ what the operator does */

  /** One thing after another. Who pressed a button with the keyboard finds himself on it again. */
  function run(act: () => unknown): void {
    void work.run(async () => {
      if (signal.aborted) return
      const focused = document.activeElement
      isBusy = true
      showTrouble(message, '')
      render()
      try {
        await act()
      } catch (error) {
        if (!signal.aborted) showTrouble(message, userFacingError(error))
      }
      isBusy = false
      render()
      if (focused instanceof HTMLElement && place?.contains(focused) && document.activeElement === document.body) focused.focus()
    })
  }

  async function readDevices(): Promise<void> {
    const own = (refreshes += 1)
    try {
      const found = await graph.listOutputDevices()
      if (own === refreshes) devices = found
    } catch (error) {
      if (own === refreshes) showTrouble(message, `Не удалось проверить устройства: ${errorMessage(error)}`)
    }
    render()
  }

  function refresh(): Promise<void> {
    if (signal.aborted) return Promise.resolve()
    refreshing ??= readDevices().finally(() => (refreshing = undefined))
    return refreshing
  }

  async function installDevice(): Promise<void> {
    const { opened, restartRequired } = (await setup?.()) ?? {}
    await refresh()
    message.textContent = !opened
      ? 'Установщик не был открыт.'
      : restartRequired
        ? INSTALLER_OPENED
        : 'Вход установлен. Его можно выбрать микрофоном в программе конференции.'
  }

  async function switchSending(): Promise<void> {
    const on = !graph.snapshot().routes.conference.enabled
    if (on) await refresh()
    await setConferenceSending(graph, on, devices)
  }

  async function choose(deviceId: string): Promise<void> {
    const { available } = conferenceView(graph.snapshot(), devices)
    if (!available.some(({ id }) => id === deviceId)) throw new Error('Вход недоступен. Обновите список.')
    await graph.selectOutputDevice(deviceId, 'conference')
  }

  /* ------------------------------------------------------------ what changes elsewhere */

  const unsubscribe = graph.subscribe((event) => {
    if (!('commandType' in event) || event.commandType !== AUDIO_COMMAND_TYPES.level) render()
  })
  document.addEventListener('lyr-audio-output-state', render, { signal })
  window.navigator.mediaDevices?.addEventListener('devicechange', () => void refresh(), { signal })
  render()
  void refresh()

  return Object.freeze({
    refresh,
    async dispose(): Promise<void> {
      if (signal.aborted) return
      ending.abort()
      refreshes += 1
      unsubscribe()
      meter.dispose()
      sight.dispose()
      await work.whenIdle()
      place.replaceChildren()
    },
  })
}

export type ConferenceSettingsController = ReturnType<typeof createConferenceSettingsController>
