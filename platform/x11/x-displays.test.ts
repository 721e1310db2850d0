import { expect, test } from 'vitest'
import { monitorName } from './x-displays.ts'

test('reads the name of a monitor from its identification', () => {
  const identification = Buffer.alloc(128)
  identification.set([0, 0, 0, 0xff], 54)
  identification.set([0, 0, 0, 0xfc, 0], 72)
  identification.write('DELL U2720Q\n ', 77, 'latin1')
  expect(monitorName(identification)).toBe('DELL U2720Q')
  expect(monitorName(Buffer.alloc(0))).toBeUndefined()
})
