/*
 * Puts four kinds of device listing, one of which never settles, under a limit of 20 ms and
 * expects the list itself or an empty one.
 */
import { expect, test } from 'vitest'
import { conferenceDevices } from './conference-devices.ts'

const devices = [{ id: 'default', label: 'Speakers' }]

test.each([
  ['a list', async () => devices, devices],
  ['a failure', () => Promise.reject(new Error('busy')), []],
  ['something else', async () => null as never, []],
  ['no answer', () => new Promise<never>(() => {}), []],
])('%s becomes a list', async (_, listOutputDevices, expected) => {
  expect(await conferenceDevices({ listOutputDevices }, 20)).toEqual(expected)
})
