import type { AudioDestinationId, SourceAudioBus } from './audio-destination.ts'
import type { AudioRouteMixEntry } from './audio-route-mix.ts'

export const PROCESS_AUDIO_CHANNELS = Object.freeze({
  state: 'lyr2:process-audio:state',
  acknowledge: 'lyr2:process-audio:ack',
  list: 'lyr2:process-audio:list',
  configure: 'lyr2:process-audio:configure',
  snapshot: 'lyr2:process-audio:snapshot',
  recover: 'lyr2:process-audio:recover',
  songs: 'lyr2:process-audio:songs',
  capture: 'lyr2:process-audio:capture',
  independent: 'lyr2:process-audio:independent',
  observation: 'lyr2:material-audio:observation',
} as const)

/** How the page's mixer has to treat the sound of one application, or of the whole screen. */
export interface ProcessAudioRecord {
  readonly sourceId: string
  readonly name: string
  readonly bus: SourceAudioBus
  readonly level: number
  readonly enabled: boolean
  readonly routes: Readonly<Partial<Record<AudioDestinationId, boolean>>>
  /** Of the sound of materials: at how many places it is heard, and how loud. */
  readonly routeMix?: Readonly<Partial<Record<AudioDestinationId, readonly AudioRouteMixEntry[]>>>
  /** The text of its failure. */
  readonly error: string | null
  readonly materialId?: string
  readonly originSurface?: string
  readonly independent?: boolean
  readonly screenCapture?: true
  readonly externalApplication?: boolean
  /** The sound of the whole screen brings this one along. */
  readonly managedByScreen?: true
  /** Somebody listens without routing it. */
  readonly observations?: readonly { readonly id: string; readonly materialId: string; readonly surface: string }[]
  readonly observeOnly?: true
  readonly sourceReferences: readonly string[]
  /** The application is silent on the system's own output, whatever happens to its capture. */
  readonly suppressionHeld: boolean
}

/** One delivery of it, to be acknowledged with its token. */
export interface ProcessAudioState extends ProcessAudioRecord {
  readonly token: string
  /** The source is gone. */
  readonly remove: boolean
}

export type ProcessAudioAcknowledgement =
  { readonly token: string; readonly ok: true } | { readonly token: string; readonly ok: false; readonly message: string }

/** The operator listens to the program behind one capture, until he has heard enough. The page names each listening. */
export type SoloObservationRequest =
  | { readonly action: 'start'; readonly requestId: string; readonly materialId: string }
  | { readonly action: 'stop'; readonly requestId: string }
