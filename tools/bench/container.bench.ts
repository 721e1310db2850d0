import { createWriteStream } from 'node:fs'
import { createBoundedWritableQueue } from '#adapters/media/bounded-writable-queue.ts'
import { createTimestampedMatroskaMuxer } from '#adapters/media/timestamped-matroska-muxer.ts'

// An hour gives the same figures, but takes most of a minute.
const SECONDS = 600
const FPS = 60
const VIDEO_BYTES = 50_000_000 / 8 / FPS
const MIB = 1024 * 1024

/** Ten minutes of 50 Mbit/s picture and sound through the writer and its queue, as fast as they take it. */
export const rows = async () => {
  const stream = createWriteStream('/dev/null')
  const queue = createBoundedWritableQueue({ stream, maxBytes: 12 * MIB })
  const profile = { width: 1920, height: 1080, fps: FPS }
  const muxer = createTimestampedMatroskaMuxer({ profile, write: queue.write })
  const decoderDescription = Uint8Array.of(1, 0, 0, 0, 0, 0, 0)
  const picture = new Uint8Array(VIDEO_BYTES).fill(7)
  const sound = new Uint8Array(960 * 8)

  const peaks = [0, 0]
  const before = process.cpuUsage()
  for (let second = 0; second < SECONDS; second += 1) {
    for (let frame = 0; frame < FPS; frame += 1) {
      const timestampUs = second * 1_000_000 + Math.round((frame * 1_000_000) / FPS)
      muxer.pushVideo({ packet: picture, timestampUs, keyFrame: frame === 0, decoderDescription })
    }
    for (let block = 0; block < 50; block += 1)
      muxer.pushAudio({ packet: sound, timestampUs: second * 1_000_000 + block * 20_000 })
    await queue.flush()
    const half = second < SECONDS / 2 ? 0 : 1
    peaks[half] = Math.max(peaks[half] ?? 0, process.memoryUsage.rss())
  }
  const { user, system } = process.cpuUsage(before)
  queue.dispose()
  stream.destroy()

  const growth = ((peaks[1] ?? 0) - (peaks[0] ?? 0)) / MIB
  return [
    {
      name: 'container writer, 60 packets/s of 50 Mbit/s: share of a core',
      value: (user + system) / SECONDS / 10_000,
      unit: '%',
      goal: '< 2',
    },
    { name: 'container writer: memory grown in the second half of ten minutes', value: growth, unit: 'MiB', goal: '< 8' },
    { name: 'container writer: most memory of the process', value: Math.max(...peaks) / MIB, unit: 'MiB' },
  ]
}
