import { expect, test } from 'vitest'
import {
  CLOCK,
  clocksOf,
  headAt,
  LANE_SAMPLES,
  type LaneState,
  newLaneState,
  placeOfHead,
  placeOfSamples,
  REPORT,
  reportOf,
  SOUND_BYTES,
  SOUND_PACE,
} from '#contracts/audio/sound-lanes.ts'
import { createLanePlayback } from './lane-playback.ts'

const QUANTUM = 128
const CLAIM = 7

/** A lane of one channel whose frames hold their own positions unless told otherwise, and a graph that has run for a second. */
function open(sampleAt = (place: number) => place) {
  const memory = new SharedArrayBuffer(SOUND_BYTES)
  const head = headAt(memory, placeOfHead(3))
  const samples = new Float32Array(memory, placeOfSamples(3), LANE_SAMPLES)
  const report = reportOf(memory, 3)
  report[REPORT.Claim] = CLAIM
  // The graph's beginning is heard at 1000 ms; pictures need 60 ms.
  clocksOf(memory).set([1000, 0, 60], CLOCK.Heard)
  const options = { memory, lane: 3, claim: CLAIM, contextRate: 48_000, initialBufferMs: 25, targetBufferMs: 35 }
  const playback = createLanePlayback(options)
  let state: LaneState = { ...newLaneState(), channels: 1 }
  let time = 1

  function send(frames: number, change: Partial<LaneState> = {}): void {
    const words = new ArrayBuffer(64)
    state = { ...state, ...change }
    for (let index = 0; index < frames; ++index) samples[(state.written + index) % LANE_SAMPLES] = sampleAt(state.written + index)
    state.written += frames
    new Uint32Array(words).set([state.take, state.channels, state.rate, state.pace])
    new Float64Array(words).set([state.position, state.due, state.written], 2)
    new Uint32Array(words)[12] = CLAIM
    head.write({ words: new Int32Array(words) })
  }
  function render(milliseconds: number): number[] {
    return Array.from({ length: Math.round((milliseconds * 48) / QUANTUM) }).flatMap(() => {
      const output = [new Float32Array(QUANTUM)]
      playback.render(output, time)
      time += QUANTUM / 48_000
      return [...(output[0] ?? [])]
    })
  }
  /** The frame that belongs to the last sample rendered. */
  const heard = (later = 0) => expect.closeTo(state.position + (time * 1000 + 1000 + later - 60 - state.due / 1000) * 48 - 1, -1)
  return {
    memory,
    send,
    render,
    heard,
    hasSound: () => playback.render([new Float32Array(QUANTUM)], time),
    now: () => time * 1000 + 1000,
    written: () => state.written,
    gaps: () => report[REPORT.Gaps],
  }
}

test('a device that is open has no sound before it gives some', () => {
  const { send, hasSound } = open()
  send(0)
  expect(hasSound()).toBe(false)
  send(480)
  expect(hasSound()).toBe(true)
})

test('a film is heard when its picture is seen, however late its sound came', () => {
  const { send, render, heard } = open()
  // Its first frame is due at 2000 ms, which the graph plays a picture's way later: after 60 ms.
  send(9600, { pace: SOUND_PACE.Timed, due: 2_000_000 })
  const out = render(100)
  expect(out.slice(0, 55 * 48).every((sample) => sample === 0)).toBe(true)
  expect(out.at(-1)).toEqual(heard())
})

test('a film that has to catch up with its picture, as on a device with a longer way, does so without a hole', () => {
  const { memory, send, render, heard, gaps } = open()
  send(24_000, { pace: SOUND_PACE.Timed, due: 1_900_000 })
  render(60)
  clocksOf(memory)[CLOCK.Heard] = 1074
  const out = render(60)
  expect([out.includes(0), out.at(-1), gaps()]).toEqual([false, heard(74), 0])
})

test('a film follows a clock that was a little wrong without a change of its pitch that could be heard', () => {
  const { memory, send, render, heard } = open()
  const play = (milliseconds: number) =>
    Array.from({ length: milliseconds / 100 }).flatMap(() => {
      send(4800)
      return render(100)
    })
  send(24_000, { pace: SOUND_PACE.Timed, due: 1_900_000 })
  play(200)
  clocksOf(memory)[CLOCK.Heard] = 1003
  const out = play(15_000)
  const fastest = Math.max(...[0, 50, 100].map((time) => (out[(time + 50) * 48] ?? 0) - (out[time * 48] ?? 0)))
  expect(fastest).toBeLessThan(50 * 48 + 3)
  expect(out.at(-1)).toEqual(heard(3))
})

test('a film keeps its treble while the clock of the device is a little wrong', () => {
  const { memory, send, render } = open((place) => Math.sin((2 * Math.PI * 15_000 * place) / 48_000))
  send(24_000, { pace: SOUND_PACE.Timed, due: 1_900_000 })
  render(100)
  const levels = Array.from({ length: 100 }, () => {
    const clocks = clocksOf(memory)
    clocks[CLOCK.Heard] = (clocks[CLOCK.Heard] ?? 0) + 0.005
    send(4800)
    const out = render(100)
    return 10 * Math.log10((2 * out.reduce((sum, sample) => sum + sample ** 2, 0)) / out.length)
  })
  expect(Math.min(...levels)).toBeGreaterThan(-0.5)
  expect(Math.max(...levels)).toBeLessThan(0.5)
})

