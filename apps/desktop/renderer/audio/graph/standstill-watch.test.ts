import { expect, test } from 'vitest'
import { createStandstillWatch } from './standstill-watch.ts'

const BLOCK = 1000 / 375

test.each([4, 12])('a graph that computes %i blocks at once tells each standstill once, made up for or not', (burst) => {
  const watch = createStandstillWatch()
  const told: number[] = []
  let [now, graphTime] = [0, 0]
  function run(bursts: number, late = 0): void {
    for (let count = 0; count < bursts; ++count) {
      for (let block = 0; block < burst; ++block, graphTime += BLOCK) {
        const standstill = watch(Math.round(now + late), graphTime)
        if (standstill > 0) told.push(standstill)
      }
      now += burst * BLOCK
    }
  }
  run(500)
  run(1, 8)
  run(500)
  expect(told).toEqual([])
  run(1, 50)
  run(500)
  expect(told).toEqual([expect.closeTo(50, -1)])
  now += 250
  run(500)
  expect(told).toEqual([expect.closeTo(50, -1), expect.closeTo(250, -1)])
})
