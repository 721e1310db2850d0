import { AUDIO_GAIN_DB } from '#contracts/audio/audio-destination.ts'

/** The factor that a level in decibels stands for; the lowest level is silence. */
export function dbToGain(dB: number): number {
  return dB <= AUDIO_GAIN_DB.min ? 0 : 10 ** (dB / 20)
}
