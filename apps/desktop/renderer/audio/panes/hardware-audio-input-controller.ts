import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import type { HardwareAudioDevice } from '#contracts/audio/hardware-audio-protocol.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createBeat } from '#application/core/beat.ts'
import { createNextRun } from '#application/core/next-run.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import {
  hardwareInputRoutes,
  inputChannels,
  inputGainDb,
  restoreHardwareInputs,
  type HardwareAudioInput,
} from '#domain/audio/hardware-audio-inputs.ts'
import { CONFERENCE_DEVICE_UID } from '#domain/audio/output-devices.ts'
import { arrangeChildren, element } from '../../toolkit/element.ts'
import type { PreferenceClient } from '../../toolkit/preference-client.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import { settingNote, showTrouble } from '../../toolkit/setting-row.ts'
import { createTroubleNotice } from '../../toolkit/trouble-notice.ts'
import { userFacingError } from '../../toolkit/user-facing-error.ts'
import { watchSight } from '../../toolkit/watch-sight.ts'
import type { SoundReceivers } from '../sound-receivers.ts'
import { createAttachedInputs, type AttachedInputsOptions } from './attached-inputs.ts'
import { createDeviceStreams, type HardwareAudioBridge } from './device-streams.ts'
import { createHardwareInputCard, type HardwareInputCard, type InputWiring } from './hardware-input-card.ts'

export interface HardwareAudioInputOptions extends Omit<AttachedInputsOptions, 'streams'> {
  readonly document: Document
  readonly window: Window
  readonly bridge: HardwareAudioBridge
  readonly openDevice: SoundReceivers['openDevice']
  readonly preferences: Pick<PreferenceClient, 'get' | 'set'>
  /** Whether the one microphone without a sound desk is heard. */
  readonly isMicrophoneOn: () => boolean
  /** Into the language of the interface: the name of a new input is the operator's from the start. */
  readonly translate: (text: string) => string
}

const WATCH_MS = 2000
const METER_MS = 100
const LONGEST_NAME = 80

const NO_DEVICES = 'Аудиовходы не найдены. Подключите USB-пульт.'
const UNPLUGGED = 'Пульт отключён от USB. Подключите его снова — выбранные каналы сохранены.'
const TAKEN_TWICE = 'Микрофон уже включён в прежнем режиме ниже. Выключите его перед включением многоканальных входов.'

