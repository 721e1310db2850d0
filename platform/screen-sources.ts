/*
 * Turns the ids of screens and windows into places for the native component to capture, and lists
 * the screens, with thumbnails on request. One function both makes and recognises screen ids, so
 * an id from the listing leads back to its display for as long as that display is there.
 */
import type { DesktopScreen, WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { windowNumberOf } from '#contracts/capture/desktop-windows.ts'
import type { CapturedPlace, ScreenCaptureComponent } from '#native/screen-capture/index.ts'
import type { FindSpot } from './capture-producers.ts'
import type { Displays, ScreenSources } from './shell.ts'

export interface ScreenSourcesOptions {
  readonly component: ScreenCaptureComponent
  /** Address of the screen. */
  readonly display: string
  readonly displays: Displays
  readonly windows: WindowRegistry
}

const screenIdOf = (displayId: number) => `screen:${displayId}:0`

/** Under such a desktop the screen of X programs is black, and only their windows can be seen. */
export const seesScreens = (): boolean => !process.env['WAYLAND_DISPLAY'] && process.env['XDG_SESSION_TYPE'] !== 'wayland'

/** What can be captured from the operator's desk. */
export function openScreenSources({ component, display, displays, windows }: ScreenSourcesOptions) {
  function screenOf(sourceId: string): CapturedPlace | undefined {
    const found = displays.all().find(({ id }) => screenIdOf(id) === sourceId)
    if (!found) return undefined
    const { bounds, scaleFactor } = found
    // Bounds are multiplied by the display's scale factor and rounded to whole pixels: at 1.5, a
    // width of 1280 becomes 1920 and an x of 1281 becomes 1922.
    const pixels = (length: number) => Math.round(length * scaleFactor)
    return { x: pixels(bounds.x), y: pixels(bounds.y), width: pixels(bounds.width), height: pixels(bounds.height) }
  }

  const findSpot: FindSpot = (sourceId, cropTop, aspect) => {
    const window = windowNumberOf(sourceId)
    // A number above zero names a window, which takes its crop and aspect along. Everything else
    // has to match a present display, or the spot is undefined.
    const place = window > 0 ? { window, cropTop, aspect } : screenOf(sourceId)
    return place && { display, place }
  }

  async function thumbnailOf(id: string, width: number): Promise<string> {
    const place = screenOf(id)
    // A failed reading ends as an empty address. Without the catch, one screen's failure would
    // reject the whole listing.
    const png = place && (await component.readThumbnail(display, place, width).catch(() => null))
    return png ? `data:image/png;base64,${Buffer.from(png).toString('base64')}` : ''
  }

  const sources: ScreenSources = Object.freeze({
    windows,
    async screens({ thumbnailWidth = 0 } = {}): Promise<readonly DesktopScreen[]> {
      if (!seesScreens()) return []
      return Promise.all(
        displays.all().map(async ({ id: displayId, label }) => {
          const id = screenIdOf(displayId)
          const thumbnailUrl = thumbnailWidth > 0 ? await thumbnailOf(id, thumbnailWidth) : ''
          return { id, name: label, displayId: String(displayId), thumbnailUrl }
        }),
      )
    },
  })
  return { sources, findSpot }
}
