import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import { loadComponent } from '../load-component.ts'

/** One process that has a sound output. */
export interface AudioProcess {
  readonly pid: number
  /** Tells this process from a later one with the same id. */
  readonly startedAt: string
  /** Of its application, as are the next two. */
  readonly name: string
  readonly bundleId: string
  /** ".../NAME.app/..." */
  readonly executable: string
  readonly parentPid: number
  readonly ancestors: readonly number[]
  /** A process of the studio itself. */
  readonly ownProcess: boolean
  /** Only in lists: it records from the studio's virtual microphone, as programs for video calls do. */
  readonly onCall?: boolean
}

export interface SoundPiece {
  /** 0: nothing new. */
  readonly frames: number
  /** The bytes of the interleaved samples, two channels. */
  readonly pcmFloat32: Uint8Array
  /** Of the first frame, on the source's own timeline. */
  readonly position: number
  readonly sampleRate: number
  /** Lost since the last piece. */
  readonly droppedFrames: number
}

/** What the page tells of the sound that it gets. */
export interface Listening {
  /** Rises as long as the page plays. */
  readonly beats: number
  readonly gaps: number
  /** Frames that were missing in them. */
  readonly missing: number
}

/** The sound of decoders and of other programs, by their processes. Every call answers at once or within a second. */
export interface ProcessAudio {
  list(): readonly AudioProcess[]
  describeProcess(pid: number): AudioProcess & { readonly prearmPowerPoint: boolean }
  /** Unless `passive`, the processes themselves fall silent. `early`: they need not play anything yet. */
  start(
    sourceId: string,
    processes: readonly Pick<AudioProcess, 'pid'>[],
    ownerRootPid: number,
    early: boolean,
    passive: boolean,
  ): { readonly ok: true }
  /**
   * What all programs play, without the studio and the `excluded` ones. When `capturing` they fall silent themselves. The other
   * calls are the same; `update` names those that are excluded.
   */
  startScreen(sourceId: string, excluded: readonly Pick<AudioProcess, 'pid'>[], capturing: boolean): { readonly ok: true }
  setSuppressed(sourceId: string, suppressed: boolean): void
  update(sourceId: string, processes: readonly Pick<AudioProcess, 'pid'>[]): void
  /** Throws when the source can't go on. */
  read(sourceId: string, maxFrames: number): SoundPiece
  /** Brings the sound into the page from now on, without a message. */
  carry(sourceId: string, place: SoundPlace): void
  /** Null when it is not being carried. Throws when the source can't go on. */
  listening(sourceId: string): Listening | null
  letGo(sourceId: string): void
  stop(sourceId: string): void
  /**
   * Plays a film straight on a device, beside whatever is carried to pages, silent at first. `device` is named as in lists of
   * outputs, empty for the usual one; `twin` counts those of the same name from 0. Resolves once it runs there. A song that a page
   * plays is named by the place where the page puts it.
   */
  openRoad(road: string, source: string | SoundPlace, device: string, twin: number): Promise<void>
  /**
   * Reaches that gain in a straight line of so many milliseconds (0: as soon as no click is heard), beginning `after` milliseconds
   * from now.
   */
  setRoadGain(road: string, gain: number, milliseconds: number, after: number): void
  /**
   * From the moment when a picture is due to its light on the display, in milliseconds; sound is heard then. Followed slowly, so
   * that nobody hears it.
   */
  setPictureDelay(milliseconds: number): void
  /** False when its device, the sound server or the source has gone: it is to be opened anew. */
  roadPlays(road: string): boolean
  closeRoad(road: string): void
}

/** Throws when the component is not there. */
export const loadProcessAudio = () => loadComponent<ProcessAudio>('tq_process_audio')
