import type { DisplaySource } from './displays.ts'
import type { Display } from '../shell.ts'

/** The desk of a run without a screen: one display for the operator, one for the audience. */
const DISPLAYS = [
  { id: 1, label: 'Desk', x: 0, y: 0, width: 1920, height: 1080 },
  { id: 2, label: 'Hall', x: 1920, y: 0, width: 1280, height: 720 },
] as const

/** Makes a headless browser believe in the same displays. */
export const SCREEN_SWITCH = `--screen-info=${DISPLAYS.map(
  ({ label, x, y, width, height }) => `{${x},${y} ${width}x${height} label=${label}}`,
).join('')}`

export const headlessDisplays: DisplaySource = {
  list: async () =>
    DISPLAYS.map(({ id, label, ...bounds }): Display => {
      const size = { width: bounds.width, height: bounds.height }
      return { id, label, size, bounds, workArea: bounds, primary: id === 1, scaleFactor: 1, rotation: 0, internal: false }
    }),
  onChange: () => {},
  cursorPosition: async () => undefined,
}
