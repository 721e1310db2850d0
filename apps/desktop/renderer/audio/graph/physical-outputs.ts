import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import {
  isCustomAudioDestination,
  PHYSICAL_AUDIO_DESTINATIONS,
  type AudioDestinationId,
} from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { createDeviceOutput, type DeviceOutput } from './device-output.ts'
import { openCustomOutput, signatureOf, type CustomOutput, type OpenChannels } from './custom-output.ts'
import { canChooseGraphDevice, GRAPH_BROKEN, runOn } from './device-context.ts'
import { audioOutputs, mediaDevices } from './listed-outputs.ts'
import type { EarlyDevice, EarlyRoads, NameOutput } from './early-roads.ts'
import type { Mixes } from './mixes.ts'

export interface AudioOutputStatus {
  readonly status: 'ready' | 'fallback' | 'unavailable' | 'disabled' | 'error'
  readonly requestedDeviceId?: string
  readonly actualDeviceId?: string | null
  readonly message?: string
}

export interface PhysicalOutputsOptions {
  readonly window: Window & typeof globalThis
  readonly mixer: AudioContext
  readonly mixes: Mixes
  readonly roads: EarlyRoads
  readonly state: () => AudioGraphState | undefined
  /** Takes a state over and makes it heard. */
  readonly apply: (state: AudioGraphState, command?: AudioCommand) => void
  /** Nothing sounds any more. */
  readonly forget: () => void
  /** How the mixes stand has changed with the outputs. */
  readonly refresh: () => void
  /** Tells when the sound server goes and comes back. */
  readonly onSoundServer: (listener: (server: 'lost' | 'returned') => void) => () => void
  readonly openChannels: OpenChannels
  readonly nameOutput: NameOutput
  /** What is opened meanwhile stays on its device, whatever the system chooses. */
  readonly byName: <Opened>(open: () => Promise<Opened>) => Promise<Opened>
  /** The id of the device behind "default", where somebody can tell. */
  readonly findUsualDevice: () => Promise<string | undefined>
}

type PhysicalId = (typeof PHYSICAL_AUDIO_DESTINATIONS)[number]
type Override = { readonly requested: string; readonly actual: string | null }

export interface PhysicalBookkeeping {
  readonly signatures: ReadonlyMap<PhysicalId, string>
  readonly overrides: ReadonlyMap<PhysicalId, Override>
  readonly conferencePlays: boolean
}

const INVENTORY_MS = 4_000
const LOOK_AGAIN_MS = 1_000
const TOO_SLOW = 'AUDIO_OUTPUT_INVENTORY_TIMEOUT'
const OUTPUT_COMMANDS: readonly string[] = [TYPES.destinationEnabled, TYPES.destinationConfigure, TYPES.device]
const SERVER_LOST = 'Звуковой сервер не отвечает. Звук вернётся, как только он запустится.'
const CUSTOM_FAILED = 'Пользовательский аудиовыход недоступен. Остальные маршруты продолжают работать.'

const disposedError = () => new Error('AUDIO_OUTPUT_DISPOSED')
const deviceOf = ({ deviceId }: AudioDestination) => deviceId || 'default'

/** The destination whose device a command is about. */
function namedOutput(command: AudioCommand | undefined): AudioDestinationId | undefined {
  if (!command || !OUTPUT_COMMANDS.includes(command.type)) return undefined
  return 'destinationId' in command && command.destinationId ? command.destinationId : 'air'
}

