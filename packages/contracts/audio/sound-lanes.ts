/*
 * Sound on its way into a page without a message: native code writes it into a file in shared memory, a worker of the page
 * copies what is new into memory that the page's threads share, and the audio thread plays it from there. File and memory are
 * laid out alike: 4096 bytes for the whole, a head and a report for each lane, the samples. The other side of it stands in
 * native/process-audio/page-lane.cpp.
 */

export const LANES = 32
/** What a lane holds of interleaved samples, in a ring. */
export const LANE_SAMPLES = 1 << 17

const RECORD_BYTES = 64
export const HEADS_AT = 4096
export const HEADS_BYTES = LANES * RECORD_BYTES
const REPORTS_AT = HEADS_AT + HEADS_BYTES
const SAMPLES_AT = 8192
export const SOUND_BYTES = SAMPLES_AT + LANES * LANE_SAMPLES * 4

export const SOUND_PACE = {
  /** Played as it comes. */
  AsItComes: 0,
  /** The frame `position` is due at `due`, the others follow from there. */
  Timed: 1,
  /** Timed sound that has stopped. What lies before `position` is still to be heard. */
  Standing: 2,
} as const

/** Where the sound of a lane stands. */
export interface LaneState {
  /** Rises when all before `position` has become void. */
  take: number
  channels: number
  rate: number
  pace: number
  position: number
  /** Microseconds of the senders' clock, as is `sentAt`. */
  due: number
  written: number
  sentAt: number
}

export const newLaneState = (): LaneState => ({
  take: 0,
  channels: 2,
  rate: 48_000,
  pace: SOUND_PACE.AsItComes,
  position: 0,
  due: 0,
  written: 0,
  sentAt: 0,
})

/** Words of a head: whose it is, and a number that is odd while it changes. In the file the latter means nothing. */
const CLAIM = 12
const VERSION = 13

/** The head of a lane, in the memory or in a copy of the file's heads. */
export function headAt(buffer: ArrayBufferLike, at: number) {
  const words = new Int32Array(buffer, at, RECORD_BYTES / 4)
  const numbers = new Float64Array(buffer, at, RECORD_BYTES / 8)

  return {
    words,
    claim: () => words[CLAIM] ?? 0,
    /** Fills a record that is there already, so that the audio thread leaves no garbage. False: it changed meanwhile. */
    read(state: LaneState): boolean {
      const version = Atomics.load(words, VERSION)
      state.take = words[0] ?? 0
      state.channels = words[1] ?? 0
      state.rate = words[2] ?? 0
      state.pace = words[3] ?? 0
      state.position = numbers[2] ?? 0
      state.due = numbers[3] ?? 0
      state.written = numbers[4] ?? 0
      state.sentAt = numbers[5] ?? 0
      return version % 2 === 0 && Atomics.load(words, VERSION) === version
    },
    write(other: { readonly words: Int32Array }): void {
      Atomics.add(words, VERSION, 1)
      for (let word = 0; word < VERSION; ++word) words[word] = other.words[word] ?? 0
      Atomics.add(words, VERSION, 1)
    },
  }
}

export type LaneHead = ReturnType<typeof headAt>

export const placeOfHead = (lane: number) => HEADS_AT + lane * RECORD_BYTES
export const placeOfReport = (lane: number) => REPORTS_AT + lane * RECORD_BYTES
export const placeOfSamples = (lane: number) => SAMPLES_AT + lane * LANE_SAMPLES * 4

/**
 * Words of a report: whose it is, then what the audio thread tells the sender. In a lane on which the page's own sound leaves, the
 * beats are the frames that it has put there.
 */
export const REPORT = { Claim: 0, Beats: 1, Gaps: 2, Missing: 3 } as const
export const reportOf = (buffer: ArrayBufferLike, lane: number) => new Int32Array(buffer, placeOfReport(lane), RECORD_BYTES / 4)

/** One bit for every lane that the page has open. Whoever copies sleeps while there is none. */
export const openLanesOf = (memory: SharedArrayBuffer) => new Int32Array(memory, 0, 1)
/** Also for those on which the page's own sound leaves. */
export const leavingLanesOf = (memory: SharedArrayBuffer) => new Int32Array(memory, 4, 1)

/** Milliseconds that the page's threads tell each other. */
export const CLOCK = {
  /** When the beginning of the audio thread's time is heard, by the page's clock. 0: nobody knows yet. */
  Heard: 0,
  /** How far the page's clock is ahead of the senders'. */
  Ahead: 1,
  /** From the moment when a picture is due to its light on the display. */
  Picture: 2,
} as const
export const clocksOf = (memory: SharedArrayBuffer) => new Float64Array(memory, 64, 3)
