import type { PcmReceiverMessage, SoundPlace } from '#contracts/audio/input-pcm.ts'
import { isRoadNews, type RoadNews, type RoadOrder } from '#contracts/audio/sound-road.ts'
import { createLanePlayback, type LanePlayback } from './lane-playback.ts'
import { createPacketPlayback, type PlaybackOptions } from './packet-playback.ts'

export interface LaneWay {
  readonly memory: SharedArrayBuffer
  readonly place: SoundPlace
  readonly burst: number
}

/** What the page tells a receiver, beside the port on which its sound comes. */
export type ReceiverOrder =
  | { readonly type: 'connect'; readonly lane?: LaneWay }
  /** The sender listens on that port alone. */
  | { readonly type: 'say'; readonly message: RoadOrder }
  | { readonly type: 'dispose' }

export interface ReceiverOptions extends PlaybackOptions {
  /** Called once, with the first sound that comes. */
  readonly heard?: () => void
  /** What the sender tells of its roads. */
  readonly tell?: (news: RoadNews) => void
}

/** The receiving end of one source of sound, on the audio thread. */
export function createReceiver({ heard, tell, ...options }: ReceiverOptions) {
  const packets = createPacketPlayback(options)
  let port: MessagePort | undefined
  let lane: LanePlayback | undefined
  let closed = false
  let silent = true

  function noteSound(): void {
    if (silent) heard?.()
    silent = false
  }

  function connect(next: MessagePort, { lane: way }: Extract<ReceiverOrder, { type: 'connect' }>): void {
    const say = (message: PcmReceiverMessage) => next.postMessage(message)
    packets.connect(say)
    port?.close()
    port = next
    lane = way && createLanePlayback({ ...options, ...way.place, ...way })
    next.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (closed) return
      if (isRoadNews(data)) tell?.(data)
      else if (packets.accept(data)) noteSound()
    }
    say({ type: 'ready', ...(way && { place: way.place }) })
  }

  return {
    order(order: ReceiverOrder, [next]: readonly MessagePort[]): void {
      if (closed) return
      if (order.type === 'connect' && next) connect(next, order)
      if (order.type === 'say') port?.postMessage(order.message)
      if (order.type !== 'dispose') return
      closed = true
      port?.postMessage({ type: 'closed' } satisfies PcmReceiverMessage)
      port?.close()
    },
    /** Answers whether it goes on. */
    render(output: readonly Float32Array[], now: number): boolean {
      if (closed) return false
      if (output.length === 0) return true
      if (lane?.render(output, now)) noteSound()
      else packets.render(output)
      return true
    },
  }
}