/** Carries the mixes to the devices of this machine, and follows them when they come and go. */
export function createPhysicalOutputs(options: PhysicalOutputsOptions) {
  const {
    window,
    mixer,
    mixes,
    roads,
    state,
    apply,
    forget,
    refresh,
    onSoundServer,
    openChannels,
    nameOutput,
    byName,
    findUsualDevice,
  } = options
  const chain = createSerialQueue()
  const statuses = new Map<PhysicalId | 'inventory', AudioOutputStatus>()
  const customs = new Map<PhysicalId, CustomOutput>()
  let signatures = new Map<PhysicalId, string>()
  let overrides = new Map<PhysicalId, Override>()
  let conferencePlays = false
  let conferenceDevice = ''
  /** The system's choice, by its own id, once it is known. */
  let usualDevice: string | undefined
  let disposed = false
  let lastRecovery = 0
  let activation: Promise<void> | undefined
  let nextLook: ReturnType<typeof setTimeout> | undefined

  const onChain = <Result>(step: () => Promise<Result>): Promise<Result> =>
    chain.run(async () => {
      if (disposed) throw disposedError()
      return step()
    })

  function setEarly(id: PhysicalId, device: EarlyDevice | undefined): void {
    roads.set(id, device)
    refresh()
  }
  const [air, monitor, conference] = (['air', 'monitor', 'conference'] as const).map((id) =>
    createDeviceOutput({
      window,
      mix: mixes[id],
      inTurn: onChain,
      tellEarly: (device) => setEarly(id, device),
      byName,
      nameOutput,
    }),
  ) as [DeviceOutput, DeviceOutput, DeviceOutput]
  const main = { air, monitor }

  /** Where a route plays now: elsewhere than asked as long as its device is gone. */
  function presentDevice(id: PhysicalId, route: AudioDestination): string | null {
    const override = overrides.get(id)
    if (override?.requested === deviceOf(route)) return override.actual
    overrides.delete(id)
    return deviceOf(route)
  }

  const learnUsualDevice = async () => {
    usualDevice = await findUsualDevice().catch(() => undefined)
  }
  const realDevice = (deviceId: string | null) => (deviceId === 'default' ? (usualDevice ?? deviceId) : deviceId)

  /** Whoever monitors on the device of the hall would only make the hall louder. */
  function isHeard(id: 'air' | 'monitor', routes: AudioGraphState['routes']): boolean {
    if (id === 'air' || !routes.air.enabled) return routes[id].enabled
    const [hall, own] = [presentDevice('air', routes.air), presentDevice(id, routes[id])]
    return routes[id].enabled && realDevice(own) !== realDevice(hall)
  }

  /* ------------------------------------------------------------ carriers */

  async function configureConference({ enabled, deviceId }: AudioDestination): Promise<void> {
    if (!enabled) {
      // On the same device a silent mix goes on: whoever listens there keeps his line.
      if (conferencePlays && deviceId !== conferenceDevice) stopConference()
      return
    }
    await conference.configure(deviceId, true)
    conferenceDevice = deviceId
    conferencePlays = true
  }

  /** Nothing else must wait for a device that only a video call needs. */
  async function offerConference(route: AudioDestination, isRequired: boolean): Promise<void> {
    const requestedDeviceId = deviceOf(route)
    try {
      await configureConference(route)
      if (statuses.get('conference')?.status === 'unavailable')
        statuses.set('conference', { status: 'ready', requestedDeviceId, actualDeviceId: requestedDeviceId })
    } catch (error) {
      if (isRequired) throw error
      statuses.set('conference', { status: 'unavailable', requestedDeviceId, actualDeviceId: null })
    }
  }

  function stopConference(): void {
    conference.close()
    conferencePlays = false
  }

  function closeCustom(id: PhysicalId): void {
    if (customs.has(id)) setEarly(id, undefined)
    customs.get(id)?.close()
    customs.delete(id)
  }

  async function configureCustom(
    id: PhysicalId,
    route: AudioDestination,
    { required = false, again = false } = {},
  ): Promise<void> {
    const { deviceId } = route
    const signature = signatureOf(route)
    const known = customs.get(id)
    if (!route.enabled) {
      if (known && known.signature !== signature) closeCustom(id)
      statuses.set(id, { status: 'disabled', requestedDeviceId: deviceId, actualDeviceId: null })
      return
    }
    const last = statuses.get(id)
    if (!required && !again && last?.status === 'unavailable' && last.requestedDeviceId === deviceId) return
    try {
      if (known?.signature === signature) await runOn(known.player().context)
      else {
        // The system's choice may change, and is not to be held on the device of today.
        const openOn: typeof byName = (open) => (deviceId === 'default' ? open() : byName(open))
        const inTurn = (step: () => Promise<void>) => onChain(() => openOn(step))
        const opened = await openOn(() => openCustomOutput({ window, route, mix: mixes[id], inTurn, openChannels, nameOutput }))
        closeCustom(id)
        customs.set(id, opened)
        setEarly(id, opened.early)
      }
      statuses.set(id, { status: 'ready', requestedDeviceId: deviceId, actualDeviceId: deviceId })
    } catch (error) {
      if (required) throw error
      closeCustom(id)
      statuses.set(id, { status: 'unavailable', requestedDeviceId: deviceId, actualDeviceId: null, message: CUSTOM_FAILED })
    }
  }

  /* ------------------------------------------------------------ transactions */

  function touchesOutputs(candidate: AudioGraphState, command?: AudioCommand): boolean {
    const applied = state()
    if (!applied) return true
    const named = namedOutput(command)
    const look = ({ enabled, deviceId, channels }: AudioDestination) => JSON.stringify([enabled, deviceId, channels])
    return PHYSICAL_AUDIO_DESTINATIONS.some((id) => id === named || look(applied.routes[id]) !== look(candidate.routes[id]))
  }

  const bookkeeping = (): PhysicalBookkeeping => ({
    signatures: new Map(signatures),
    overrides: new Map(overrides),
    conferencePlays,
  })

  async function configure(candidate: AudioGraphState, command?: AudioCommand): Promise<void> {
    const { routes } = candidate
    if (routes.conference.enabled) {
      if (['', 'default', 'internal'].includes(routes.conference.deviceId))
        throw new Error('Выберите виртуальный аудиовыход для конференции.')
      if (!canChooseGraphDevice(window)) throw new Error('Выбор аудиовыхода для конференции недоступен.')
    }
    if (routes.monitor.enabled && usualDevice === undefined) await learnUsualDevice()
    const named = namedOutput(command)
    for (const id of PHYSICAL_AUDIO_DESTINATIONS) {
      const route = routes[id]
      if (isCustomAudioDestination(id)) await configureCustom(id, route, { required: named === id })
      else if (id === 'conference') await offerConference(route, named === id)
      else {
        const heard = isHeard(id, routes)
        const signature = `${deviceOf(route)}:${heard}`
        if (signature === signatures.get(id)) continue
        await main[id].configure(presentDevice(id, route), heard).catch((error: unknown) => {
          if (state() || named === id) throw error
          return standIn(id, route, heard)
        })
        signatures.set(id, signature)
      }
    }
  }

  /** At the start the system's choice stands in for a device that is missing. */
  async function standIn(id: 'air' | 'monitor', route: AudioDestination, heard: boolean): Promise<void> {
    const requested = deviceOf(route)
    overrides.set(id, { requested, actual: 'default' })
    await main[id].configure('default', heard)
    statuses.set(id, { status: 'fallback', requestedDeviceId: requested, actualDeviceId: 'default' })
    tell()
  }

  function silenceAll(): void {
    forget()
    signatures = new Map()
    conferencePlays = false
    for (const output of [air, monitor, conference]) output.close()
  }

  async function restore(previous: AudioGraphState, before: PhysicalBookkeeping): Promise<void> {
    overrides = new Map(before.overrides)
    apply(previous)
    const { routes } = previous
    for (const id of PHYSICAL_AUDIO_DESTINATIONS) {
      const route = routes[id]
      const saved = before.signatures.get(id)
      if (isCustomAudioDestination(id)) await configureCustom(id, route)
      else if (id === 'conference') {
        if (before.conferencePlays) await configureConference(route)
        else stopConference()
      } else if (id === 'air' || signatures.get(id) !== saved) {
        await main[id].configure(presentDevice(id, route), isHeard(id, routes))
        if (saved === undefined) signatures.delete(id)
        else signatures.set(id, saved)
      }
    }
    refresh()
  }

  /* ------------------------------------------------------------ devices that come and go */

  async function recoverConference(route: AudioDestination, isPresent: boolean): Promise<void> {
    if (!route.enabled) return
    const device = deviceOf(route)
    if (isPresent) await configureConference(route)
    else {
      if (conferencePlays) stopConference()
      conferenceDevice = ''
    }
    const actualDeviceId = isPresent ? device : null
    statuses.set('conference', { status: isPresent ? 'ready' : 'unavailable', requestedDeviceId: device, actualDeviceId })
  }

  async function recoverMain(id: 'air' | 'monitor', routes: AudioGraphState['routes'], isPresent: boolean): Promise<void> {
    const requested = deviceOf(routes[id])
    const known = overrides.get(id)
    // The hall never hears by itself what was meant for another device.
    const missing = known?.requested === requested ? known.actual : id === 'air' ? null : 'default'
    const actual = isPresent ? requested : missing
    if (actual === requested) overrides.delete(id)
    else overrides.set(id, { requested, actual })
    const heard = isHeard(id, routes)
    await main[id].configure(actual, heard)
    signatures.set(id, `${requested}:${heard}`)
    const status = actual === null ? 'unavailable' : actual === requested ? 'ready' : 'fallback'
    statuses.set(id, { status, requestedDeviceId: requested, actualDeviceId: actual })
  }

  async function recoverCustom(id: PhysicalId, route: AudioDestination, present: ReadonlySet<string>): Promise<void> {
    const known = customs.get(id)
    // What led to some channels of a device ended with it, and is not there again when the device is back.
    if (known && !present.has(known.deviceId)) closeCustom(id)
    if (route.enabled && !present.has(deviceOf(route)))
      statuses.set(id, { status: 'unavailable', requestedDeviceId: route.deviceId, actualDeviceId: null })
    else await configureCustom(id, route, { again: true })
  }

  async function recoverAll(present: ReadonlySet<string>, routes: AudioGraphState['routes']): Promise<void> {
    for (const id of PHYSICAL_AUDIO_DESTINATIONS) {
      const route = routes[id]
      const isPresent = present.has(deviceOf(route))
      try {
        if (isCustomAudioDestination(id)) await recoverCustom(id, route, present)
        else if (id === 'conference') await recoverConference(route, isPresent)
        else await recoverMain(id, routes, isPresent)
      } catch (error) {
        const requestedDeviceId = deviceOf(route)
        statuses.set(id, { status: 'error', requestedDeviceId, actualDeviceId: null, message: errorMessage(error) })
      }
    }
  }

  const outputState = () =>
    structuredClone(Object.fromEntries(statuses)) as Partial<Record<PhysicalId | 'inventory', AudioOutputStatus>>
  const tell = () => window.document.dispatchEvent(new CustomEvent('lyr-audio-output-state', { detail: outputState() }))

  async function listDevices(): Promise<readonly MediaDeviceInfo[]> {
    const boundary = createOperationBoundary({ timeoutMs: INVENTORY_MS })
    try {
      return await boundary.run(() => mediaDevices(window), { code: TOO_SLOW, message: TOO_SLOW })
    } finally {
      boundary.dispose()
    }
  }

  async function recoverOutputDevices() {
    const recovery = ++lastRecovery
    const isStale = () => disposed || recovery !== lastRecovery
    const outputs = audioOutputs(await listDevices())
    await learnUsualDevice()
    if (isStale() || outputs.length === 0) return undefined
    const present = new Set(['default', 'internal', ...outputs.map(({ deviceId }) => deviceId)])
    return onChain(async () => {
      const applied = state()
      if (isStale() || !applied) return undefined
      await recoverAll(present, applied.routes)
      statuses.delete('inventory')
      refresh()
      tell()
      return outputState()
    })
  }

  /** A sound server that was gone took everything with it that played there. */
  async function beginAnew(): Promise<void> {
    await onChain(async () => {
      for (const output of [air, monitor]) output.close()
      for (const id of [...customs.keys()]) closeCustom(id)
      stopConference()
    })
  }

  function followServer(server: 'lost' | 'returned'): void {
    if (server === 'returned') {
      beginAnew().then(followDevices, followDevices)
      return
    }
    statuses.set('inventory', { status: 'error', message: SERVER_LOST })
    tell()
  }

  /** What was closed for a new sound server must not stay silent because a busy machine took too long to list its devices. */
  function followDevices(): void {
    clearTimeout(nextLook)
    recoverOutputDevices().catch(() => {
      if (disposed) return
      statuses.set('inventory', { status: 'error', message: SERVER_LOST })
      tell()
      lookSoon()
    })
  }

  function lookSoon(): void {
    clearTimeout(nextLook)
    nextLook = setTimeout(followDevices, LOOK_AGAIN_MS)
  }
  // The browser's own process for sound may end, and nothing else tells of that.
  window.addEventListener(GRAPH_BROKEN, lookSoon)
  window.navigator.mediaDevices?.addEventListener('devicechange', followDevices)
  const endServer = onSoundServer(followServer)

  async function activate(): Promise<void> {
    await runOn(mixer)
    const applied = state()
    if (!applied) return
    const { routes } = applied
    await Promise.all(
      PHYSICAL_AUDIO_DESTINATIONS.map(async (id) => {
        const route = routes[id]
        if (isCustomAudioDestination(id)) await configureCustom(id, route)
        else if (id === 'conference') await configureConference(route)
        else await main[id].configure(presentDevice(id, route), isHeard(id, routes))
      }),
    )
  }

  return {
    onChain,
    touchesOutputs,
    bookkeeping,
    configure,
    async rollBack(previous: AudioGraphState | undefined, before: PhysicalBookkeeping): Promise<void> {
      if (previous) await restore(previous, before)
      else silenceAll()
    },
    outputState,
    recoverOutputDevices,
    isUnavailable: (id: AudioDestinationId): boolean =>
      isCustomAudioDestination(id) && statuses.get(id)?.status === 'unavailable',
    /** Where a mix can be measured on its way to its device. */
    carrier(id: AudioDestinationId): { readonly context: AudioContext; readonly nodes: readonly AudioNode[] } | undefined {
      if (id === 'air') return air.carrier()
      const custom = isCustomAudioDestination(id) ? customs.get(id) : undefined
      if (!custom) return undefined
      const { context, merger } = custom.player()
      return { context, nodes: [merger] }
    },
    /** When the hall hears the beginning of the mixer's time. */
    airHeardAt: air.heardAt,
    activatePhysicalOutputs(): Promise<void> {
      activation ??= onChain(activate).finally(() => (activation = undefined))
      return activation
    },
    async dispose(): Promise<void> {
      disposed = true
      clearTimeout(nextLook)
      window.navigator.mediaDevices?.removeEventListener('devicechange', followDevices)
      window.removeEventListener(GRAPH_BROKEN, lookSoon)
      endServer()
      await chain.whenIdle()
      for (const output of [air, monitor, conference]) output.close()
      for (const id of [...customs.keys()]) closeCustom(id)
    },
  }
}

export type PhysicalOutputs = ReturnType<typeof createPhysicalOutputs>
