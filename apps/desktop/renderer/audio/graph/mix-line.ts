import { findSeam, SEAM } from './best-seam.ts'
import { createWeights, REACH } from './between-samples.ts'

/*
 * A mix on its way from the mixer to one device. Both have clocks of their own, and over an evening they drift apart by
 * seconds. The sound lies in memory that both audio threads share, and whoever plays it reads a little faster or slower, so
 * that there is always the same amount in store.
 */

/** 0.7 seconds. */
const FRAMES = 1 << 15
const CHANNELS = 2
/** What the mixer may be writing at this moment is not to be read. */
const BEING_WRITTEN = 2048
const SAMPLES_AT = 64
export const LINE_BYTES = SAMPLES_AT + CHANNELS * FRAMES * 4

/** How many frames were written, in 32 bits. */
const writtenOf = (memory: SharedArrayBuffer) => new Int32Array(memory, 0, 1)
/**
 * In seconds: the mixer's time at the first frame, by how much the mixer's time of a sample is ahead of the device's, and the
 * device's time when something was heard last.
 */
const timesOf = (memory: SharedArrayBuffer) => new Float64Array(memory, 8, 3)
const [FIRST, AHEAD, HEARD] = [0, 1, 2]
const channelsOf = (memory: SharedArrayBuffer) =>
  Array.from({ length: CHANNELS }, (_, channel) => new Float32Array(memory, SAMPLES_AT + channel * FRAMES * 4, FRAMES))

/** What is to be added to the time of the device to have the mixer's time of the same sample, in seconds. 0: it is silent yet. */
export const readLineAhead = (memory: SharedArrayBuffer): number => timesOf(memory)[AHEAD] ?? 0

/** Since when a device plays silence, in seconds of its own time. */
export const readLineHeard = (memory: SharedArrayBuffer): number => timesOf(memory)[HEARD] ?? 0

/** The end at the mixer. `rate`: that of both graphs. */
export function createLineWriter(memory: SharedArrayBuffer, rate: number) {
  const written = writtenOf(memory)
  const times = timesOf(memory)
  const rings = channelsOf(memory)
  let at = 0

  return {
    /** Nothing in a channel is silence; one channel goes to both sides. `now`: the time of the mixer, in seconds. */
    write([left, right = left]: readonly (Float32Array | undefined)[], length: number, now: number): void {
      const place = at % FRAMES
      times[FIRST] = now - at / rate
      for (const [channel, samples] of [left, right].entries()) {
        if (samples) rings[channel]?.set(samples, place)
        else rings[channel]?.fill(0, place, place + length)
      }
      at += length
      Atomics.store(written, 0, at | 0)
    },
  }
}

/** Seconds between two corrections, and in which an error is half gone. */
const LOOK = 0.5
const PATIENCE = 15
/** No ear notices such a change of pitch, nor one that comes in steps so small. */
const MOST_CORRECTION = 0.002
const MOST_STEP = 0.00005
/**
 * Milliseconds: in store when it begins; left in store at the worst moment; by which it grows after a gap beside what was missing. As
 * the clocks drift, a device suddenly takes once more before the mixer writes, some 11 at once: that much must be left.
 */
const FIRST_STORE = 30
const RESERVE = 14
const GROWTH = 10

/**
 * Milliseconds: the most in store, and by how much it shrinks in a minute without need. Who speaks into a microphone hears himself: a
 * gap is soon over, a delay is not.
 */
export const LIVE_STORE = { most: 30, shrinking: 30 }
/**
 * What a device takes at once, for which all this is meant. One that takes more needs as much more in store from the beginning,
 * and as much more left in it: now and then it takes twice in a row.
 */
const USUAL_BURST = 11
/**
 * Milliseconds. Where a store lacks so much, or such a share of it, it is not left to corrections: short stretches are played twice.
 * It is looked at as it is over a moment, since it goes up and down with each burst.
 */
const MOST_LACK = 20
const MOST_SHARE = 0.35
const MOMENT = 100
const SHORTEST_STRETCH = 10
const USUAL_STRETCH = 15
const LONGEST_STRETCH = 25
const BETWEEN_STRETCHES = 50
/** With so much too much in store, nobody waits for corrections. */
const MOST_ERROR = 80
const FADE = 3
/** So quiet that nobody hears it. */
const SILENT = 1e-4

const within = (value: number, most: number) => Math.min(most, Math.max(-most, value))

