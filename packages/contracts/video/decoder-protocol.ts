import type { PictureTraits } from './video-probe.ts'

/** What a decoder says of itself. Whatever else it tells passes on unchanged. */
export interface DecoderStatus {
  readonly contextReady: boolean
  /** A picture of the current input has been published; after a seek, one of the new position. */
  readonly ready: boolean
  /** Rises with every published picture. */
  readonly generation: number
  readonly seekPending: boolean
  readonly paused: boolean
  /** The end of the input, or of its end option. */
  readonly eofReached: boolean
  /** Seconds. */
  readonly 'time-pos': number
  readonly 'estimated-vf-fps': number
  readonly duration: number
  /** Of the newest picture. */
  readonly width: number
  readonly height: number
  /** Nothing is loaded. */
  readonly parked: boolean
  /** There was no memory for the last resize; the old size goes on. */
  readonly resizeFailed: boolean
  /** Empty when all is well. */
  readonly error: string
}

/** What the main process knows of a video as it plays: a whole-file loop reads like one pass through the file. */
export interface ClipStatus extends DecoderStatus {
  readonly continuousTimeline?: true
}

/** Properties of the player by their names. */
export type DecoderProperties = Readonly<Record<string, string | number | boolean>>

export interface DecoderStart extends Partial<PictureTraits> {
  readonly location: string
  /** Of the pictures that come out. */
  readonly width: number
  readonly height: number
  /** Seconds, as all that follows. */
  readonly position: number
  readonly trimStart: number
  readonly trimEnd: number
  readonly duration: number
  readonly frameCount: number | null
  /** What the file's own clock shows at its beginning. */
  readonly clockStart?: number
  /** When its first picture comes. */
  readonly firstPicture?: number
  /** When its sound is over, where that is known. */
  readonly soundEnd?: number | null
  /** "30000/1001" */
  readonly frameRate: string
  readonly trimPreview?: boolean
  readonly settings?: { readonly pingPong?: boolean }
  readonly loopProperties?: DecoderProperties
  readonly sourceId: string
  /** Names the frame receiver of the main process. */
  readonly receiver: string
  readonly silent: boolean
}

/** Requests of the main process to a decoder worker; each is answered once, under its id. */
export type DecoderRequest =
  | { readonly type: 'warm'; readonly location: string; readonly width: number; readonly height: number }
  | { readonly type: 'park' }
  | ({ readonly type: 'start' } & DecoderStart)
  | {
      readonly type: 'properties'
      readonly values: DecoderProperties
      /** Another part of the film is to play from now on. */
      readonly range?: Pick<DecoderStart, 'trimStart' | 'trimEnd'>
    }
  | { readonly type: 'seek'; readonly position: number }
  | { readonly type: 'resize'; readonly width: number; readonly height: number }
  | { readonly type: 'status' }

/** All that a decoder worker is sent. The last two get no answer. */
export type DecoderOrder =
  | (DecoderRequest & { readonly id: number | string })
  | { readonly type: 'release'; readonly sequence: number }
  | { readonly type: 'shutdown' }

export type DecoderMessage =
  | { readonly type: 'ready' }
  | { readonly type: 'clock'; readonly state: ClipStatus }
  | { readonly type: 'source-error'; readonly message: string }
  | { readonly type: 'stopped' }
  | { readonly type?: 'started'; readonly id: number | string; readonly value: unknown }
  | { readonly id: number | string; readonly error: { readonly code: string; readonly message: string } }
