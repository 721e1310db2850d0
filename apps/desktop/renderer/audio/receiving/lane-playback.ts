import {
  CLOCK,
  clocksOf,
  headAt,
  LANE_SAMPLES,
  newLaneState,
  placeOfHead,
  placeOfSamples,
  REPORT,
  reportOf,
  SOUND_PACE,
} from '#contracts/audio/sound-lanes.ts'
import { createWeights, REACH } from '../graph/between-samples.ts'
import { leastOver, MOMENT, MOST_PILED } from './least-over.ts'
import { type PlaybackOptions, trimmed } from './packet-playback.ts'

/** Milliseconds. Timed sound that is further off jumps to its place. */
const MOST_ERROR = 25
/** Seconds in which a smaller error is mostly gone: made up for at once, it would be heard as a change of pitch. */
const PATIENCE = 3
/** When nothing comes in time for so long, the way to the ear is longer than the film's store: better late than silent. */
const MOST_SILENCE = 300
/** Two holes within so long are no accident: that way is now and then longer than the store. */
const HOLES_WITHIN = 2000
/** What must be in store, all of a while long, before sound that is late is brought forward. */
const SPARE = 60
const SPARE_WHILE = 1000
/** Of the fade around a jump or a stop. */
const FADE = 3
const USUAL_BURST = 10
/** By which the store grows after each gap, up to a limit. */
const GROWTH = 10
const MOST_GROWTH = 120
/** Of that growth, what nobody needed for so long is given back, but for a reserve: live sound is late by it. */
const CALM = 8000
const RESERVE = 15

export interface LanePlaybackOptions extends Omit<PlaybackOptions, 'channels'> {
  readonly memory: SharedArrayBuffer
  readonly lane: number
  readonly claim: number
  /** Milliseconds that the graph computes at once: it takes them out of the store in one go. */
  readonly burst?: number
}

/**
 * Plays a lane of the page's shared memory. Timed sound is heard when its picture is seen, whatever the clock of the device
 * does; other sound as soon as enough of it is in store.
 */
