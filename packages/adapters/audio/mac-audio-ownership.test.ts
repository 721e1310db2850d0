import { expect, test, vi } from 'vitest'
import { createMacAudioOwnership, parseAudioOwnership } from './mac-audio-ownership.ts'

const printed = (id: string, bundle: string) => `pid/10 = {
	pid = 10
	resource coalition = {
		ID = ${id}
		type = resource
		bundle ID = ${bundle}
	}
	jetsam coalition = {
		ID = 9
		bundle ID = other
	}
}`

test.each([
  [printed('77', 'com.apple.Safari'), { id: '77', bundleId: 'com.apple.Safari' }],
  [printed('x', 'com.apple.Safari'), null],
  [printed('77', 'a b'), null],
  ['', null],
])('reads the owner out of %j', (text, owner) => expect(parseAudioOwnership(text)).toEqual(owner))

test('web content is looked up once while its owner is known, and again after a second when it is not', async () => {
  let time = 0
  const print = vi.fn(async (pid: number) => (pid === 10 ? printed('7', 'safari') : ''))
  const { annotate, owner } = createMacAudioOwnership({ print, now: () => time })
  const row = { startedAt: 'a', bundleId: '', parentPid: 1, ancestors: [], executable: '/x/XPCServices/y' }
  const rows = [
    { ...row, pid: 10, name: 'com.apple.WebKit.GPU' },
    { ...row, pid: 11, name: 'com.apple.WebKit.GPU' },
    { ...row, pid: 12, name: 'Player' },
  ]
  expect(await annotate(rows)).toEqual([{ ...rows[0], ownerCoalitionId: '7', ownerBundleId: 'safari' }, rows[1], rows[2]])
  await annotate(rows)
  expect(print).toHaveBeenCalledTimes(2)
  time = 1000
  await annotate(rows)
  expect(print).toHaveBeenCalledTimes(3)
  await owner(10, { fresh: true })
  expect(print).toHaveBeenCalledTimes(4)
  expect(await owner(1)).toBe(null)
})
