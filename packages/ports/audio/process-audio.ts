import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import type { AudioOwner, AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'

/** One end of a pipe to a page. */
export interface PcmPort {
  postMessage(message: unknown): void
  start(): void
  close(): void
  on(name: 'message', listener: (message: unknown) => void): () => void
  on(name: 'close', listener: () => void): () => void
}

export interface SoundPiece {
  /** 0: nothing new. */
  readonly frames: number
  /** The bytes of the interleaved samples, two channels. May be used again after the call. */
  readonly pcmFloat32: Uint8Array
  readonly position: number
  readonly sampleRate: number
  readonly droppedFrames: number
}

interface SoundSources {
  /** Throws when the source can't go on. */
  read(sourceId: string, maxFrames: number): SoundPiece
  stop(sourceId: string): void
  /** Brings the sound into a page from now on, without messages. Throws when there is no such place. */
  carry?(sourceId: string, place: SoundPlace): void
  /** What the page tells of it; `beats` rises as long as it plays. Throws when the source can't go on. */
  listening?(sourceId: string): { readonly beats: number } | null
  letGo?(sourceId: string): void
}

/** The sound of chosen processes. Unless observed only, they fall silent themselves. */
export interface ProcessSounds extends SoundSources {
  list(): readonly AudioProcessRow[]
  describeProcess(pid: number): AudioProcessRow
  start(
    sourceId: string,
    processes: readonly AudioProcessRow[],
    ownerRootPid: number,
    prearmPowerPoint: boolean,
    passive: boolean,
  ): object
  /** Absent where a running capture can't be switched. */
  setSuppressed?(sourceId: string, suppressed: boolean): void
  update(sourceId: string, processes: readonly AudioProcessRow[]): void
  /**
   * Plays a film straight on a device, beside whatever is carried to pages, silent at first. `output` and `twin`: see `OutputName`.
   * Resolves once it runs there; rejects where it can't, as with sound that has no times. A song that a page plays is named by the
   * place where the page puts it.
   */
  openRoad?(road: string, source: string | SoundPlace, output: string, twin: number): Promise<void>
  /** Reaches that gain in a straight line of so many milliseconds, which begins `after` milliseconds from now. */
  setRoadGain?(road: string, gain: number, milliseconds: number, after: number): void
  /** From the moment when a picture is due to its light on the display: then its sound is heard. */
  setPictureDelay?(milliseconds: number): void
  /** False when its output, the sound server or the source has gone: it is to be opened anew. */
  roadPlays?(road: string): boolean
  closeRoad?(road: string): void
}

/** The sound of the whole system. */
export interface ScreenSounds extends SoundSources {
  start(
    sourceId: string,
    excludedProcesses: readonly AudioProcessRow[],
    capturing: boolean,
    browserRoots: readonly number[],
  ): object
  update(sourceId: string, excludedProcesses: readonly AudioProcessRow[], browserRoots: readonly number[]): void
}

/** Finds out on whose behalf the system runs a process. */
export interface AudioOwnership {
  owner(pid: number, options?: { readonly identity?: string; readonly fresh?: boolean }): Promise<AudioOwner | null>
  annotate(rows: readonly AudioProcessRow[]): Promise<readonly AudioProcessRow[]>
}

/** The sound process, as the main process drives it. */
export interface SoundProcess {
  postMessage(message: unknown, ports?: readonly PcmPort[]): void
  kill(): void
  on(name: 'message', listener: (message: unknown) => void): () => void
  on(name: 'exit', listener: (code: number | null) => void): () => void
}
