import { AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'

export interface Mix {
  readonly gain: GainNode
  /** The same without what its device has already. */
  readonly live: GainNode
  /** The mix as everybody outside of the mixer hears it. */
  readonly output: MediaStreamAudioDestinationNode
}

export type Mixes = Readonly<Record<AudioDestinationId, Mix>>

/** One mix for everything that is heard at one place. */
export const createMixes = (mixer: AudioContext): Mixes =>
  Object.fromEntries(
    AUDIO_DESTINATIONS.map((id) => {
      const mix = { gain: mixer.createGain(), live: mixer.createGain(), output: mixer.createMediaStreamDestination() }
      mix.gain.connect(mix.output)
      return [id, mix]
    }),
  ) as Mixes
