/*
 * Pins down how stream commands are completed and refused. Destinations are first normalized on
 * their own; then whole commands go through the validator, which must answer a frozen copy with
 * the missing parts filled in, or throw an error whose message is the bare code.
 */
import { expect, test } from 'vitest'
import { validateStreamCommand } from './stream-command.ts'
import { normalizeStreamDestinations } from './stream-destinations.ts'
import { normalizeStreamProfile } from './stream-profile.ts'

// Only `false` disables, so the 0 of 'c' counts as enabled. The disabled 'b' may keep an http
// address. Default names count positions, not unnamed entries: 'c' is third and gets 3. The unread
// `key` is dropped.
test('destinations are completed in their order', () => {
  const list = [
    { id: ' a ', endpoint: ' RTMPS://host/app ', key: 'secret' },
    { id: 'b', name: 'Main', enabled: false, endpoint: 'http://host', secretRef: 's' },
    { id: 'c', enabled: 0, endpoint: 'rtmp://host' },
  ]
  expect(normalizeStreamDestinations(list)).toStrictEqual([
    { id: 'a', name: 'Площадка 1', enabled: true, endpoint: 'RTMPS://host/app', secretRef: '' },
    { id: 'b', name: 'Main', enabled: false, endpoint: 'http://host', secretRef: 's' },
    { id: 'c', name: 'Площадка 3', enabled: true, endpoint: 'rtmp://host', secretRef: '' },
  ])
})

// The second value holds the fields that the validator adds. A start without a presentation gains
// no undefined key for it.
test.each([
  [
    { type: 'stream.configure.v1', commandId: 'c' },
    { profile: normalizeStreamProfile(), destinations: [] },
  ],
  [{ type: 'stream.destinations.update.v1' }, { destinations: [] }],
  [{ type: 'stream.start.v1', programRevision: 3, more: null }, {}],
  [{ type: 'stream.stop.v1' }, {}],
])('%j passes', (command, additions) => {
  const valid = validateStreamCommand(command)
  expect(valid).toStrictEqual({ ...command, ...additions })
  expect(Object.isFrozen(valid)).toBe(true)
})

// The profile is read before the destinations, so fps 1 is reported first. Ids are compared
// trimmed, and a disabled entry still occupies its id: ' a' collides with 'a'.
test.each([
  [undefined, 'STREAM_COMMAND_TYPE_INVALID'],
  [{ type: 'valueOf' }, 'STREAM_COMMAND_TYPE_INVALID'],
  [{ type: 'stream.configure.v1', profile: null }, 'STREAM_WIDTH_INVALID'],
  [{ type: 'stream.configure.v1', profile: { fps: 1 }, destinations: {} }, 'STREAM_FPS_INVALID'],
  [{ type: 'stream.configure.v1', destinations: {} }, 'STREAM_DESTINATIONS_INVALID'],
  [{ type: 'stream.destinations.update.v1', destinations: [null] }, 'STREAM_DESTINATION_ID_INVALID'],
  [
    { type: 'stream.destinations.update.v1', destinations: [{ id: 'a', enabled: false }, { id: ' a' }] },
    'STREAM_DESTINATION_ID_INVALID',
  ],
  [
    { type: 'stream.destinations.update.v1', destinations: [{ id: 'a', endpoint: 'https://host' }] },
    'STREAM_DESTINATION_ENDPOINT_INVALID',
  ],
])('%j is refused', (command, code) => {
  expect(() => validateStreamCommand(command)).toThrow(new Error(code))
})
