/*
 * Drives the pool against played decoders that record the orders they get, so that the tests can
 * count workers and read refusal codes. They follow a decoder from warming through lending to its
 * return, and then the ways in which a start or a reserve can fail.
 */
import { expect, test } from 'vitest'
import { createPlayedDecoders } from './played-decoders.ts'

test('decoders have shown a picture before they are lent, and come back for the next film', async () => {
  const { all, pool } = createPlayedDecoders()
  const workers = pool()
  await workers.start(2)
  expect(all.map(({ orders }) => orders.map(({ type }) => type))).toEqual([
    ['warm', 'park'],
    ['warm', 'park'],
  ])
  const { worker, ready } = workers.acquire()
  expect(ready).toBe(true)
  // One decoder waits and one is lent, and both count towards 2, so nothing is started.
  await workers.start(2)
  expect(all).toHaveLength(2)
  const parking = workers.release(worker)
  // A second release joins the parking that is under way.
  expect(workers.release(worker)).toBe(parking)
  expect(await parking).toBe(true)
  expect(workers.acquire().worker).toBe(worker)
  await workers.dispose()
  expect(workers.diagnostics()).toMatchObject({ workers: 0, closed: true })
  expect(await workers.release(worker)).toBe(false)
})

test('a decoder that shows nothing is ended and never lent', async () => {
  const { pool } = createPlayedDecoders({ refuses: ({ type }) => type === 'warm' })
  const workers = pool()
  await expect(workers.start(1)).rejects.toThrow('REFUSED')
  expect(workers.diagnostics()).toMatchObject({ workers: 0, ready: 0 })
})

test('a reserve waits for decoders that are coming back, and says why it can not be had', async () => {
  const { pool } = createPlayedDecoders()
  const workers = pool(3)
  await workers.start(3)
  const lent = [workers.acquire(), workers.acquire()]
  await expect(workers.ensureReady(2, { minimumWorkers: 3 })).rejects.toMatchObject({ code: 'VIDEO_POOL_RESERVE_CAPACITY' })
  // Not awaited, so that the reserve below finds this decoder still parking and waits for it,
  // since all 3 places are taken.
  void workers.release(lent[0]!.worker)
  expect(await workers.ensureReady(2, { minimumWorkers: 3 })).toMatchObject({ ready: 2, borrowed: 1 })
  await expect(workers.ensureReady(3, { canWarm: () => false })).rejects.toMatchObject({ code: 'VIDEO_POOL_RESERVE_ON_AIR' })
  await expect(workers.ensureReady(4)).rejects.toMatchObject({ code: 'VIDEO_POOL_TARGET_INVALID' })
})
