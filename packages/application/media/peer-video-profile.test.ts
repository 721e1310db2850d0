import { expect, test, vi } from 'vitest'
import { createPeerVideoProfile, type PeerVideoProfileOptions } from './peer-video-profile.ts'

const profile = (width: number) => ({ width, height: 1080, fps: 60, videoBitrateKbps: 6000 })
const row = { enabled: true, endpointConfigured: true, secretConfigured: true }

const peerOf = (options: Partial<PeerVideoProfileOptions>) =>
  createPeerVideoProfile({
    recording: () => undefined,
    stream: () => undefined,
    savedRecording: async () => profile(1),
    savedStream: async () => ({ profile: profile(2), destinations: [{ ...row, enabled: false }, row] }),
    ...options,
  })

test.each([
  ['stream', {}, 1],
  ['stream', { recording: () => ({ state: 'finalizing', profile: profile(3) }) }, 3],
  ['stream', { recording: () => ({ state: 'completed', profile: profile(3) }) }, 1],
  ['record', {}, 2],
  ['record', { stream: () => ({ state: 'reconnecting', profile: profile(3) }) }, 3],
  ['record', { stream: () => ({ state: 'stopped', profile: profile(3) }) }, 2],
  [
    'record',
    { savedStream: async () => ({ profile: profile(2), destinations: [{ ...row, secretConfigured: false }] }) },
    undefined,
  ],
] as const)('beside a %s, %o', async (destination, options, width) => {
  expect((await peerOf(options)(destination))?.width).toBe(width)
})

test('damaged settings count as no other output', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const savedStream = () => Promise.reject(Object.assign(new Error('x'), { code: 'STREAM_SETTINGS_CORRUPT' }))
  expect(await peerOf({ savedStream })('record')).toBeUndefined()
  expect(log).toHaveBeenCalledWith('[LYR2 PEER OUTPUT PROFILE UNAVAILABLE]', 'STREAM_SETTINGS_CORRUPT')
  log.mockRestore()
})
