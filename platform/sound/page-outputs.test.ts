import { expect, test, vi } from 'vitest'
import type { PageLink } from '../page/page-link.ts'
import { followPageOutputs } from './page-outputs.ts'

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
