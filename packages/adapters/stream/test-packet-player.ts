import { setTimeout as sleep } from 'node:timers/promises'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import type { MediaSource, MediaSourceRequest } from '#ports/media/media-source.ts'

interface RecordedPackets {
  readonly video: readonly EncodedVideoPacket[]
  readonly audio: readonly EncodedAudioPacket[]
  readonly epochUs: number
}

/** Plays recorded packets in real time, as the encoders deliver them: each when the last one was taken. */
export function playPackets({ video, audio, epochUs }: RecordedPackets) {
  return ({ onVideo, onAudio, onError }: MediaSourceRequest): MediaSource => {
    let isOver = false
    let playing: readonly Promise<void>[] = []

    async function play<Packet extends { timestampUs: number }>(packets: readonly Packet[], take: (packet: Packet) => unknown) {
      const start = performance.now()
      for (const packet of packets) {
        await sleep(Math.max(0, start + (packet.timestampUs - epochUs) / 1000 - performance.now()))
        if (isOver) return
        await take(packet)
      }
    }

    async function end(): Promise<void> {
      isOver = true
      await Promise.all(playing)
    }

    return {
      async start() {
        playing = [play(video, onVideo), play(audio, onAudio)].map((track) => track.catch(onError))
        return { ready: true }
      },
      stop: end,
      abort: end,
      requestKeyframe: () => {},
      setVideoBitrateKbps: () => false,
      diagnostics: () => ({ isOver }),
    }
  }
}
