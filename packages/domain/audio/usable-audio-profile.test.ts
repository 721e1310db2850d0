/*
 * Checks that only damaged entries are removed from a saved profile, and that null passes through
 * unchanged.
 */
import { expect, test } from 'vitest'
import { usableAudioProfile } from './usable-audio-profile.ts'

test('a damaged entry of the saved sound is left out, and the rest stays', () => {
  const saved = {
    version: 2,
    sourceControls: { film: { level: 0.5 }, broken: { level: 'loud' } },
    routes: { air: { deviceId: 'hall' }, 'custom-1': { channels: [0] } },
    streamMix: { master: 0.5 },
  }
  // The saved value has no buses, yet the rebuilt profile carries an empty group for them. Dropped
  // names follow the order of the groups.
  expect(usableAudioProfile(saved)).toEqual({
    profile: {
      version: 2,
      sourceControls: { film: { level: 0.5 } },
      buses: {},
      routes: { air: { deviceId: 'hall' } },
      streamMix: { master: 0.5 },
    },
    dropped: ['sourceControls.broken', 'routes.custom-1'],
  })
  expect(usableAudioProfile(null)).toEqual({ profile: null, dropped: [] })
})
