import { expect, test } from 'vitest'
import { loadFrameTransport } from './index.ts'

test('who follows something that is no provider hears of it at once', () => {
  expect(() => loadFrameTransport().follow('nobody', () => {})).toThrow('FRAME_PROVIDER_HANDLE_INVALID')
})
