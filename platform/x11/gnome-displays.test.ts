import { expect, test } from 'vitest'
import { gnomePlaces, type GnomeDisplays } from './gnome-displays.ts'

/** A projector, a laptop at 200 % and a portrait screen beside it, as GNOME tells of them. */
const displays = (layout: number): GnomeDisplays => {
  const monitor = (plug: string, width: number, height: number) =>
    [
      [plug, 'Maker', 'Model', '0x00'],
      [
        ['640x480@60.000', 640, 480, 60, 1, [1], {}],
        [`${width}x${height}@60.000`, width, height, 60, 1, [1, 2], { 'is-current': { data: true } }],
      ],
      {},
    ] as const
  const on = (plug: string) => [[plug, 'Maker', 'Model', '0x00']] as const
  return {
    data: [
      2,
      [monitor('eDP-1', 2560, 1600), monitor('HDMI-1', 1920, 1080), monitor('DP-1', 1920, 1080)],
      [
        [0, 0, 1, 0, false, on('HDMI-1')],
        [1920, 0, 2, 0, true, on('eDP-1')],
        [3200, 0, 1, 1, false, on('DP-1')],
      ],
      { 'layout-mode': { data: layout } },
    ],
  }
}

test('displays lie for X programs where the largest scale puts them, and turned ones stand upright', () => {
  expect(Object.fromEntries(gnomePlaces(displays(1), 8560))).toEqual({
    'HDMI-1': { x: 0, y: 0, width: 3840, height: 2160 },
    'eDP-1': { x: 3840, y: 0, width: 2560, height: 1600 },
    'DP-1': { x: 6400, y: 0, width: 2160, height: 3840 },
  })
})

test('where GNOME counts in pixels or tells of another desktop than X does, X knows it better', () => {
  expect(gnomePlaces(displays(2), 8560).size).toBe(0)
  expect(gnomePlaces(displays(1), 5760).size).toBe(0)
})
