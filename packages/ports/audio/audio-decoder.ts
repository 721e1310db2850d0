/** A sound file that is ready to play. */
export interface DecodedSound {
  /** What the file is called. */
  readonly name: string
  /** Seconds; 0 while unknown. */
  readonly duration: number
}

/** Plays sound files into the mixer. */
export interface AudioDecoderPort<Sound extends DecodedSound> {
  release(sound: Sound): unknown
  play(sound: Sound): unknown
  /** `isHeardOut`: it is still heard up to here, also while the next one begins; otherwise it is silent at once. */
  pause(sound: Sound, isHeardOut?: boolean): unknown
  /** Back to the beginning of the file. */
  stop(sound: Sound, isHeardOut?: boolean): unknown
  seek(sound: Sound, seconds: number): unknown
  setLoop(sound: Sound, on: boolean): unknown
}

export interface PlayerDecoderPort<Sound extends DecodedSound> extends AudioDecoderPort<Sound> {
  /** `part`: what repeats of the file, in seconds; all of it without one. */
  setLoop(sound: Sound, on: boolean, part?: { readonly start: number; readonly end: number }): unknown
  prepare(location: string, options: { readonly trackId: string }): Promise<Sound>
  /** What a file says of itself. Nothing stays open. */
  inspect(location: string): Promise<DecodedSound>
  /** Has the file at hand before it is asked for. */
  preload?(location: string, options: { readonly trackId: string; readonly resource: Sound | null }): unknown
  clearPreload?(trackId?: string): unknown
}

export interface MediaPathResolverPort {
  /** The path to keep. */
  resolve(location: string): Promise<string> | string
  /** Whether the file can be read. */
  exists(location: string): Promise<boolean> | boolean
}

/** The mixer, for those who only give it commands. */
export interface AudioGraphPort {
  handle(command: object): Promise<unknown>
}

export interface PadDecoderPort<Sound extends DecodedSound> extends AudioDecoderPort<Sound> {
  prepare(
    location: string,
    options: { readonly trackId: string; readonly deferBinding?: boolean; readonly signal?: AbortSignal },
  ): Promise<Sound>
  /** Lets the mixer hear it, in place of what was heard under its name before. */
  bind?(sound: Sound): unknown
  /** Plays a part of the file, in seconds. */
  playRange?(sound: Sound, start: number, end: number): unknown
  /** How much of that part has been played, from 0 to 1. */
  getProgress?(sound: Sound): number | null
  getState?(sound: Sound): { readonly position: number; readonly duration: number; readonly playing: boolean }
}
