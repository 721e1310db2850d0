export const SAMPLER_MODES = ['one-shot', 'toggle', 'hold'] as const

export type SamplerMode = (typeof SAMPLER_MODES)[number]

export const DEFAULT_PAD_COLOR = '#7652d6'

/** Everything the sampler knows, as it is stored and shown. */
export interface SamplerSet {
  /** Counts the events since the sampler was built. */
  readonly revision: number
  /** What the operator looks at; pads without a bank's name are this one's. */
  readonly activeBankId: string
  readonly mode: SamplerMode
  /** Percent. */
  readonly volume: number
  /** How many pads of a bank are shown. */
  readonly slotCount: number
  readonly banks: readonly SamplerBank[]
}

export interface SamplerBank {
  readonly id: string
  readonly name: string
  /** The pads in use by their keys: decimal numbers. */
  readonly slots: Readonly<Record<string, SamplerSlot>>
}

/** What one pad plays. Times are seconds. */
export interface SamplerSlot {
  readonly id: string
  readonly name: string
  readonly location: string
  readonly status: 'ready' | 'playing' | 'missing'
  readonly color: string
  readonly start: number
  readonly end: number
  /** 0 while the file is missing. */
  readonly duration: number
}
