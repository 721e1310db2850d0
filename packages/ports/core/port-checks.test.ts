import { expect, test } from 'vitest'
import * as ports from './port-checks.ts'

const call = () => {}

test.each([
  [
    ports.assertDisplayOutputPort,
    { listDisplays: call, prepare: call, commit: call, present: call, setCover: true },
    'DISPLAY_OUTPUT_PORT_SETCOVER_REQUIRED',
  ],
  [ports.assertDisplayOutputPort, { listDisplays: call, prepare: call, commit: call }, 'DISPLAY_OUTPUT_PORT_PRESENT_REQUIRED'],
  [ports.assertProjectDialogPort, { openProject: call }, 'ProjectDialogPort должен реализовывать openProject() и saveProject().'],
  [
    ports.assertMidiBackendPort,
    { start: call, snapshot: call, claim: call, release: call, subscribeDevices: call },
    'MidiBackend должен реализовать subscribeMessages().',
  ],
  [ports.assertProjectRepository, null, 'ProjectRepository должен реализовать read().'],
  [ports.assertStreamSecretStorePort, undefined, 'STREAM_SECRET_STORE_PUBLICSTATE_REQUIRED'],
])('the first missing method is named: %#', (check, port: unknown, message) => {
  expect(() => check(port)).toThrow(new TypeError(message))
})

test('a complete collaborator is given back itself', () => {
  const resolver = { resolve: call }
  expect(ports.assertSceneSourceResolver(resolver)).toBe(resolver)
})