/** The end at the device. `burst`: milliseconds that it takes at once. */
export function createLinePlayer(
  memory: SharedArrayBuffer,
  rate: number,
  burst = USUAL_BURST,
  { most: mostStore, shrinking } = LIVE_STORE,
) {
  const written = writtenOf(memory)
  const times = timesOf(memory)
  const rings = channelsOf(memory)
  const weightsAt = createWeights()
  const frames = (milliseconds: number) => (rate * milliseconds) / 1000
  const last = new Float32Array(CHANNELS)
  const fading = 1 / frames(FADE)

  let end = 0
  let at = 0
  let gain = 0
  let isPlaying = false
  let step = 1
  /** What is known of the difference between the clocks. */
  let drift = 0
  const more = Math.max(0, burst - USUAL_BURST)
  /** By how much the store falls below its usual size at times. A device takes more where the machine stands still: the mixer too. */
  let sway = frames(FIRST_STORE - RESERVE + 2 * more)
  let [seconds, sum, looks, least] = [0, 0, 0, Infinity]
  /** The most in store since then, and how far it fell from there: a device that stands still only makes it rise. */
  let [most, fall] = [0, 0]
  /** Frames that are missing in a gap, until the mixer goes on. */
  let lack: number | undefined
  /** In store when it goes on after a gap: the rest gathers while it plays. */
  let first = 0
  /** In store over the last moment. */
  let recent = 0
  /** The place that was left for an earlier one, and how many frames ago. */
  let left = 0
  let sinceLeft = Infinity

  const usualStore = () => frames(RESERVE + more) + sway

  function lookAnew(): void {
    ;[seconds, sum, looks, least] = [0, 0, 0, Infinity]
    ;[most, fall] = [0, 0]
  }

  /** Silence does not begin with a click. */
  function fadeAway(output: readonly Float32Array[], length: number): void {
    for (let channel = 0; channel < output.length; ++channel) {
      const samples = output[channel]
      let value = last[channel] ?? 0
      for (let frame = 0; samples && frame < length; ++frame) samples[frame] = value *= 1 - 6 * fading
      last[channel] = value
    }
    gain = 0
  }

  function growBy(missing: number): void {
    sway = Math.min(frames(mostStore), sway + missing)
  }

  /** What no store would have held is an accident, and a delay would not make up for it. */
  function learnFromGap(length: number, goesOn: boolean): void {
    if (lack === undefined) return
    if (!goesOn) lack += length
    else {
      // The next standstill may come before this one is made up for.
      if (lack < frames(mostStore)) growBy(1.5 * lack)
      lack = undefined
    }
  }

  function steer(store: number, length: number): void {
    sum += store
    looks += 1
    least = Math.min(least, store - length - REACH)
    most = Math.max(most, store)
    fall = Math.max(fall, most - store + length + REACH)
    seconds += length / rate
    if (seconds < LOOK) return
    const mean = sum / looks
    const needed = Math.min(mean - least, fall)
    sway = Math.min(frames(mostStore), Math.max(needed, sway - (frames(shrinking) * seconds) / 60))
    const error = mean - usualStore()
    if (error > frames(MOST_ERROR)) isPlaying = false
    const wanted = drift + error / rate / PATIENCE
    // An error that has to be waited for anyway says nothing of the clocks.
    if (Math.abs(wanted) < MOST_CORRECTION) drift += ((error / rate) * seconds) / PATIENCE ** 2 / 2
    step += within(1 + within(wanted, MOST_CORRECTION) - step, MOST_STEP)
    lookAnew()
  }

  /** What the mixer has lost is made up for before the next standstill, and before it becomes a gap. */
  function playTwice(store: number, length: number): void {
    recent += ((store - recent) * length) / frames(MOMENT)
    const lack = usualStore() - recent
    const isEnough = lack < Math.min(frames(MOST_LACK), usualStore() * MOST_SHARE)
    if (isEnough || sinceLeft < frames(BETWEEN_STRETCHES) || store < length + SEAM + REACH) return
    const longest = Math.min(frames(LONGEST_STRETCH), Math.max(frames(USUAL_STRETCH), lack))
    const stretch = -findSeam(rings, at, -longest, -frames(SHORTEST_STRETCH))
    left = at
    sinceLeft = 0
    at -= stretch
    recent += stretch
  }

  /** Adds what lies at a place to a frame of the output. */
  function add(place: number, share: number, output: readonly Float32Array[], frame: number): void {
    const whole = Math.floor(place)
    const weights = weightsAt(place - whole)
    const from = whole - REACH + 1
    for (let channel = 0; channel < output.length; ++channel) {
      const ring = rings[channel]
      const samples = output[channel]
      if (!ring || !samples) continue
      let value = 0
      for (let tap = 0; tap < weights.length; ++tap) value += (ring[(from + tap) & (FRAMES - 1)] ?? 0) * (weights[tap] ?? 0)
      samples[frame] = (samples[frame] ?? 0) + value * share
    }
  }

  function play(output: readonly Float32Array[], length: number): void {
    for (const samples of output) samples.fill(0)
    for (let frame = 0; frame < length; ++frame) {
      gain = Math.min(1, gain + fading)
      const share = Math.min(1, sinceLeft / SEAM)
      add(at, gain * share, output, frame)
      if (share < 1) add(left, gain * (1 - share), output, frame)
      at += step
      left += step
      sinceLeft += 1
    }
    for (let channel = 0; channel < output.length; ++channel) last[channel] = output[channel]?.[length - 1] ?? 0
  }

  return {
    /** `now`: the time of the device's graph, in seconds. */
    render(output: readonly Float32Array[], now: number): void {
      const [{ length } = { length: 0 }] = output
      const news = (Atomics.load(written, 0) - end) | 0
      end += news
      if (!isPlaying) {
        learnFromGap(length, news > 0)
        if (gain > 0 || end - at < (first || usualStore())) return fadeAway(output, length)
        at = Math.max(at, end - usualStore())
        isPlaying = true
        first = 0
        recent = end - at
        sinceLeft = Infinity
        lookAnew()
      }
      const store = end - at
      // What lay there is overwritten.
      if (store > FRAMES - BEING_WRITTEN) {
        isPlaying = false
        return fadeAway(output, length)
      }
      if (store < length * step + REACH + 1) {
        isPlaying = false
        growBy(frames(GROWTH))
        first = usualStore()
        lack = length
        return fadeAway(output, length)
      }
      times[AHEAD] = (times[FIRST] ?? 0) + at / rate - now
      steer(store, length)
      playTwice(store, length)
      play(output, length)
      if (last.some((sample) => Math.abs(sample) > SILENT)) times[HEARD] = now
    },
  }
}
