import { expect, test } from 'vitest'
import { createLinePlayer, createLineWriter, LINE_BYTES, LIVE_STORE, readLineAhead } from './mix-line.ts'

const QUANTUM = 128
const RATE = 48_000
const TONE = 9000
/** More than live sound has, so that much can happen to it. */
const STORE = { most: 200, shrinking: 4 }

/** A mixer that works in bursts, and a device whose clock is off by so many millionths and that takes so many quanta at once. */
function open(millionths: number, burst = 1, store = STORE) {
  const memory = new SharedArrayBuffer(LINE_BYTES)
  const writer = createLineWriter(memory, RATE)
  const player = createLinePlayer(memory, RATE, burst === 1 ? undefined : (burst * QUANTUM * 1000) / RATE, store)
  const input = new Float32Array(QUANTUM)
  const output = [new Float32Array(QUANTUM), new Float32Array(QUANTUM)]
  const pace = 1 + millionths / 1e6
  let [written, played, now] = [0, 0, 0]

  function mix(): void {
    for (let frame = 0; frame < QUANTUM; ++frame)
      input[frame] = 0.5 * Math.sin((2 * Math.PI * TONE * ((written + frame) % RATE)) / RATE)
    writer.write([input], QUANTUM, written / RATE)
    written += QUANTUM
  }

  function take(listen: (samples: Float32Array) => void): void {
    for (let quantum = 0; quantum < burst; ++quantum) {
      player.render(output, played / RATE)
      played += QUANTUM
      if (output[1]) listen(output[1])
    }
  }

  return {
    take,
    /** Milliseconds between the newest sound of the mixer and what the device plays. */
    delay: () => ((written - played) / RATE - readLineAhead(memory)) * 1000,
    /** Plays for so long, and gives each quantum of sound to whoever listens. */
    run(seconds: number, listen: (samples: Float32Array) => void = () => undefined, { mixes = true } = {}): void {
      for (const until = now + seconds; now < until; now += 4 * (QUANTUM / RATE)) {
        while (mixes && written < now * RATE) mix()
        if (!mixes) written = Math.max(written, Math.floor((now * RATE) / QUANTUM) * QUANTUM)
        while (played < now * RATE * pace) take(listen)
      }
    },
  }
}

/** How far the loudness of a steady tone sways, and whether it ever stopped. */
function createEar() {
  let [low, high] = [Infinity, 0]
  return {
    hear(samples: Float32Array): void {
      const loudness = Math.sqrt((2 * samples.reduce((sum, sample) => sum + sample * sample, 0)) / samples.length)
      low = Math.min(low, loudness)
      high = Math.max(high, loudness)
    },
    range: () => [low, high],
  }
}

test.each([700, -700])(
  'a device whose clock is off by %i millionths is followed without a gap or a change of the sound',
  (off) => {
    const line = open(off)
    line.run(60)
    const ear = createEar()
    const delays: number[] = []
    for (let part = 0; part < 4; ++part) {
      line.run(20, ear.hear)
      delays.push(line.delay())
    }
    expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
    expect(Math.max(...delays)).toBeLessThan(40)
  },
)

test('live sound goes on without a gap while the bursts of the mixer and of the device pass each other', () => {
  const line = open(100, 4, LIVE_STORE)
  const ear = createEar()
  line.run(1)
  line.run(400, ear.hear)
  expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
})

test('after a gap there is more in store, and what was missed is not made up for by a delay', () => {
  const line = open(0)
  line.run(30)
  const before = line.delay()
  line.run(0.5, undefined, { mixes: false })
  line.run(5)
  const ear = createEar()
  line.run(10, ear.hear)
  expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
  expect(line.delay()).toBeGreaterThan(before + 5)
  expect(line.delay()).toBeLessThan(before + 60)
})

test('a mixer that loses 10 milliseconds again and again is heard without a gap, and a pure tone without a seam', () => {
  const line = open(0, 12)
  line.run(10)
  const ear = createEar()
  for (let time = 0; time < 12; ++time) {
    line.run(0.01, ear.hear, { mixes: false })
    line.run(1.5, ear.hear)
  }
  expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
})

test('a mixer that stands still now and then is heard with one gap, and a minute later never again without sound', () => {
  const line = open(0)
  line.run(30)
  line.run(0.1, undefined, { mixes: false })
  line.run(90)
  const ear = createEar()
  for (let time = 0; time < 3; ++time) {
    line.run(0.1, ear.hear, { mixes: false })
    line.run(50, ear.hear)
  }
  expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
})

test('a device that takes much at once, and now and then twice in a row, is never without sound', () => {
  const line = open(0, 16)
  line.run(60)
  const ear = createEar()
  for (let time = 0; time < 5; ++time) {
    line.take(ear.hear)
    line.run(10, ear.hear)
  }
  expect(ear.range()).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 2)])
})
