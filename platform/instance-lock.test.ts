/*
 * Two locks compete for one folder inside one process: the second is refused, its launch reaches
 * the first, and the name is free again after `release`.
 */
import { expect, test } from 'vitest'
import { createInstanceLock, type Launch } from './instance-lock.ts'

test('one holder for a folder, who hears of every refused launch', async () => {
  const folder = `/tmp/lock-${process.pid}`
  const heard: Launch[] = []
  const launch = { argv: ['studio', 'Форум.lyrstudio2'], workingFolder: '/home/anna' }
  const holder = createInstanceLock((refused) => heard.push(refused))
  const other = createInstanceLock(() => undefined)
  expect(holder.request(folder, launch)).toBe(true)
  expect(other.request(folder, launch)).toBe(false)
  // The holder calls its listener before the socket closes, and that close resolves this promise.
  await other.handedOver()
  expect(heard).toEqual([launch])
  expect(other.request(`${folder}-2`, launch)).toBe(true)
  holder.release()
  expect(createInstanceLock(() => undefined).request(folder, launch)).toBe(true)
})
