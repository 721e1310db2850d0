import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { createMacPermissionStatus } from './mac-permission-status.ts'
import { createPermissionHistory } from './permission-history.ts'

const history = (stored: unknown, identity?: string) => {
  const write = vi.fn(async () => {})
  return { write, ...createPermissionHistory({ store: { read: async () => stored, write }, identity, onError: () => {} }) }
}

test('grants are remembered for this build only, and refusals of what was never granted are not news', async () => {
  const stored = { audio: true, automation: false, identity: 'build-1' }
  expect(await history(stored, 'build-1').has('audio')).toBe(true)
  const next = history(stored, 'build-2')
  expect(await next.has('audio')).toBe(false)
  await next.record('audio', false)
  expect(next.write).not.toHaveBeenCalled()
  await next.record('automation', true)
  expect(next.write).toHaveBeenCalledWith('macPermissions', { audio: false, automation: true, identity: 'build-2' })
  const nameless = history(stored)
  await nameless.record('audio', true)
  expect(nameless.write).not.toHaveBeenCalled()
})

test.each([
  { screen: 'granted', failure: undefined, audio: 'granted', probes: 0, remembered: [] },
  { screen: 'denied', failure: undefined, audio: 'granted', probes: 1, remembered: [true] },
  { screen: 'denied', failure: 'SCREEN_AUDIO_TAP_FAILED', audio: 'missing', probes: 1, remembered: [false] },
  { screen: 'denied', failure: 'TIMEOUT', audio: 'unverified', probes: 1, remembered: [] },
])('sound capture with screen $screen and failure $failure is $audio', async ({ screen, failure, audio, probes, remembered }) => {
  const probeAudio = vi.fn(async () => {
    if (failure) throw codedError(failure, 'no')
  })
  const told: boolean[] = []
  const status = createMacPermissionStatus({
    readSystem: () => ({ accessibility: 'granted', screen, microphone: 'granted', camera: 'granted' }),
    refreshAutomation: async () => 'unavailable',
    wasAudioGranted: async () => false,
    rememberAudio: async (granted) => void told.push(granted),
    probeAudio,
    onAudioError: () => {},
  })
  expect(await Promise.all([status.requestAudio(), status.requestAudio()])).toEqual([audio, audio])
  expect(probeAudio).toHaveBeenCalledTimes(probes)
  expect(told).toEqual(remembered)
  expect(await status.read()).toMatchObject({ audio, automation: 'unavailable' })
})
