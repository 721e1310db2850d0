import { expect, test } from 'vitest'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import { createPacketCredit } from './packet-credit.ts'

function sentUntilFull(destination: EncodedDestination, fps: number, size: number, waiting = 0): number {
  const credit = createPacketCredit(destination, fps)
  let sent = 0
  for (; credit.allows(waiting); sent++) credit.send(size)
  return sent
}

test('a recording may fall behind by seconds, a stream hardly at all', () => {
  expect(sentUntilFull('stream', 60, 1)).toBe(4)
  expect(sentUntilFull('stream', 60, 1, 3)).toBe(1)
  expect([25, 30, 60].map((fps) => sentUntilFull('record', fps, 1))).toEqual([63, 75, 150])
  expect(sentUntilFull('record', 60, 1024 * 1024)).toBe(8)
})

test('what was sent is waited for as long as answers come', async () => {
  const credit = createPacketCredit('stream', 30)
  credit.send(5)
  credit.send(5)
  setTimeout(() => credit.acknowledge(5), 0)
  expect(await credit.settle(50)).toBe(false)
  expect(credit.counts()).toEqual({ inFlight: 1, acknowledged: 1 })
  credit.acknowledge(5)
  expect(await credit.settle(50)).toBe(true)
})
