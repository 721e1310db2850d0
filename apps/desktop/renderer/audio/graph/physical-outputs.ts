import type { AudioCommand } from '#contracts/audio/audio-command.ts'
import {
  isCustomAudioDestination,
  PHYSICAL_AUDIO_DESTINATIONS,
  type AudioDestinationId,
} from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { isPhysicalOutput, namedOutput, type PhysicalOutputId } from '#domain/audio/named-output.ts'
import { createDeviceOpenings } from '#platform/sound/device-openings.ts'
import { canChooseGraphDevice, GRAPH_BROKEN } from './device-context.ts'
import { createDeviceOutput } from './device-output.ts'
import type { EarlyRoads } from './early-roads.ts'
import { createKeptOutput, deviceOf, type AudioOutputStatus, type KeptOutput, type KeptOutputOptions } from './kept-output.ts'
import { audioOutputs, mediaDevices } from './listed-outputs.ts'
import type { Mixes } from './mixes.ts'
import type { OutputServer } from './output-server.ts'

export interface PhysicalOutputsOptions {
  readonly window: Window & typeof globalThis
  readonly mixes: Mixes
  readonly roads: EarlyRoads
  readonly state: () => AudioGraphState | undefined
  /** How the mixes stand has changed with the outputs. */
  readonly refresh: () => void
  readonly server: OutputServer
}

const INVENTORY_MS = 4_000
const LOOK_AGAIN_MS = 1_000
const TOO_SLOW = 'AUDIO_OUTPUT_INVENTORY_TIMEOUT'
const SERVER_LOST = 'Звуковой сервер не отвечает. Звук вернётся, как только он запустится.'
const CUSTOM_FAILED = 'Пользовательский аудиовыход недоступен. Остальные маршруты продолжают работать.'