/** Channels of sound desks as sources of the studio: which ones, how loud, and where they are heard. */
export function createHardwareAudioInputController(options: HardwareAudioInputOptions) {
  const { document, window, bridge, graph, runtime, openDevice, preferences, isMicrophoneOn, translate } = options
  const ending = new AbortController()
  const { signal } = ending
  const streams = createDeviceStreams(bridge, openDevice, () => signal.aborted)
  const attached = createAttachedInputs({ graph, runtime, streams })
  let inputs = restoreHardwareInputs(preferences.get('audioInputs'))
  let devices: readonly HardwareAudioDevice[] = []
  let isChecking = false
  /** What is to be said of the devices, and why the last thing that was asked for failed. */
  let notice = ''
  let trouble = ''
  /** Nobody at the desk hears that the speaker is missing in the recording and on the stream. */
  const loss = createTroubleNotice({ document, title: 'Звук' })
  /** The inputs that it is about. */
  const lost = new Set<string>()

  /* ------------------------------------------------------------ the pane */

  const place = document.querySelector<HTMLElement>('[data-hardware-audio-settings]')
  const cards = new Map<string, HardwareInputCard>()
  const list = element(document, 'div', { class: 'input-cards' })
  const status = element(document, 'p', { class: 'field-note', role: 'status' })
  const button = (text: string, act: () => unknown) => {
    const created = element(document, 'button', { type: 'button' }, text)
    created.addEventListener('click', () => act())
    return created
  }
  const add = button('＋ Добавить вход', () => operate(addInput))
  place?.classList.add('settings-group')
  place?.replaceChildren(
    element(document, 'h3', {}, 'Аудиовходы пульта'),
    settingNote(
      document,
      'Выберите USB-пульт и добавьте нужные входы. Моно — один канал, стерео — два разных канала. Громкость здесь меняет только звук в Студии; усиление микрофона настраивается на пульте.',
    ),
    element(
      document,
      'div',
      { class: 'button-line' },
      button('Обновить устройства', () => operate(lookAgain)),
      add,
    ),
    status,
    list,
    settingNote(
      document,
      'Для вопросов из зала включите «В конференцию». Если пульт уже выводит микрофоны в колонки, оставьте «Эфир» и «Мониторинг» у этих входов выключенными.',
    ),
  )

  const find = (id: string) => inputs.find((input) => input.id === id)
  const levels = new Map<string, number>()

  function createCard(id: string): HardwareInputCard {
    /** There may be many cards: why it failed stands above them all. */
    const operateHere = (work: () => Promise<void>) =>
      void run(() => inTurn(id, work)).catch(() => status.scrollIntoView({ block: 'nearest' }))
    const card = createHardwareInputCard(document, {
      rename(typed) {
        const name = typed.slice(0, LONGEST_NAME)
        change(id, { name })
        operateHere(() => attached.rename(id, name))
      },
      rewire: (wiring) => operateHere(() => rewire(id, wiring)),
      setGain(gainDb) {
        change(id, { gainDb: inputGainDb(gainDb) })
        attached.setGain(id, gainDb)
        render()
      },
      setLevel: (level) => setLevel(id, level),
      toggleMuted: () => operateHere(() => mute(id, !find(id)?.muted)),
      toggleEnabled: () => operateHere(() => enable(id, !find(id)?.enabled)),
      remove: () => operateHere(() => remove(id)),
      setRoute: (route, on) => operateHere(() => setRoutes(id, { [route]: on })),
    })
    cards.set(id, card)
    return card
  }

  function render(): void {
    if (signal.aborted) return
    for (const id of lost) {
      const input = find(id)
      if (!input?.enabled || isThere(input)) lost.delete(id)
    }
    if (lost.size === 0) loss.hide()
    showTrouble(status, trouble)
    if (trouble === '') status.textContent = notice
    add.disabled = devices.length === 0
    for (const input of inputs) {
      const card = cards.get(input.id) ?? createCard(input.id)
      const level = levels.get(input.id) ?? input.level
      card.show({ input: { ...input, level }, devices, isAttached: attached.has(input.id) })
    }
    for (const id of cards.keys()) if (!find(id)) cards.delete(id)
    arrangeChildren(
      list,
      inputs.flatMap(({ id }) => cards.get(id)?.root ?? []),
    )
  }

  /* ------------------------------------------------------------ one thing after another */

  /** Each input has a line of its own: a desk that doesn't answer holds up no other. */
  function openLine(id: string) {
    const line = createSerialQueue()
    return { ...line, settle: createNextRun(line, () => settle(id)) }
  }
  const lines = new Map<string, ReturnType<typeof openLine>>()
  function lineOf(id: string) {
    const line = lines.get(id) ?? openLine(id)
    lines.set(id, line)
    return line
  }
  const inTurn = (id: string, work: () => Promise<void>) => lineOf(id).run(work)

  async function run(work: () => unknown): Promise<void> {
    if (signal.aborted) return
    trouble = ''
    try {
      await work()
    } catch (error) {
      trouble = userFacingError(error)
      throw error
    } finally {
      render()
    }
  }
  /** What the operator did here; he reads here why it failed. */
  const operate = (work: () => unknown) => void run(work).catch(() => undefined)

  function save(next: readonly HardwareAudioInput[]): void {
    inputs = [...next]
    void preferences.set('audioInputs', { version: 1, inputs: structuredClone(inputs) })
    window.dispatchEvent(new Event('lyr-audio-inputs-changed'))
  }

  const change = (id: string, fields: Partial<HardwareAudioInput>) =>
    save(inputs.map((input) => (input.id === id ? { ...input, ...fields } : input)))

  /* ------------------------------------------------------------ devices */

  const isThere = ({ deviceId }: HardwareAudioInput) => devices.some(({ id }) => id === deviceId)

  function tellLost(ids: readonly string[]): void {
    for (const id of ids) lost.add(id)
    if (ids.length > 0) loss.show(UNPLUGGED)
  }

  const readDevices = async () =>
    (await bridge.list<readonly HardwareAudioDevice[]>()).filter(({ id }) => id !== CONFERENCE_DEVICE_UID)

  function refuseSecondMicrophone(): void {
    if (isMicrophoneOn()) throw new Error(TAKEN_TWICE)
  }

  async function attach(input: HardwareAudioInput | undefined): Promise<void> {
    if (!input?.enabled || attached.has(input.id)) return
    refuseSecondMicrophone()
    const device = devices.find(({ id }) => id === input.deviceId)
    if (device) await attached.attach(input, device, () => find(input.id) ?? input)
  }

  /** An input is heard while it is on and its device is there. */
  async function settle(id: string): Promise<void> {
    const input = find(id)
    if (signal.aborted) return
    if (input?.enabled && isThere(input)) return attach(input)
    if (input?.enabled && attached.has(id)) tellLost([id])
    await attached.detach(id)
  }

  /** All are tried before the first failure is told. */
  async function lookAgain(): Promise<void> {
    devices = await readDevices()
    notice = devices.length > 0 ? '' : NO_DEVICES
    const tries = await Promise.allSettled(inputs.map(({ id }) => lineOf(id).settle()))
    window.dispatchEvent(new Event('lyr-audio-inputs-changed'))
    const failed = tries.find((one) => one.status === 'rejected')
    if (failed) throw failed.reason
  }

  async function loseDevice(uid: string, message: string): Promise<void> {
    const ids = attached.idsOn(uid)
    await Promise.all(ids.map((id) => inTurn(id, () => attached.detach(id))))
    devices = await readDevices()
    notice = devices.some(({ id }) => id === uid) ? message : UNPLUGGED
    if (notice === UNPLUGGED) tellLost(ids)
    reportRuntimeError(document, { source: 'audioGraph', message: notice })
    window.dispatchEvent(new Event('lyr-audio-inputs-changed'))
  }

  /** Browsers don't tell of every device that comes or goes, and one that is there may not have answered. */
  async function watch(): Promise<void> {
    if (isChecking || !inputs.some(({ enabled }) => enabled)) return
    isChecking = true
    try {
      const hasChanged = !deepEqual(await readDevices(), devices)
      const isSilent = (input: HardwareAudioInput) => input.enabled && !attached.has(input.id) && isThere(input)
      if (hasChanged || (!isMicrophoneOn() && inputs.some(isSilent))) operate(lookAgain)
    } catch {
      // The next look may find them again.
    }
    isChecking = false
  }

  /* ------------------------------------------------------------ inputs */

  function addInput(): void {
    const [device] = devices
    if (!device) return
    const fresh: HardwareAudioInput = {
      id: crypto.randomUUID(),
      name: translate(`Аудиовход ${inputs.length + 1}`),
      deviceId: device.id,
      channels: [1],
      enabled: false,
      gainDb: inputGainDb(undefined),
      level: 1,
      muted: false,
      routes: hardwareInputRoutes(),
    }
    save([...inputs, fresh])
  }

  async function remove(id: string): Promise<void> {
    await attached.detach(id)
    save(inputs.filter((input) => input.id !== id))
    lines.delete(id)
  }

  async function mute(id: string, muted: boolean): Promise<void> {
    if (!find(id)) return
    await attached.tell(id, TYPES.mute, { muted })
    change(id, { muted })
  }

  async function enable(id: string, enabled: boolean): Promise<void> {
    if (!find(id)) return
    // Stored as on it would keep the microphone out at the next start.
    if (enabled) refuseSecondMicrophone()
    change(id, { enabled })
    render()
    try {
      await (enabled ? attach(find(id)) : attached.detach(id))
    } finally {
      window.dispatchEvent(new Event('lyr-audio-inputs-changed'))
    }
  }

  async function setRoutes(id: string, routes: Partial<HardwareAudioInput['routes']>): Promise<void> {
    const next = hardwareInputRoutes({ ...find(id)?.routes, ...routes })
    await attached.tell(id, TYPES.sourceRoutes, { routes: next })
    change(id, { routes: next })
  }

  /** Other channels or another device. What can't be had leaves everything as it was. */
  async function rewire(id: string, wiring: InputWiring): Promise<void> {
    const before = find(id)
    if (!before) return
    const next = { ...before, ...wiring }
    inputChannels(next.channels, devices.find((device) => device.id === next.deviceId)?.channels ?? 0)
    try {
      await attached.detach(id)
      await attach(next)
      change(id, wiring)
    } catch (error) {
      await attach(before).catch(() => undefined)
      throw error
    }
  }

  /** A slider that is dragged tells the mixer once for each picture of the page. */
  function setLevel(id: string, level: number): void {
    const isScheduled = levels.size > 0
    levels.set(id, Math.min(1, Math.max(0, level)))
    render()
    if (!isScheduled) window.requestAnimationFrame(() => operate(flushLevels))
  }

  /** Goes on until none is left, whatever becomes of one of them: as long as some wait, no other flush begins. */
  async function flushLevels(): Promise<void> {
    const failures: unknown[] = []
    while (levels.size > 0) {
      const [[id, level] = ['', 0]] = levels
      try {
        await attached.tell(id, TYPES.level, { level })
        if (find(id)) change(id, { level })
      } catch (error) {
        failures.push(error)
      }
      // Otherwise it has been moved on meanwhile.
      if (levels.get(id) === level) levels.delete(id)
    }
    if (failures.length > 0) throw failures[0]
  }

  /** Other inputs in the place of these. When they can't be had, these come back. */
  async function replaceInputs(next: readonly HardwareAudioInput[]): Promise<void> {
    const before = inputs
    const put = async (wanted: readonly HardwareAudioInput[]) => {
      await Promise.all(attached.ids().map((id) => inTurn(id, () => attached.detach(id))))
      save(wanted)
      await lookAgain()
    }
    try {
      await put(next)
    } catch (error) {
      await put(before).catch(() => undefined)
      throw error
    }
  }

  /* ------------------------------------------------------------ what comes from outside */

  function receive({ source, data, ports }: MessageEvent<unknown>): void {
    if (source !== window) return
    const type = ownField(data, 'type')
    const uid = String(ownField(data, 'uid'))
    if (type === 'lyr2-hardware-audio-port' && ports[0]) streams.connect(uid, ports[0])
    if (type === 'lyr2-hardware-audio-error') operate(() => loseDevice(uid, String(ownField(data, 'message'))))
  }
  window.addEventListener('message', receive, { signal })
  window.navigator.mediaDevices?.addEventListener('devicechange', () => operate(lookAgain), { signal })
  const watching = setInterval(() => void watch(), WATCH_MS)
  const metering = createBeat(() => {
    for (const [id, card] of cards) card.showSignal(attached.readLevel(id))
  })
  const sight = watchSight(place, (isSeen) => metering.keep(isSeen ? METER_MS : 0))
  render()

  const refresh = () => run(lookAgain)
  const act = (id: string, work: () => Promise<void>) => run(() => inTurn(id, work))
  return Object.freeze({
    async start(): Promise<void> {
      await refresh()
      if (inputs.some((input) => input.enabled && !isThere(input))) throw new Error(UNPLUGGED)
    },
    refresh,
    listInputs: () => structuredClone(inputs).map((input) => ({ ...input, connected: attached.has(input.id) })),
    setLevel,
    setMuted: (id: string, muted: boolean) => act(id, () => mute(id, muted)),
    setEnabled: (id: string, enabled: boolean) => act(id, () => enable(id, enabled)),
    restoreProfile: (profile: unknown) => run(() => replaceInputs(restoreHardwareInputs(profile))),
    async dispose(): Promise<void> {
      if (signal.aborted) return
      ending.abort()
      clearInterval(watching)
      metering.keep(0)
      sight.dispose()
      loss.dispose()
      await Promise.all([...lines.values()].map((line) => line.whenIdle()))
      for (const id of attached.ids()) await attached.detach(id).catch(() => undefined)
      await streams.dispose()
    },
  })
}

export type HardwareAudioInputController = ReturnType<typeof createHardwareAudioInputController>
