import { expect, test } from 'vitest'
import { footageTimeAtSourcePosition, sourcePositionAtFootageTime } from './footage-timeline.ts'
import { videoFrameRate } from './video-frame-rate.ts'

const footage = {
  frameRate: { numerator: 2, denominator: 1 },
  forwardFrameCount: 5,
  cycleFrameCount: 8,
  sourceStart: 10,
  sourceEnd: 12.5,
  sourceLast: 12,
}

test('a ping-pong cycle runs there and back through the source', () => {
  const played = [0, 2, 2.5, 3.5, 4, 4.25, -1, Number.NaN].map((time) => {
    const { position, direction } = sourcePositionAtFootageTime(time, footage)!
    return [time, position, direction]
  })
  expect(played).toEqual([
    [0, 10, 'forward'],
    [2, 12, 'forward'],
    [2.5, 11.5, 'reverse'],
    [3.5, 10.5, 'reverse'],
    [4, 10, 'forward'],
    [4.25, 10.25, 'forward'],
    [-1, 10, 'forward'],
    [Number.NaN, 10, 'forward'],
  ])
})

test('a source position is found on the way asked for, clamped into the range', () => {
  expect(footageTimeAtSourcePosition(11.5, footage, 'reverse')).toBe(2.5)
  expect(footageTimeAtSourcePosition(11.5, footage)).toBe(1.5)
  expect(footageTimeAtSourcePosition(9, footage)).toBe(0)
  expect(footageTimeAtSourcePosition(13, footage, 'reverse')).toBe(2)
  expect(footageTimeAtSourcePosition(10, footage, 'reverse')).toBe(0)
})

test('a damaged descriptor has no time', () => {
  const damaged = [
    null,
    { ...footage, cycleFrameCount: 0 },
    { ...footage, forwardFrameCount: 1.5 },
    { ...footage, frameRate: { numerator: 25, denominator: 0 } },
    { ...footage, frameRate: { numerator: -25, denominator: -1 } },
  ]
  for (const descriptor of damaged) expect(sourcePositionAtFootageTime(1, descriptor)).toBeNull()
})

test('frame rates out of reach count as 30', () => {
  const read = (value: unknown) => Object.values(videoFrameRate(value)).join('/')
  expect(['30000/1001', 25, '0/0', '1000/1', 29.97, null].map(read)).toEqual([
    '30000/1001',
    '25/1',
    '30/1',
    '30/1',
    '30/1',
    '30/1',
  ])
})
