import { expect, test } from 'vitest'
import type { Display } from '../shell.ts'
import { monitorName, nameApart, repeatsDesk, workAreas } from './x-displays.ts'

test('reads the name of a monitor from its identification', () => {
  const identification = Buffer.alloc(128)
  identification.set([0, 0, 0, 0xff], 54)
  identification.set([0, 0, 0, 0xfc, 0], 72)
  identification.write('DELL U2720Q\n ', 77, 'latin1')
  expect(monitorName(identification)).toBe('DELL U2720Q')
  expect(monitorName(Buffer.alloc(0))).toBeUndefined()
})

test('monitors of one make say which plug they are on', () => {
  const display = (label: string) => ({ label }) as Display
  const named = nameApart([
    { display: display('DELL U2720Q'), plug: 'HDMI-1' },
    { display: display('EPSON PJ'), plug: 'DP-1' },
    { display: display('DELL U2720Q'), plug: 'HDMI-2' },
  ])
  expect(named.map(({ label }) => label)).toEqual(['DELL U2720Q (HDMI-1)', 'EPSON PJ', 'DELL U2720Q (HDMI-2)'])
})

const at = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const [LAPTOP, LARGE] = [at(0, 0, 1366, 768), at(1366, 0, 1920, 1080)]

test.each([
  ['one display', [LARGE], at(1366, 30, 1920, 1010), [at(1366, 30, 1920, 1010)]],
  ['a panel below the smaller of two', [LAPTOP, LARGE], at(0, 0, 3286, 741), [at(0, 0, 1366, 741), LARGE]],
  ['a panel below the larger of two', [LAPTOP, LARGE], at(0, 0, 3286, 1053), [LAPTOP, at(1366, 0, 1920, 1053)]],
  ['a display that is new to the desktop', [LAPTOP, LARGE], at(0, 0, 1366, 741), [at(0, 0, 1366, 741), LARGE]],
])('panels take nothing from the neighbours: %s', (_, displays, free, expected) => {
  expect(workAreas(displays, free)).toEqual(expected)
})

test('a projector beside the desk is no copy of it', () => {
  const at = (id: number, x: number, rest = {}) => ({ id, bounds: { x, y: 0 }, ...rest }) as Display
  const displays = [at(1, 0, { primary: true }), at(2, 0), at(3, 1920), at(4, 1920, { internal: true })]
  expect(displays.filter((display) => repeatsDesk(display, displays)).map(({ id }) => id)).toEqual([2])
})
