import { CLOCK, clocksOf } from '#contracts/audio/sound-lanes.ts'

export interface OutputClockOptions {
  readonly context: AudioContext
  readonly memory: SharedArrayBuffer
  readonly delayBehind: () => number
  readonly pictureDelay: () => number
}

const BEAT = 100
/** A graph that has just begun tells nonsense of its delay for a while; single values are always a little off. */
const VALUES = 20

/** Tells the audio thread when its sound is heard, as long as the graph runs. Answers how to end it. */
export function followOutputClock({ context, memory, delayBehind, pictureDelay }: OutputClockOptions): () => void {
  const clocks = clocksOf(memory)
  const values: number[] = []

  function look(): void {
    clocks[CLOCK.Picture] = pictureDelay()
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    if (contextTime === 0 || context.state !== 'running') return
    values.push(performance.timeOrigin + performanceTime - contextTime * 1000 + delayBehind())
    if (values.length > VALUES) values.shift()
    const middle = values.toSorted((a, b) => a - b)[values.length >> 1]
    if (values.length === VALUES && middle !== undefined) clocks[CLOCK.Heard] = middle
  }

  const timer = setInterval(look, BEAT)
  return () => clearInterval(timer)
}
