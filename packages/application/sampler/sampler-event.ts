/*
 * Describes what the sampler reports: `type` tells the kinds of news apart and decides which
 * fields come with them.
 */
import type { SamplerSet } from '#contracts/sampler/sampler-set.ts'

export type SamplerNews =
  | {
      readonly type:
        'sampler.slot.changed.v1' | 'sampler.triggered.v1' | 'sampler.trigger.cancelled.v1' | 'sampler.preview.cancelled.v1'
      readonly slotId: string
    }
  | {
      readonly type: 'sampler.preview.started.v1'
      readonly bankId: string
      readonly slotId: string
      readonly start: number
      readonly end: number
    }
  | { readonly type: 'sampler.state.changed.v1'; readonly slotId?: string }
  | { readonly type: 'sampler.preview.stopped.v1' | 'sampler.profile.restored.v1' }
  | { readonly type: 'sampler.failed.v1'; readonly message: string; readonly code: string }

/**
 * The service adds the state when it publishes, so a subscriber gets the whole set with each piece
 * of news.
 */
export type SamplerEvent = SamplerNews & { readonly state: SamplerSet }
