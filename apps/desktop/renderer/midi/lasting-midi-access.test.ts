import { expect, test } from 'vitest'
import { createLastingMidiAccess } from './lasting-midi-access.ts'

test('equal controllers are kept apart, in whatever order the browser names them', async () => {
  const port = (id: string, name = 'nanoKONTROL2 nanoKONTROL2 MIDI 1') => [id, { id, name, type: 'input', manufacturer: 'KORG' }]
  const inputs = new Map()
  const access = await createLastingMidiAccess(async () => ({ inputs }) as never)({})
  const plug = (...ports: readonly (readonly unknown[])[]) => {
    inputs.clear()
    for (const [id, one] of ports) inputs.set(id, one)
    return [...access.inputs.values()].map(({ id }) => id)
  }
  const [first, second, ...rest] = plug(port('left'), port('right'), port('0', 'Midi Through Port-0'))
  expect([first, second === first, rest]).toEqual(['KORG/nanoKONTROL2/input', false, []])
  expect(plug(port('right'))).toEqual([second])
  expect(plug(port('right'), port('left'))).toEqual([second, first])
})
