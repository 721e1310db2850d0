import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RoadOrder } from '#contracts/audio/sound-road.ts'
import { createPageRoads } from './page-roads.ts'
import type { EarlyDevice } from './early-roads.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const hall: EarlyDevice = { output: { title: 'Hall', twin: 0 }, liveHeardAt: () => 0 }

test('a fader that moves while a film changes over to its own way keeps the moment of the change', () => {
  const said: RoadOrder[] = []
  let delay = 45
  const roads = createPageRoads(
    (order) => said.push(order),
    () => delay,
  )
  const told: boolean[] = []
  const road = roads.openRoad(hall)
  road.follow((plays) => told.push(plays))
  road.set(0.5)
  const [first, opened] = said
  expect(first).toEqual({ type: 'picture-delay', milliseconds: 45 })
  const name = opened?.type === 'road-open' ? opened.road : ''
  roads.hear({ type: 'road', road: name, plays: true })
  expect(told).toEqual([true])
  road.setAudible(true, 300)
  vi.advanceTimersByTime(100)
  road.set(0.8, 20)
  expect(said.slice(2)).toEqual([
    { type: 'road-gain', road: name, gain: 0.5, milliseconds: 15, after: 300 },
    { type: 'road-gain', road: name, gain: 0.8, milliseconds: 20, after: 200 },
  ])
  // Another process has the sound now.
  delay = 60
  roads.openAgain()
  road.close()
  expect(said.slice(4).map(({ type }) => type)).toEqual(['picture-delay', 'road-open', 'road-close'])
  roads.dispose()
})

test('faders act at once on a song that fades in, and it goes on doing so', () => {
  const said: RoadOrder[] = []
  const roads = createPageRoads((order) => said.push(order))
  const road = roads.openRoad(hall)
  road.setAudible(true, 0)
  road.set(1, 4000, 0.8)
  vi.advanceTimersByTime(2000)
  road.set(1, undefined, 0.4)
  vi.advanceTimersByTime(1000)
  road.set(1, undefined, 0)
  const gains = said.flatMap((order) => (order.type === 'road-gain' ? [[order.gain, order.milliseconds, order.after]] : []))
  expect(gains.slice(1)).toEqual([
    [0.8, 4000, 0],
    [0.2, 0, 0],
    [0.4, 1850, 150],
    [0, 0, 0],
    [0, 850, 150],
  ])
})
