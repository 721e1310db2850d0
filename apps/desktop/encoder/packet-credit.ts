import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'

const STREAM_PACKETS = 4
const RECORD_SECONDS = 2.5
const RECORD_BYTES = 8 * 1024 * 1024

/** Counts what is on its way to the output. A recording may fall behind for a while, a stream may not. */
export function createPacketCredit(destination: EncodedDestination, fps: number) {
  const isRecording = destination === 'record'
  const mostPackets = isRecording ? Math.ceil(fps * RECORD_SECONDS) : STREAM_PACKETS
  let inFlight = 0
  let bytes = 0
  let acknowledged = 0
  let wake = () => {}

  return {
    /** Whether one more frame may follow those that still wait in the encoder. */
    allows: (waiting: number) => waiting + inFlight < mostPackets && (!isRecording || bytes < RECORD_BYTES),
    send(size: number) {
      inFlight++
      bytes += size
    },
    acknowledge(size: number) {
      acknowledged++
      inFlight = Math.max(0, inFlight - 1)
      bytes = Math.max(0, bytes - size)
      wake()
    },
    /** False when nothing was acknowledged for this long while something was on its way. */
    async settle(patienceMs: number): Promise<boolean> {
      while (inFlight > 0) {
        const isHeard = await new Promise<boolean>((resolve) => {
          const timer = setTimeout(() => resolve(false), patienceMs)
          wake = () => {
            clearTimeout(timer)
            resolve(true)
          }
        })
        if (!isHeard) return false
      }
      return true
    },
    counts: () => ({ inFlight, acknowledged }),
  }
}
