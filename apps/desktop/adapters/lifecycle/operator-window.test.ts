import { expect, test } from 'vitest'
import type { Display, Rectangle, StudioWindow } from '#platform/shell.ts'
import { installOperatorWindowRules } from './operator-window.ts'

const [LAPTOP, HALL, OWN] = [1, 2, 3]

/** The hall's display moves to where the laptop's was and becomes the main one, as desktops do it. */
test.each([
  {
    after: 'with a second monitor of his own',
    left: [HALL, OWN],
    onAir: [HALL],
    place: { x: 1280, y: 0, width: 1280, height: 720 },
  },
  { after: 'with nothing but the hall on air', left: [HALL], onAir: [HALL], place: { x: 0, y: 0, width: 1920, height: 1080 } },
  { after: 'and goes off air', left: [HALL], onAir: [], place: { x: 0, y: 0, width: 1280, height: 720 } },
])('the desk of an operator who closes his laptop $after', ({ left, onAir, place }) => {
  let bounds: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 }
  const displayOf = (id: number, x: number, width = 1280, height = 720) => {
    const area = { x, y: 0, width, height }
    return { id, bounds: area, workArea: area } as Display
  }
  let all = [displayOf(LAPTOP, 0, 1920, 1080), displayOf(HALL, 1920), displayOf(OWN, 3200)]
  const listeners: ((display: Display) => void)[] = []
  const rules = installOperatorWindowRules({
    window: {
      bounds: () => bounds,
      setBounds: (next: Rectangle) => (bounds = next),
      isDestroyed: () => false,
      isFullScreen: () => false,
      on: () => () => {},
    } as unknown as StudioWindow,
    displays: {
      all: () => all,
      primary: () => all[0]!,
      matching: ({ x }) => all.find((display) => display.bounds.x === x)!,
      cursorPosition: async () => undefined,
      on: (_, listener) => {
        listeners.push(listener)
        return () => {}
      },
    },
    log: () => {},
  })
  rules.leaveDisplays([])
  rules.leaveDisplays([String(HALL)])
  all = left.map((id, index) => displayOf(id, index * 1280))
  for (const listener of listeners) listener(all[0]!)
  rules.leaveDisplays(onAir.map(String))
  expect(bounds).toEqual(place)
})
