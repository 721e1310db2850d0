import type { AudioSourceEnd } from '#contracts/media/audio-source-protocol.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { MixerClockSample } from '#domain/media/mixer-clock-pcm.ts'
import { keepTidy } from '#platform/page/tidy-up.ts'
import { createAudioEncoding, type AudioEncoding } from './audio-encoding.ts'
import { soundPacketsOf, type SoundPackets, type TapSound, type TrackSound } from './sound-packets.ts'

export type AudioWorkerMessage =
  | ({
      readonly type: 'start'
      readonly destination: EncodedDestination
      readonly port: MessagePort
      readonly preparationTimeoutMs: number
    } & (TapSound | TrackSound))
  | { readonly type: 'stop' }
  | ({ readonly type: 'pcm-clock' } & MixerClockSample)

let encoding: AudioEncoding | undefined
let sound: SoundPackets | undefined

async function start(order: Extract<AudioWorkerMessage, { readonly type: 'start' }>): Promise<void> {
  await encoding?.stop()
  const { destination, port, preparationTimeoutMs } = order
  sound = soundPacketsOf(order)
  encoding = createAudioEncoding({
    destination,
    port,
    preparationTimeoutMs,
    sound,
    onStopped: (end: AudioSourceEnd) => self.postMessage(end),
  })
}

self.addEventListener('message', ({ data }: MessageEvent<AudioWorkerMessage>) => {
  if (data.type === 'start') void start(data)
  else if (data.type === 'stop') void encoding?.stop()
  else sound?.updateClock?.(data)
})

keepTidy()
