/*
 * Checks that saved display choices are matched by name without giving one display out twice.
 */
import { expect, test } from 'vitest'
import { findDevices } from './find-devices.ts'

test('two outputs on displays of the same name get one each, however this machine numbers them', () => {
  const settings = { physicalOutputs: { outputs: [{ displayId: '5' }, { displayId: '7' }] } }
  const displays = ['7', '9'].map((id) => ({ id, name: 'Проектор', primary: false }))
  // "5" takes the first free match, "7"; the saved "7" then finds that one taken and gets "9".
  expect(findDevices(settings, { 5: 'Проектор', 7: 'Проектор' }, { displays, sounds: [] })).toEqual({
    settings: { physicalOutputs: { outputs: [{ displayId: '7' }, { displayId: '9' }] } },
    missing: [],
  })
})
