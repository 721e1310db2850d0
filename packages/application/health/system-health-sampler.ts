import { codedError } from '#contracts/core/coded-error.ts'
import type { NetworkHealth, SystemHealthSample } from '#contracts/health/system-health-sample.ts'

/** What one core did since the machine started, in any unit. */
export interface CoreTimes {
  readonly times: Readonly<Record<string, number>> & { readonly idle: number }
}

export interface SystemHealthSamplerOptions {
  readonly system: {
    cpus(): readonly CoreTimes[]
    totalmem(): number
    /** What programs can still have, the file cache included. */
    freemem(): number
    networkInterfaces(): Readonly<Record<string, readonly { readonly internal: boolean }[] | undefined>>
  }
  /** Bytes that each process of the studio has for itself. */
  readonly readStudioMemory: () => Promise<readonly number[]>
  /** In degrees Celsius; absent or failing where no sensor can be read. */
  readonly readTemperature?: () => Promise<number | null>
  readonly now?: () => number
  readonly clock?: () => number
}

interface Load {
  readonly idle: number
  readonly total: number
}

const TEMPERATURE_MS = 6000
const NETWORK_MS = 10_000
const HOTTEST = 140
const CRITICAL_SHARE = 0.97
const WARNING_SHARE = 0.9

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

/** Keeps a reading for a while, a failed one too: sensors and tables that don't answer are not asked again at once. */
function keptFor<Value>(milliseconds: number, now: () => number, read: () => Promise<Value> | Value) {
  let value: Value
  let readAt = -Infinity
  return async (): Promise<Value> => {
    const age = now() - readAt
    // A clock that was set back must not make a reading last for hours.
    if (age >= 0 && age < milliseconds) return value
    value = await read()
    readAt = now()
    return value
  }
}

/** Measures how loaded the machine is. Whoever asks while a measurement runs gets that one. */
export function createSystemHealthSampler(options: SystemHealthSamplerOptions) {
  const { system, readStudioMemory, readTemperature, now = Date.now, clock = () => performance.now() } = options
  let before: readonly Load[] = []
  let running: Promise<SystemHealthSample> | undefined
  let disposed = false

  function cpuPercent(): number | null {
    const cores = system.cpus().map(({ times }): Load => ({ idle: times.idle, total: sum(Object.values(times)) }))
    const last = before
    before = cores
    if (last.length !== cores.length) return null
    const idle = sum(cores.map((core, index) => core.idle - (last[index]?.idle ?? 0)))
    const total = sum(cores.map((core, index) => core.total - (last[index]?.total ?? 0)))
    return total > 0 && idle >= 0 && idle <= total ? (1 - idle / total) * 100 : null
  }

  function memory() {
    const [total, free] = [system.totalmem(), system.freemem()]
    if (!(total > 0) || !Number.isFinite(free)) return { ramPercent: null, memoryPressure: 'unknown' } as const
    const used = Math.max(0, total - free)
    const share = used / total
    const memoryPressure = share >= CRITICAL_SHARE ? 'critical' : share >= WARNING_SHARE ? 'warning' : 'normal'
    return { ramPercent: share * 100, memoryTotalBytes: total, memoryUsedBytes: used, memoryPressure } as const
  }

  async function studioMemory(): Promise<number | null> {
    const sizes = await readStudioMemory().catch(() => [])
    return sizes.length > 0 ? sum(sizes.map((size) => (size > 0 ? size : 0))) : null
  }

  const temperature = keptFor(TEMPERATURE_MS, now, async () => {
    const value = (await readTemperature?.().catch(() => null)) ?? 0
    return value > 0 && value <= HOTTEST ? value : null
  })

  const network = keptFor(NETWORK_MS, now, (): NetworkHealth => {
    const addresses = Object.values(system.networkInterfaces()).flatMap((all) => all ?? [])
    const isConnected = addresses.some(({ internal }) => !internal)
    return isConnected
      ? { state: 'ok', label: 'Сеть: подключена', interfaceName: '' }
      : { state: 'error', label: 'Сеть: нет подключения', interfaceName: '' }
  })

  async function measure(): Promise<SystemHealthSample> {
    const cpu = cpuPercent()
    const begun = clock()
    const [studio, chip, connection] = await Promise.all([studioMemory(), temperature(), network()])
    return {
      sampledAt: now(),
      cpuPercent: cpu,
      memoryTotalBytes: null,
      memoryUsedBytes: null,
      ...memory(),
      memoryPressureSource: 'available-memory',
      studioMemoryBytes: studio,
      studioCpuPercent: null,
      studioCpuSingleCorePercent: null,
      chipTemperatureCelsius: chip,
      network: connection,
      diagnostics: { backend: 'system', sampleDurationMs: clock() - begun },
    }
  }

  return Object.freeze({
    async sample(): Promise<SystemHealthSample> {
      if (disposed) throw codedError('HEALTH_SAMPLER_DISPOSED', 'Мониторинг закрыт.')
      running ??= measure().finally(() => (running = undefined))
      return running
    },
    async dispose(): Promise<void> {
      disposed = true
      await running?.catch(() => undefined)
    },
  })
}
