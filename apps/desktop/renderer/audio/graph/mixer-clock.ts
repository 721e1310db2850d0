import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { canChooseGraphDevice, SAMPLE_RATE } from './device-context.ts'
import { audioOutputs, mediaDevices } from './listed-outputs.ts'

export interface MixerClockOptions {
  readonly window: Window & typeof globalThis
  /** The page's id of the studio's own conference device. */
  readonly resolveDeviceId: () => Promise<string | null | undefined>
  readonly onModeChange: (mode: MixerClockMode) => void
  readonly timeoutMs?: number
}

/** Whether the mixer runs by the studio's conference device or by the machine's own clock. */
export type MixerClockMode = 'virtual-hal' | 'silent-fallback'

const NO_DEVICE = { type: 'none' } as const
const LATENCY = 0.032
const isDeviceId = (id: unknown): id is string => typeof id === 'string' && /^[0-9a-f]{64}$/.test(id)

/** The graph of the mixer, running by the clock of the device that conferences listen to whenever that device is there. */
export async function prepareMacMixerClock({ window, resolveDeviceId, onModeChange, timeoutMs = 1000 }: MixerClockOptions) {
  if (!canChooseGraphDevice(window)) return undefined
  const context = new window.AudioContext({ sampleRate: SAMPLE_RATE, latencyHint: LATENCY, sinkId: NO_DEVICE })
  // A graph with nothing to do would stand still.
  const silence = new ConstantSourceNode(context, { offset: 0 })
  silence.connect(context.destination)
  silence.start()

  const ending = new AbortController()
  const { signal } = ending
  let accepted: string | undefined
  let reported: MixerClockMode | undefined
  let refreshing: Promise<void> | undefined
  let again = false

  const mode = (): MixerClockMode => (accepted !== undefined && context.sinkId === accepted ? 'virtual-hal' : 'silent-fallback')

  function report(): void {
    const now = mode()
    if (now === reported || signal.aborted) return
    reported = now
    onModeChange(now)
  }

  async function select(): Promise<void> {
    const boundary = createOperationBoundary({ timeoutMs })
    let found: readonly [readonly MediaDeviceInfo[], string | null | undefined]
    try {
      found = await boundary.run(() => Promise.all([mediaDevices(window), resolveDeviceId()]))
    } catch {
      return
    } finally {
      boundary.dispose()
    }
    const [devices, id] = found
    accepted = isDeviceId(id) && audioOutputs(devices).some(({ deviceId }) => deviceId === id) ? id : undefined
    if (accepted !== undefined && context.sinkId !== accepted) await context.setSinkId(accepted).catch(() => undefined)
    if (mode() === 'silent-fallback' && typeof context.sinkId === 'string')
      await context.setSinkId(NO_DEVICE).catch(() => undefined)
  }

  async function run(): Promise<void> {
    do {
      again = false
      await select()
      report()
    } while (again && !signal.aborted)
  }

  function refresh(): Promise<void> {
    again = true
    refreshing ??= run().finally(() => (refreshing = undefined))
    return refreshing
  }

  window.navigator.mediaDevices?.addEventListener('devicechange', () => void refresh(), { signal })
  context.addEventListener(
    'sinkchange',
    () => {
      report()
      if (mode() === 'silent-fallback' && (accepted !== undefined || typeof context.sinkId === 'string')) void refresh()
    },
    { signal },
  )
  await Promise.race([refresh(), new Promise((resolve) => setTimeout(resolve, timeoutMs))])
  report()

  return {
    context,
    mode,
    stop(): void {
      if (signal.aborted) return
      ending.abort()
      silence.stop()
    },
  }
}

export type MixerClock = NonNullable<Awaited<ReturnType<typeof prepareMacMixerClock>>>
