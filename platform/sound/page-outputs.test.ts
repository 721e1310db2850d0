import { expect, test, vi } from 'vitest'
import type { PageLink } from '../page/page-link.ts'
import { followPageOutputs } from './page-outputs.ts'
import { BEGIN_BY_NAME, END_BY_NAME } from './sound-messages.ts'

test('a device that is missing is not taken for the usual one', async () => {
  const outputs = ['Default', 'desk', 'desk'].map((label, index) => ({
    kind: 'audiooutput',
    label,
    deviceId: label === 'Default' ? 'default' : `${index}`,
  }))
  vi.stubGlobal('navigator', { mediaDevices: { enumerateDevices: async () => outputs, getUserMedia() {} } })
  const invoke = vi.fn<PageLink['invoke']>(async () => null)
  const { openChannels } = followPageOutputs({ invoke, on: () => () => undefined, send() {} } as unknown as PageLink)
  for (const deviceId of ['default', '2', 'gone']) await openChannels(deviceId, [3, 4])
  expect(invoke.mock.calls.map(([, ...asked]) => asked)).toEqual([
    ['', 0, [3, 4]],
    ['desk', 1, [3, 4]],
  ])
})

test('a microphone that is opened by name leaves outputs to the system, and an output leaves microphones to it', async () => {
  const getUserMedia = async () => ({})
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  const invoke = vi.fn<PageLink['invoke']>(async (channel) => (channel === BEGIN_BY_NAME ? [5, 7] : null))
  const { byName } = followPageOutputs({ invoke, on: () => () => undefined, send() {} } as unknown as PageLink)
  await navigator.mediaDevices.getUserMedia({ audio: { deviceId: 'desk' } })
  await byName(async () => undefined)
  const ends = invoke.mock.calls.filter(([channel]) => channel === END_BY_NAME)
  expect(ends.map(([, ...numbers]) => numbers)).toEqual([
    [0xffff_ffff, 7],
    [5, 0xffff_ffff],
  ])
})

test("a microphone of the system's choice does not open together with one that is opened by name", async () => {
  const answers: (() => void)[] = []
  const getUserMedia = vi.fn((_wish: unknown) => new Promise<void>((resolve) => answers.push(resolve)))
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  followPageOutputs({ invoke: async () => null, on: () => () => undefined, send() {} } as unknown as PageLink)
  const { mediaDevices } = navigator
  const wish = { audio: { deviceId: { exact: 'desk' } } }
  const named = mediaDevices.getUserMedia(wish)
  const usual = mediaDevices.getUserMedia({ audio: { echoCancellation: false } })
  await vi.waitFor(() => expect(getUserMedia).toHaveBeenCalled())
  expect(getUserMedia).toHaveBeenCalledExactlyOnceWith(wish)
  answers[0]!()
  await named
  await vi.waitFor(() => expect(getUserMedia).toHaveBeenCalledTimes(2))
  answers[1]!()
  await usual
})