test('it plays up to where the film stopped, and goes on from there in step', () => {
  const { send, render, heard, gaps } = open()
  send(9600, { pace: SOUND_PACE.Timed, due: 1_900_000 })
  render(60)
  // The film stops at 5000 frames; sound up to there is still on its way to the ear.
  send(0, { pace: SOUND_PACE.Standing, position: 5000 })
  const stopping = render(100)
  expect(Math.max(...stopping)).toBeGreaterThan(4990)
  expect(Math.max(...stopping)).toBeLessThan(5144)
  expect(stopping.at(-1)).toBe(0)
  send(0, { pace: SOUND_PACE.Timed, due: 2_160_000 })
  const resumed = render(100)
  expect(resumed.at(-1)).toEqual(heard())
  expect(gaps()).toBe(0)
})

test('a film that never comes in time is heard late', () => {
  const { send, render, gaps } = open()
  send(0, { pace: SOUND_PACE.Timed, due: 1_800_000 })
  const out = Array.from({ length: 300 }).flatMap(() => {
    send(QUANTUM)
    return render(QUANTUM / 48)
  })
  expect(out.slice(0, 300 * 48).every((sample) => sample === 0)).toBe(true)
  expect(out.slice(-300 * 48).every((sample) => sample > 0)).toBe(true)
  expect(gaps()).toBe(0)
  expect(
    render(2000)
      .slice(-1000 * 48)
      .every((sample) => sample === 0),
  ).toBe(true)
})

test('a film that was held up for a while is in step again afterwards', () => {
  const { send, render, heard, gaps } = open()
  send(0, { pace: SOUND_PACE.Timed, due: 1_800_000 })
  const play = (quanta: number) =>
    Array.from({ length: quanta }).flatMap(() => {
      send(QUANTUM)
      return render(QUANTUM / 48)
    })
  expect(play(300).at(-1)).not.toEqual(heard())
  send(24_000)
  expect(play(1200).at(-1)).toEqual(heard())
  expect(gaps()).toBe(0)
})

test('a film whose pieces come a little too late again and again is soon heard without holes', () => {
  const { send, render, gaps } = open()
  const PIECE = 38 * QUANTUM
  send(PIECE, { pace: SOUND_PACE.Timed, due: 1_930_000 })
  const play = (pieces: number) =>
    Array.from({ length: pieces }).flatMap(() => {
      const out = render(PIECE / 48)
      send(PIECE)
      return out
    })
  play(20)
  const before = gaps()
  expect(before).toBeGreaterThan(1)
  expect([play(20).includes(0), gaps()]).toEqual([false, before])
})

test('a short film that is played again and again stays in step with its picture', () => {
  const { send, render, heard, now } = open()
  for (let take = 0; take < 6; ++take) {
    const position = take * 19_200
    // It has come to its end a little before the player says so, since sound is on its way for longer than pictures.
    send(19_200, { take, pace: SOUND_PACE.Timed, position, due: (now() - 30) * 1000 })
    const out = render(200)
    expect(out.at(-1)).toEqual(heard())
    render(250)
    send(0, { pace: SOUND_PACE.Standing, position: position + 19_200 })
    render(50)
  }
})

test('after a seek nothing of the old place is heard', () => {
  const { send, render, heard } = open()
  send(9600, { pace: SOUND_PACE.Timed, due: 1_900_000 })
  render(50)
  send(9600, { take: 1, position: 9600, due: 1_950_000 })
  const out = render(60)
  expect(out.slice(10 * 48).every((sample) => sample === 0 || sample >= 9600)).toBe(true)
  expect(out.at(-1)).toEqual(heard())
})

test('other sound keeps more in store after each gap', () => {
  const { send, render, gaps } = open()
  const quantaUntilSound = () => {
    for (let quanta = 0; ; ++quanta) {
      send(QUANTUM)
      if (render(QUANTUM / 48).some((sample) => sample > 0)) return quanta
    }
  }
  const first = quantaUntilSound()
  expect(render(100).at(-1)).toBe(0)
  const second = quantaUntilSound()
  expect(second - first).toBeGreaterThanOrEqual(3)
  expect(gaps()).toBe(1)
})

test('live sound is late no more soon after a standstill, and ten seconds after gaps', () => {
  const { send, render, written } = open()
  /** Milliseconds by which it comes late after so long. */
  const lateAfter = (milliseconds: number) => {
    let last = 0
    for (let quantum = 0; quantum * QUANTUM < milliseconds * 48; ++quantum) {
      send(QUANTUM)
      last = render(QUANTUM / 48).at(-1) ?? 0
    }
    return (written() - last) / 48
  }
  lateAfter(1000)
  for (const missed of [12_000, 12_000, 1500]) {
    send(missed)
    expect(lateAfter(500)).toBeLessThan(55)
  }
  for (let gap = 0; gap < 6; ++gap) {
    render(150)
    lateAfter(200)
  }
  expect(lateAfter(500)).toBeGreaterThan(80)
  expect(lateAfter(10_000)).toBeLessThan(60)
})
