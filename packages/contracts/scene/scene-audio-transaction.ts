import type { SceneActivationContext } from './scene-activation.ts'
import type { PresentationChanges } from './scene-source.ts'

export const SCENE_AUDIO_CHANNELS = Object.freeze({
  transaction: 'lyr2:scene-audio:transaction',
  acknowledge: 'lyr2:scene-audio:ack',
} as const)

/** What the page is asked to do with the sound of one scene change. */
export interface SceneAudioTransaction {
  readonly token: string
  readonly requestId: string
  readonly phase: 'activate' | 'rollback' | 'finalize' | 'dispose'
  readonly changes?: PresentationChanges
  readonly context?: SceneActivationContext
  readonly committed?: boolean
}
