import { CLOCK, clocksOf } from '#contracts/audio/sound-lanes.ts'

export interface OutputClockOptions {
  /** The graph that mixes. */
  readonly context: AudioContext
  readonly memory: SharedArrayBuffer
  /**
   * When the beginning of this graph's time is heard, where its sound goes on to a device with a clock of its own. Nothing while
   * that is silent.
   */
  readonly heardAt: () => number | undefined
  readonly pictureDelay: () => number
}

const BEAT = 100
/** A graph that has just begun tells nonsense of its delay for a while; single values are always a little off. */
const FIRST_VALUES = 20
/** So does a device that ran dry, for more than a second. Sound that followed it would jump there and back. */
const MOST_VALUES = 40
/**
 * Milliseconds a beat by which sound follows another way of the pictures, and a mixer that has lost a little time: nobody hears that it
 * runs a little faster.
 */
const FOLLOWING = 0.25
/** Milliseconds. With so much nobody waits for that. */
const MUCH = 60

/** Milliseconds. No device is so wrong about itself: the machine has stood still, and what was before says nothing any more. */
const STANDSTILL = 1000
const NEWEST = 5
/**
 * Milliseconds. Recordings and streams keep in step with this clock by a change of pitch. A device that only has a little more or less
 * in store than before is not worth that.
 */
const OTHER_DEVICE = 100

const stepTo = (wanted: number, from: number) => from + Math.min(FOLLOWING, Math.max(-FOLLOWING, wanted - from))

const middleIn = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

/** Out of many values the middle one, as soon as there are enough. */
function createMiddleValue(): (value: number) => number | undefined {
  const values: number[] = []
  let hasBegun = false
  return (value) => {
    values.push(value)
    if (values.length > MOST_VALUES) values.shift()
    hasBegun ||= values.length === FIRST_VALUES
    if (!hasBegun) return undefined
    const middle = middleIn(values)
    const newest = middleIn(values.slice(-NEWEST))
    if (Math.abs(newest - middle) < STANDSTILL) return middle
    values.splice(0, values.length - NEWEST)
    return newest
  }
}

/** Tells the audio thread when its sound is heard, as long as the graph runs. Answers how to end it. */
export function followOutputClock({ context, memory, heardAt, pictureDelay }: OutputClockOptions): () => void {
  const clocks = clocksOf(memory)
  const middleOf = createMiddleValue()
  const behindOf = createMiddleValue()
  /** Milliseconds from this graph's own output to the device. While that is silent, those that it was last. */
  let behind = 0
  /** The same, once enough is known of it, and as long as it is much the same. */
  let steadyBehind: number | undefined

  function look(): void {
    const wanted = pictureDelay()
    const picture = clocks[CLOCK.Picture] || wanted
    clocks[CLOCK.Picture] = stepTo(wanted, picture)
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    if (contextTime === 0 || context.state !== 'running') return
    const own = performance.timeOrigin + performanceTime - contextTime * 1000
    const heard = heardAt()
    if (heard !== undefined) {
      const found = behindOf(heard - own)
      if (found !== undefined && Math.abs(found - (steadyBehind ?? Infinity)) >= OTHER_DEVICE) steadyBehind = found
      behind = steadyBehind ?? heard - own
    }
    const middle = middleOf(own + behind)
    if (middle === undefined) return
    const before = clocks[CLOCK.Heard] ?? 0
    clocks[CLOCK.Heard] = Math.abs(middle - before) > MUCH ? middle : stepTo(middle, before)
  }

  const timer = setInterval(look, BEAT)
  return () => clearInterval(timer)
}
