export type MemoryPressure = 'normal' | 'warning' | 'critical' | 'unknown'

export interface NetworkHealth {
  readonly state: 'ok' | 'warning' | 'error'
  readonly label: string
  readonly interfaceName: string
}

/** How a memory value was come by. A stale one is the last that could be read. */
export interface MemoryReading {
  readonly state: 'fresh' | 'stale' | 'unavailable'
}

/** How loaded the machine and the studio are. Null is what could not be measured. */
export interface SystemHealthSample {
  /** Milliseconds since the epoch. */
  readonly sampledAt: number
  readonly cpuPercent: number | null
  readonly ramPercent: number | null
  readonly memoryTotalBytes: number | null
  /** Without the file cache. */
  readonly memoryUsedBytes: number | null
  readonly memoryOccupiedBytes?: number | null
  readonly memoryPressure: MemoryPressure
  readonly memoryPressureSource: 'macos-kernel' | 'available-memory'
  /** Of the studio with all its processes. */
  readonly studioMemoryBytes: number | null
  /** In shares of the whole machine. */
  readonly studioCpuPercent: number | null
  /** With 100 for one busy core. */
  readonly studioCpuSingleCorePercent: number | null
  readonly chipTemperatureCelsius: number | null
  readonly network: NetworkHealth
  readonly diagnostics: {
    readonly backend: string
    readonly sampleDurationMs: number
    readonly systemRam?: MemoryReading
    readonly studioRam?: MemoryReading
  }
}

export const SYSTEM_HEALTH_CHANNEL = 'lyr2:system-health:read'
