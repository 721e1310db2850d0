import type { SoundPlace } from './input-pcm.ts'

/** A sound device with all its channels. */
export interface HardwareAudioDevice {
  readonly id: string
  readonly name: string
  readonly channels: number
}

export interface HardwareAudioPiece {
  /** 0: nothing new. */
  readonly frames: number
  /** Interleaved. */
  readonly samples: Float32Array
  readonly position: number
  readonly sampleRate: number
}

export interface HardwareAudioStart {
  readonly channels: number
}

/** Records sound devices, each by its id. */
export interface HardwareAudioInputs {
  list(): readonly HardwareAudioDevice[]
  /** A device that runs already goes on. */
  start(uid: string): HardwareAudioStart
  /** What has come since the last time. Throws when the device is gone. */
  read(uid: string): HardwareAudioPiece
  /** From now on the page gets it there, and nothing is read here. Throws when it does not fit. */
  carry?(uid: string, place: SoundPlace): void
  letGo?(uid: string): void
  /** How much of it has come, and a number that rises as long as the page plays. Throws when the device is gone. */
  carried?(uid: string): { readonly frames: number; readonly beats: number }
  stop(uid: string): void
}

export const HARDWARE_AUDIO_CHANNELS = Object.freeze({
  setup: 'lyr2:hardware-audio:setup',
  list: 'lyr2:hardware-audio:list',
  start: 'lyr2:hardware-audio:start',
  connect: 'lyr2:hardware-audio:connect',
  stop: 'lyr2:hardware-audio:stop',
  /** To the page, with a port for the sound. */
  port: 'lyr2:hardware-audio:port',
  error: 'lyr2:hardware-audio:error',
})
