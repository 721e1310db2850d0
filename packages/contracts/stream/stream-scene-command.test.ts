import { expect, test } from 'vitest'
import { streamFrameMaterialId } from './stream-frame-material-id.ts'
import { validateStreamSceneCommand } from './stream-scene-command.ts'

const assign = { type: 'stream.scene.preview.assign.v1' }

test.each([
  { ...assign, mode: 'mirror' },
  { ...assign, mode: 'custom', materialId: 'm' },
  { ...assign, mode: 'mix', mixId: 'physical-2' },
  { type: 'stream.scene.take.v1' },
])('%j passes', (command) => {
  const valid = validateStreamSceneCommand(command)
  expect(valid).toStrictEqual(command)
  expect(Object.isFrozen(valid)).toBe(true)
})

test.each([
  [null, 'STREAM_SCENE_COMMAND_INVALID'],
  [{ type: 'stream.scene.fly.v1' }, 'STREAM_SCENE_COMMAND_INVALID'],
  [assign, 'STREAM_SCENE_MODE_INVALID'],
  [{ ...assign, mode: 'mix', mixId: 'physical-3' }, 'STREAM_SCENE_MIX_REQUIRED'],
  [{ ...assign, mode: 'custom' }, 'STREAM_SCENE_MATERIAL_REQUIRED'],
])('%j is refused', (command, code) => {
  expect(() => validateStreamSceneCommand(command)).toThrow(new Error(code))
})

test('each stage names its picture', () => {
  expect(streamFrameMaterialId({ mode: 'mirror', materialId: 'm' })).toBe('stream-mirror')
  expect(streamFrameMaterialId({ mode: 'mix', mixId: 'physical-3' })).toBe('stream-mix:physical-3')
  expect(streamFrameMaterialId({ mode: 'custom', materialId: 'm' })).toBe('m')
  expect(streamFrameMaterialId({ mode: 'custom' })).toBeNull()
  expect(() => streamFrameMaterialId({ mode: 'mix' })).toThrow('STREAM_SCENE_MIX_REQUIRED')
})
