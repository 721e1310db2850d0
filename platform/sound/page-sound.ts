import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import { LANES, leavingLanesOf, openLanesOf, REPORT, reportOf, SOUND_BYTES } from '#contracts/audio/sound-lanes.ts'
import type { PageLink } from '../page/page-link.ts'
import { SOUND_FILE_CHANNEL } from './sound-messages.ts'

/** A way for sound into this page, or out of it, on which nothing can hold it up. */
export interface OpenLane {
  /** To be told to whoever is at its other end. */
  readonly place: SoundPlace
  close(): void
}

export interface LeavingLane extends OpenLane {
  /** Until then it costs nothing. */
  begin(): void
}

export interface PageSound {
  /** What arrives in all lanes; see contracts/audio/sound-lanes.ts. */
  readonly memory: SharedArrayBuffer
  /** Nothing when all lanes are taken: the sound then comes in messages. */
  openLane(): OpenLane | undefined
  /** For sound that leaves this page. */
  openLeavingLane(): LeavingLane | undefined
}

/** As long as some of them are free, only these get memory. */
const USUAL_LANES = 8
const LEAST_FREE = 3

const inTurn = (first: number, lanes: number) => Array.from({ length: lanes }, (_, step) => (first + step) % lanes)

/** Makes the page's shared memory for sound, once for its life. Rejects where the browser has none. */
export async function openPageSound(link: PageLink): Promise<PageSound> {
  const memory = new SharedArrayBuffer(SOUND_BYTES)
  const worker = new Worker(new URL('./sound-worker.js', import.meta.url), { type: 'module', name: 'sound' })
  const mark = crypto.randomUUID().replaceAll('-', '')
  await new Promise((resolve, reject) => {
    worker.onmessage = resolve
    worker.onerror = ({ message }) => reject(new Error(message))
    worker.postMessage({ mark, memory })
  })
  const path = String(await link.invoke(SOUND_FILE_CHANNEL, mark))
  const open = openLanesOf(memory)
  const leaving = leavingLanesOf(memory)
  let next = 0

  function openLane(leaves: boolean): LeavingLane | undefined {
    const bits = Atomics.load(open, 0) | Atomics.load(leaving, 0)
    const freeOf = (lanes: number) => inTurn(next, lanes).filter((lane) => (bits & (1 << lane)) === 0)
    const usual = freeOf(USUAL_LANES)
    // The one that has been free the longest: an earlier sender may not know yet that nobody listens.
    const [free] = usual.length >= LEAST_FREE ? usual : freeOf(LANES)
    if (free === undefined) return undefined
    next = free + 1
    const [claim = 1] = crypto.getRandomValues(new Int32Array(1)).map((word) => (word & 0x7fff_ffff) | 1)
    reportOf(memory, free).fill(0)
    reportOf(memory, free)[REPORT.Claim] = claim
    if (leaves) Atomics.or(leaving, 0, 1 << free)
    return {
      place: { path, mark, lane: free, claim },
      begin() {
        Atomics.or(open, 0, 1 << free)
        Atomics.notify(open, 0)
      },
      close() {
        if (reportOf(memory, free)[REPORT.Claim] !== claim) return
        reportOf(memory, free).fill(0)
        for (const lanes of [open, leaving]) Atomics.and(lanes, 0, ~(1 << free))
      },
    }
  }

  function openArriving(): OpenLane | undefined {
    const lane = openLane(false)
    lane?.begin()
    return lane
  }

  return Object.freeze({ memory, openLane: openArriving, openLeavingLane: () => openLane(true) })
}
