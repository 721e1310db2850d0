import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { MediaClockSample } from '#contracts/media/encoded-packets.ts'
import type { MixerClockSample } from '#domain/media/mixer-clock-pcm.ts'
import type { EncodedMixes, MixerClockReading } from './output-pcm-tap.ts'
import { pageClockSample } from './page-clock-sample.ts'
import type { TapSound, TrackSound } from './sound-packets.ts'

const MOST_TRACK_FRAMES = 1000

/** A mix made ready for an encoder's worker. */
export interface EncoderSoundSource {
  /** Goes to the worker together with `transfer`. */
  readonly sound: TapSound | TrackSound
  readonly transfer: readonly Transferable[]
  /** Present where the worker has to follow the mixer's clock. Answers how to end it. */
  readonly subscribeClock?: (listener: (sample: MixerClockSample) => void) => () => void
  release(): void
}

/** With a clock the sound is stamped by it; without one the mix is read as a media track with time stamps of its own. */
export const openSoundSource = (mixes: EncodedMixes, destination: EncodedDestination, clock: MediaClockSample | undefined) =>
  clock ? openTap(mixes, destination, clock) : openTrack(mixes, destination)

async function openTap(
  mixes: EncodedMixes,
  destination: EncodedDestination,
  clock: MediaClockSample,
): Promise<EncoderSoundSource> {
  if (!Number.isSafeInteger(clock.tickUs) || !Number.isSafeInteger(clock.wallUs)) throw new Error('OUTPUT_PCM_CLOCK_INVALID')
  const { tickUs, wallUs } = pageClockSample(clock)
  const tap = await mixes.prepareOutputPcm(destination)
  const { port, frame, subscribeClock } = tap
  const sampleOf = (reading: MixerClockReading) => ({
    frame: reading.frame,
    tickUs: tickUs + reading.wallUs - wallUs,
  })
  return {
    sound: {
      pcmPort: port,
      referenceFrame: frame,
      referenceUs: sampleOf(tap).tickUs,
      trackMixerClock: subscribeClock !== undefined,
    },
    transfer: [port],
    ...(subscribeClock && { subscribeClock: (listener) => subscribeClock((reading) => listener(sampleOf(reading))) }),
    release: tap.dispose,
  }
}

async function openTrack(mixes: EncodedMixes, destination: EncodedDestination): Promise<EncoderSoundSource> {
  const endClock = mixes.startDestinationClock(destination)
  const track = mixes.getDestinationStream(destination)?.getAudioTracks()[0]?.clone()
  const release = () => {
    track?.stop()
    endClock?.()
  }
  if (!track || !('MediaStreamTrackProcessor' in window)) {
    release()
    throw new Error('ENCODED_OUTPUT_AUDIO_PROCESSOR_UNAVAILABLE')
  }
  const { readable } = new MediaStreamTrackProcessor<AudioData>({ track, maxBufferSize: MOST_TRACK_FRAMES })
  return { sound: { readable }, transfer: [readable], release }
}
