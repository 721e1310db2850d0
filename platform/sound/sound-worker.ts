import {
  CLOCK,
  clocksOf,
  headAt,
  HEADS_AT,
  HEADS_BYTES,
  LANE_SAMPLES,
  LANES,
  leavingLanesOf,
  type LaneHead,
  newLaneState,
  openLanesOf,
  placeOfHead,
  placeOfReport,
  placeOfSamples,
  REPORT,
  reportOf,
  SOUND_BYTES,
} from '#contracts/audio/sound-lanes.ts'
import { openSharedFile, type SharedFile } from '../frames/shared-file.ts'
import { keepTidy } from '../page/tidy-up.ts'

/** Milliseconds between two looks at the file, and between two reports to the senders. */
const BEAT = 3
const REPORT_BEAT = 100
const CLOCK_ROUND = 10_000
/**
 * Between two rests. The browser remembers every access to the file until it next tidies up, and does so sooner where a thread
 * rests.
 */
const REST_ROUND = 1_000

/** Twice the heads of the file, read one after the other: what differs was being written. */
type Heads = readonly [ArrayBuffer, ArrayBuffer]

/**
 * A place of the file and what lies there. Made once and used again and again: whatever is made anew waits to be collected.
 */
interface Piece {
  readonly view: AllowSharedBufferSource
  readonly place: { readonly at: number }
}

/** What is read in one go: a little of what comes next or was there before does no harm. */
const PIECE_SAMPLES = 4096

/** Takes what is new in one lane of the file over into the memory, or the other way round. */
function createLane(file: SharedFile, memory: SharedArrayBuffer, heads: Heads, lane: number) {
  const [fresh, again] = heads.map((copy) => headAt(copy, placeOfHead(lane) - HEADS_AT)) as [LaneHead, LaneHead]
  const shown = headAt(memory, placeOfHead(lane))
  const report = reportOf(memory, lane)
  const reportPiece: Piece = { view: report, place: { at: placeOfReport(lane) } }
  const pieces = Array.from({ length: LANE_SAMPLES / PIECE_SAMPLES }, (_, index): Piece => {
    const at = placeOfSamples(lane) + index * PIECE_SAMPLES * 4
    return { view: new Uint8Array(memory, at, PIECE_SAMPLES * 4), place: { at } }
  })
  const state = newLaneState()
  const told = new Int32Array(report.length)
  const toldPiece: Piece = { view: told, place: { at: placeOfReport(lane) } }
  let claim = 0
  let take = 0
  let copied = 0

  function copySamples(): void {
    const end = state.written * state.channels
    const from = Math.max(copied * state.channels, end - LANE_SAMPLES)
    for (let index = Math.floor(from / PIECE_SAMPLES); index * PIECE_SAMPLES < end; index++) {
      const piece = pieces[index % pieces.length]
      if (piece) file.read(piece.view, piece.place)
    }
    copied = state.written
  }

  return {
    /** Answers when the sender wrote last, 0 when there is nothing of him. */
    copy(): number {
      const wanted = report[REPORT.Claim] ?? 0
      // Another sender may still be at work here, for a receiver that is gone.
      if (wanted === 0 || fresh.claim() !== wanted || !fresh.words.every((word, index) => word === again.words[index])) return 0
      fresh.read(state)
      if (claim !== wanted || take !== state.take) copied = state.position
      claim = wanted
      take = state.take
      copySamples()
      shown.write(fresh)
      return state.sentAt
    },
    report: () => void file.write(reportPiece.view, reportPiece.place),
    /** The report goes last, and tells of no more than is there. */
    send(): void {
      const before = (told[REPORT.Claim] === report[REPORT.Claim] && told[REPORT.Beats]) || 0
      told.set(report)
      const frames = ((told[REPORT.Beats] ?? 0) - before) | 0
      if (frames === 0) return
      const first = Math.floor(((before * 2) & (LANE_SAMPLES - 1)) / PIECE_SAMPLES)
      const last = Math.floor((((before + frames) * 2 - 1) & (LANE_SAMPLES - 1)) / PIECE_SAMPLES)
      for (let index = first; ; index = (index + 1) % pieces.length) {
        const piece = pieces[index]
        if (piece) file.write(piece.view, piece.place)
        if (index === last) break
      }
      file.write(toldPiece.view, toldPiece.place)
    },
  }
}

/**
 * How far the page's clock is ahead of the senders': the least that was ever seen, since all above it is waiting. `now` is
 * later than what was read, or a thread that was held up in between would believe the clocks to be closer.
 */
function createDistance() {
  let [before, least, until] = [Infinity, Infinity, 0]
  return (now: number, sentAt: number): number => {
    if (now > until) [before, least, until] = [least, Infinity, now + CLOCK_ROUND]
    least = Math.min(least, now - sentAt / 1000)
    return Math.min(before, least)
  }
}

self.onmessage = async ({ data }: MessageEvent<{ readonly mark: string; readonly memory: SharedArrayBuffer }>) => {
  const { mark, memory } = data
  // The same one after every load: whoever still writes for the page that stood here before has other claims.
  const file = await openSharedFile('sound', mark, SOUND_BYTES)
  self.postMessage(null)

  const heads: Heads = [new ArrayBuffer(HEADS_BYTES), new ArrayBuffer(HEADS_BYTES)]
  const headPieces = heads.map((copy): Piece => ({ view: new Uint8Array(copy), place: { at: HEADS_AT } }))
  const lanes = Array.from({ length: LANES }, (_, lane) => createLane(file, memory, heads, lane))
  const open = openLanesOf(memory)
  const leaving = leavingLanesOf(memory)
  const clocks = clocksOf(memory)
  const nap = new Int32Array(new SharedArrayBuffer(4))
  const distance = createDistance()
  let reported = 0
  let rested = 0

  // From here on nothing but shared memory reaches this thread.
  for (;;) {
    Atomics.wait(open, 0, 0)
    const bits = Atomics.load(open, 0)
    const now = performance.timeOrigin + performance.now()
    const reporting = now - reported > REPORT_BEAT
    if (reporting) reported = now
    for (const { view, place } of headPieces) file.read(view, place)
    for (const [number, lane] of lanes.entries()) {
      if ((bits & (1 << number)) === 0) continue
      if ((Atomics.load(leaving, 0) & (1 << number)) !== 0) {
        lane.send()
        continue
      }
      const sentAt = lane.copy()
      if (sentAt > 0) clocks[CLOCK.Ahead] = distance(performance.timeOrigin + performance.now(), sentAt)
      if (reporting) lane.report()
    }
    if (now - rested < REST_ROUND) Atomics.wait(nap, 0, 0, BEAT)
    else {
      rested = now
      await new Promise((wake) => setTimeout(wake, BEAT))
    }
  }
}

keepTidy()
