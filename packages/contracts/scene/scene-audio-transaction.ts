import type { SceneActivationContext } from './scene-activation.ts'
import type { PresentationChanges } from './scene-source.ts'

export const SCENE_AUDIO_CHANNELS = Object.freeze({
  transaction: 'lyr2:scene-audio:transaction',
  acknowledge: 'lyr2:scene-audio:ack',
  fileLoopFailed: 'lyr2:scene-audio:file-loop-failed',
} as const)

/** What the page is asked to do with the sound of one scene change. */
export interface SceneAudioTransaction {
  readonly token: string
  readonly requestId: string
  readonly phase: 'activate' | 'rollback' | 'finalize' | 'dispose' | 'file-loop'
  readonly changes?: PresentationChanges
  readonly context?: SceneActivationContext
  readonly committed?: boolean
  readonly command?: unknown
}

/** For the sound of a looping program video; whoever makes it and the page understand the rest. */
export interface FileLoopCommand {
  readonly sourceId: string
}