/** Carries the mixes to the devices of this machine, and follows them when they come and go. */
export function createPhysicalOutputs({ window, mixes, roads, state, refresh, server }: PhysicalOutputsOptions) {
  const openOn = createDeviceOpenings<string>(server)
  const statuses = new Map<PhysicalOutputId | 'inventory', AudioOutputStatus>()
  /** The system's choice, by its own id, once it is known. */
  let usualDevice: string | undefined
  /**
   * Devices of many channels on some of which an output of the operator's own plays. Sound servers spread two channels over all that a
   * device has: whatever else is heard there keeps to the first two.
   */
  const shared = new Set<string>()
  let isServerLost = false
  let isDisposed = false
  let lastLook = 0
  let nextLook: ReturnType<typeof setTimeout> | undefined

  /* ------------------------------------------------------------ the kinds of outputs */

  type Kind = Pick<KeptOutputOptions, 'play' | 'hasStandIn'>

  const hall: Kind = {
    play: (output, route) => (route.enabled ? output.play(route) : output.close()),
    // It never hears by itself what was meant for another device, unless that has been missing from the beginning.
    hasStandIn: (wasHeard) => !wasHeard,
  }

  async function learnUsualDevice(): Promise<void> {
    const before = usualDevice
    usualDevice = await server.usualDevice().catch(() => undefined)
    if (usualDevice !== before) for (const id of ['air', 'monitor'] as const) void outputs[id].tryAgain()
  }

  const real = (deviceId: string) => (deviceId === 'default' ? (usualDevice ?? deviceId) : deviceId)

  /** Whoever monitors on the device of the hall would only make the hall louder. */
  async function isInHall(route: AudioDestination): Promise<boolean> {
    if (usualDevice === undefined) await learnUsualDevice()
    const air = state()?.routes.air
    const place = statuses.get('air')?.actualDeviceId ?? (!statuses.has('air') && air?.enabled ? deviceOf(air) : undefined)
    return place !== undefined && real(place) === real(deviceOf(route))
  }

  const monitoring: Kind = {
    play: async (output, route) => (route.enabled && !(await isInHall(route)) ? output.play(route) : output.close()),
    hasStandIn: () => true,
  }

  function share(deviceId: string): void {
    if (shared.has(deviceId)) return
    shared.add(deviceId)
    for (const output of all) void output.tryAgain()
  }

  const custom: Kind = {
    async play(output, route) {
      if (route.enabled) {
        if (!route.deviceId) throw new Error('Сначала выберите устройство пользовательского аудиовыхода.')
        await output.play(route)
        // Some channels of a device are a device of their own.
        if (output.deviceId() !== route.deviceId) share(real(route.deviceId))
      }
      // On the same device a silent mix goes on: whoever listens there keeps his line.
      else if (!output.isFor(route)) output.close()
    },
    hasStandIn: () => false,
  }

  const conference: Kind = {
    ...custom,
    async play(output, route) {
      if (route.enabled) {
        if (['', 'default', 'internal'].includes(route.deviceId))
          throw new Error('Выберите виртуальный аудиовыход для конференции.')
        if (!canChooseGraphDevice(window)) throw new Error('Выбор аудиовыхода для конференции недоступен.')
      }
      await custom.play(output, route)
    },
  }

  const kindOf = (id: PhysicalOutputId): Kind => {
    if (isCustomAudioDestination(id)) return custom
    return { air: hall, monitor: monitoring, conference }[id]
  }

  /* ------------------------------------------------------------ how they stand */

  const outputState = () =>
    structuredClone(Object.fromEntries(statuses)) as Partial<Record<PhysicalOutputId | 'inventory', AudioOutputStatus>>

  const tell = () => window.document.dispatchEvent(new CustomEvent('lyr-audio-output-state', { detail: outputState() }))

  function setStatus(id: PhysicalOutputId | 'inventory', status: AudioOutputStatus): void {
    const before = statuses.get(id)
    if (deepEqual(before, status)) return
    statuses.set(id, status)
    refresh()
    tell()
    if (id === 'air' && before?.actualDeviceId !== status.actualDeviceId) void outputs.monitor.tryAgain()
  }

  function hear(id: PhysicalOutputId, status: AudioOutputStatus): void {
    const isBroken = status.status === 'error' && isCustomAudioDestination(id)
    setStatus(id, isBroken ? { ...status, status: 'unavailable', message: CUSTOM_FAILED } : status)
    if (!['ready', 'disabled'].includes(status.status)) lookSoon()
  }

  const outputs = Object.fromEntries(
    PHYSICAL_AUDIO_DESTINATIONS.map((id) => [
      id,
      createKeptOutput({
        ...kindOf(id),
        open: (inTurn) =>
          createDeviceOutput({
            window,
            mix: mixes[id],
            channelsOf: (route) =>
              isCustomAudioDestination(id) || shared.has(real(deviceOf(route))) ? (route.channels ?? [1, 2]) : undefined,
            server,
            openOn,
            inTurn,
            tellEarly(device) {
              roads.set(id, device)
              refresh()
            },
          }),
        tell: (status) => hear(id, status),
      }),
    ]),
  ) as Readonly<Record<PhysicalOutputId, KeptOutput>>
  const all = Object.values(outputs)

  /* ------------------------------------------------------------ devices that come and go */

  async function listDevices(): Promise<readonly MediaDeviceInfo[]> {
    const boundary = createOperationBoundary({ timeoutMs: INVENTORY_MS })
    try {
      return await boundary.run(() => mediaDevices(window), { code: TOO_SLOW, message: TOO_SLOW })
    } finally {
      boundary.dispose()
    }
  }

  async function look(): Promise<void> {
    const own = ++lastLook
    const looks = all.map((output) => output.look())
    void learnUsualDevice()
    const listed = audioOutputs(await listDevices())
    if (isDisposed || own !== lastLook) return
    if (listed.length === 0) {
      lookSoon()
      return
    }
    if (statuses.delete('inventory')) tell()
    const present = new Set(['default', 'internal', ...listed.map(({ deviceId }) => deviceId)])
    for (const hearList of looks) hearList(present)
    for (const { output } of all) output.nameAgain()
  }

  /** As long as something is missing, also without news of devices: browsers don't tell of every one. */
  function lookSoon(): void {
    if (!isDisposed) nextLook ??= setTimeout(followDevices, LOOK_AGAIN_MS)
  }

  function followDevices(): void {
    clearTimeout(nextLook)
    nextLook = undefined
    // Whatever is asked of a server that is gone never answers.
    if (isServerLost) return
    look().catch(() => {
      setStatus('inventory', { status: 'error', message: SERVER_LOST })
      lookSoon()
    })
  }

  function followServer(news: 'lost' | 'returned'): void {
    isServerLost = news === 'lost'
    if (isServerLost) setStatus('inventory', { status: 'error', message: SERVER_LOST })
    // It took everything with it that played there.
    else for (const { output } of all) output.close()
    followDevices()
  }
  // The browser's own process for sound may end, and nothing else tells of that.
  window.addEventListener(GRAPH_BROKEN, lookSoon)
  window.navigator.mediaDevices?.addEventListener('devicechange', followDevices)
  const endServer = server.onServer(followServer)

  return {
    /** Opens the device that a command is about. When it can't be heard there this fails, and nothing has changed. */
    async choose({ routes }: Pick<AudioGraphState, 'routes'>, command: AudioCommand): Promise<void> {
      const id = namedOutput(command)
      if (id) await outputs[id].choose(routes[id])
    },
    /** From now on the mixes are heard where the routes say, whenever that can be. */
    follow({ routes }: Pick<AudioGraphState, 'routes'>): void {
      if (isDisposed) return
      for (const id of PHYSICAL_AUDIO_DESTINATIONS) outputs[id].follow(routes[id])
    },
    /** Brings back at once what stands still. Nobody has to wait for it. */
    activate(): void {
      if (!isServerLost) for (const output of all) void output.tryAgain()
    },
    outputState,
    isUnavailable: (id: AudioDestinationId): boolean =>
      isCustomAudioDestination(id) && statuses.get(id)?.status === 'unavailable',
    /** Where a mix can be measured on its way to its device. */
    carrier: (id: AudioDestinationId) => (isPhysicalOutput(id) ? outputs[id].output.carrier() : undefined),
    /** When the hall hears the beginning of the mixer's time. */
    airHeardAt: outputs.air.output.heardAt,
    dispose(): void {
      isDisposed = true
      clearTimeout(nextLook)
      window.navigator.mediaDevices?.removeEventListener('devicechange', followDevices)
      window.removeEventListener(GRAPH_BROKEN, lookSoon)
      endServer()
      for (const output of all) output.dispose()
    },
  }
}

export type PhysicalOutputs = ReturnType<typeof createPhysicalOutputs>