export function createLanePlayback(options: LanePlaybackOptions) {
  const { memory, lane, claim, contextRate, initialBufferMs, targetBufferMs, burst = 0 } = options
  const leastGrowth = Math.max(0, burst - USUAL_BURST)
  const head = headAt(memory, placeOfHead(lane))
  const samples = new Float32Array(memory, placeOfSamples(lane), LANE_SAMPLES)
  const report = reportOf(memory, lane)
  const clocks = clocksOf(memory)
  let state = newLaneState()
  let fresh = newLaneState()

  /** The frame to be played next, with its fraction, and the take that it belongs to. */
  let at = 0
  let take = -1
  /** Of timed sound: where its take began, and what of it has not been heard. */
  let begin = 0
  let unheard = 0
  /** Milliseconds that it is behind its picture. */
  let late = 0
  /** The least in store since somebody looked, and for how many frames. */
  let spare = Infinity
  let watched = 0
  /** Frames that were missing without a break, and how many had been written before. */
  let missed = 0
  let writtenBefore = 0
  /** Of the hole they made, how far it led beyond the store; and how many frames have been played since the last one. */
  let lack = 0
  let whole = Infinity
  let step = 1
  let gain = 0
  let primed = false
  /** Milliseconds that the store has grown by. */
  let growth = leastGrowth
  const weightsAt = createWeights()
  const leastOfMoment = leastOver((contextRate * MOMENT) / 1000)
  const leastOfCalm = leastOver((contextRate * CALM) / 1000)

  const frames = (milliseconds: number) => (state.rate * milliseconds) / 1000

  /** Plays on up to `end`, then falls silent. */
  function play(output: readonly Float32Array[], length: number, end = Infinity): void {
    const { channels } = state
    const change = 1000 / FADE / contextRate
    for (let frame = 0; frame < length; ++frame) {
      gain = at < end ? Math.min(1, gain + change) : gain - change
      if (gain <= 0) {
        gain = 0
        return
      }
      const whole = Math.floor(at)
      const weights = weightsAt(at - whole)
      const from = (whole - REACH + 1) * channels
      for (let channel = 0; channel < output.length; ++channel) {
        const target = output[channel]
        if (!target) continue
        const first = from + Math.min(channel, channels - 1)
        let value = 0
        for (let tap = 0; tap < weights.length; ++tap)
          value += (samples[(first + tap * channels) & (LANE_SAMPLES - 1)] ?? 0) * (weights[tap] ?? 0)
        target[frame] = value * gain
      }
      at += step
    }
  }

  /** True once nothing of the sound played before is heard any more. */
  function silenced(output: readonly Float32Array[], length: number): boolean {
    if (gain > 0) play(output, length, -1)
    return gain === 0
  }

  /** Goes on from a later place without a hole: one fades into the other. */
  function moveTo(place: number, output: readonly Float32Array[], length: number): void {
    play(output, length)
    const before = output.map((samples) => samples.slice())
    at = place
    play(output, length)
    unheard = at
    for (const [channel, samples] of output.entries())
      samples.forEach((sample, frame) => {
        const old = before[channel]?.[frame] ?? 0
        samples[frame] = old + ((sample - old) * frame) / length
      })
  }

  const isWritten = (place: number, length: number) => state.written - place >= length * step + REACH + 1

  /** False when it is not there: then nothing is played. */
  function inStore(length: number): boolean {
    if (isWritten(at, length)) return true
    Atomics.add(report, REPORT.Missing, length)
    if (gain > 0) Atomics.add(report, REPORT.Gaps, 1)
    gain = 0
    return false
  }

  function noteSilence(length: number): void {
    if (missed === 0) writtenBefore = state.written
    missed += length
    if (missed < frames(MOST_SILENCE)) return
    // What brings nothing at all does not come late: it has ended.
    if (state.written - writtenBefore > missed / 2) {
      late += ((at - state.written) * 1000) / state.rate + MOST_ERROR
      unheard = begin
    }
    missed = lack = 0
  }

  /** True when the sound waits a moment, so that it is heard without holes from then on. */
  function endHole(): boolean {
    const waits = whole < frames(HOLES_WITHIN)
    if (waits) late += (lack * 1000) / state.rate + MOST_ERROR
    missed = lack = whole = 0
    return waits
  }

  /** One hiccup must not leave a film out of step for good. */
  function catchUp(length: number): void {
    spare = Math.min(spare, state.written - at)
    watched += length
    if (watched < frames(SPARE_WHILE)) return
    late = Math.max(0, late - Math.max(0, (spare * 1000) / state.rate - SPARE))
    ;[spare, watched] = [Infinity, 0]
  }

  function playTimed(output: readonly Float32Array[], length: number, now: number): void {
    if (state.pace === SOUND_PACE.Standing) {
      // Behind the newest frame lies what was there a round ago.
      if (gain > 0) play(output, length, Math.min(state.position, state.written - frames(FADE)))
      unheard = Math.max(unheard, Math.min(at, state.position))
      // What was missing at its end was no hole, nor is what comes too late for its next beginning.
      missed = lack = 0
      whole = Infinity
      return
    }
    const heard = clocks[CLOCK.Heard] ?? 0
    // Nobody knows yet when it would be heard.
    if (heard === 0) return
    const due = now * 1000 + heard - (clocks[CLOCK.Ahead] ?? 0) - (clocks[CLOCK.Picture] ?? 0)
    const wanted = state.position + frames(due - state.due / 1000 - late)
    if (gain === 0) {
      if (wanted < unheard - 1) return
      at = wanted
    } else if (Math.abs(wanted - at) > frames(MOST_ERROR)) {
      if (wanted > at && isWritten(wanted, length)) moveTo(wanted, output, length)
      else silenced(output, length)
      return
    }
    step = trimmed(state.rate / contextRate, (wanted - at) / state.rate / PATIENCE)
    if (inStore(length)) {
      if (missed > 0 && endHole()) return
      whole += length
      if (late > 0) catchUp(length)
      play(output, length)
      unheard = at
    } else {
      at += length * step
      unheard = at
      lack = Math.max(lack, at - state.written)
      noteSilence(length)
    }
  }

  function playAsItComes(output: readonly Float32Array[], length: number): void {
    const target = frames(targetBufferMs + growth)
    if (!primed) {
      if (state.written - at < frames(initialBufferMs + growth)) {
        if (growth > leastGrowth) Atomics.add(report, REPORT.Missing, length)
        return
      }
      primed = true
      // What has piled up would stay as a delay.
      at = Math.max(at, state.written - target)
    }
    const store = state.written - at
    step = trimmed(state.rate / contextRate, ((store - target) / state.rate) * 0.05)
    if (!inStore(length)) {
      primed = false
      growth = Math.min(MOST_GROWTH, growth + GROWTH)
      leastOfCalm.reset()
      return
    }
    const unneeded = (leastOfCalm.of(store, length) * 1000) / state.rate - RESERVE
    growth = Math.max(leastGrowth, growth - Math.max(0, unneeded))
    if (leastOfMoment.of(store, length) - target > frames(MOST_PILED)) moveTo(state.written - target, output, length)
    else play(output, length)
  }

  return {
    /** `now`: the time of the graph, in seconds. False as long as no sound comes by this way. */
    render(output: readonly Float32Array[], now: number): boolean {
      Atomics.add(report, REPORT.Beats, 1)
      if (head.claim() !== claim) return false
      if (head.read(fresh)) [state, fresh] = [fresh, state]
      const [{ length } = { length: 0 }] = output
      if (take !== state.take) {
        if (!silenced(output, length)) return true
        take = state.take
        at = begin = unheard = state.position
        missed = lack = 0
        whole = Infinity
        primed = false
      }
      if (state.pace === SOUND_PACE.AsItComes) playAsItComes(output, length)
      else playTimed(output, length, now)
      return state.written > begin
    },
  }
}

export type LanePlayback = ReturnType<typeof createLanePlayback>
