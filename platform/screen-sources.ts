import type { CaptureProducers, DesktopScreen, WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { windowNumberOf } from '#contracts/capture/desktop-windows.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { loadScreenCapture, type CapturedPlace, type Grabber, type ScreenCaptureComponent } from '#native/screen-capture/index.ts'
import type { Displays, ScreenSources } from './shell.ts'

export interface ScreenSourcesOptions {
  /** Address of the screen. */
  readonly display: string
  readonly displays: Displays
  readonly windows: WindowRegistry
}

const screenIdOf = (displayId: number) => `screen:${displayId}:0`

const SAYS: Readonly<Record<string, string>> = {
  CAPTURE_WINDOW_CLOSED: 'Окно закрыто.',
  SCREEN_CAPTURE_NO_SCREEN: 'Экран недоступен.',
  SCREEN_CAPTURE_UNSUPPORTED: 'Экран не отдаёт изображения.',
}

interface Producer {
  readonly grabber: Grabber
  readonly place: () => CapturedPlace | undefined
}

/** Under such a desktop the screen of X programs is black, and only their windows can be seen. */
const seesScreens = (): boolean => !process.env['WAYLAND_DISPLAY'] && process.env['XDG_SESSION_TYPE'] !== 'wayland'

function createProducers({ display, displays }: ScreenSourcesOptions, component: ScreenCaptureComponent) {
  const producers = new Map<string, Producer>()

  function screenOf(sourceId: string): CapturedPlace | undefined {
    const found = displays.all().find(({ id }) => screenIdOf(id) === sourceId)
    if (!found) return undefined
    const { bounds, scaleFactor } = found
    const pixels = (length: number) => Math.round(length * scaleFactor)
    return { x: pixels(bounds.x), y: pixels(bounds.y), width: pixels(bounds.width), height: pixels(bounds.height) }
  }

  function open(sourceId: string, fps: number, cropTop: number, aspect: number) {
    const window = windowNumberOf(sourceId)
    const place = () => (window > 0 ? { window, cropTop, aspect } : screenOf(sourceId))
    const now = place()
    if (!now) return { ok: false, message: 'Экран отключён.' }
    try {
      producers.set(sourceId, { place, grabber: component.openGrabber(display, now, fps) })
      return { ok: true }
    } catch (error) {
      return { ok: false, message: errorMessage(error) }
    }
  }

  const api: CaptureProducers = {
    ensureProducer: (sourceId, fps, _format, cropTop, aspect) =>
      producers.has(sourceId) ? { ok: true } : open(sourceId, fps, cropTop, aspect),
    setProducerFps: (sourceId, fps) => producers.get(sourceId)?.grabber.setFrameRate(fps),
    status(sourceId) {
      const { frames, failure } = producers.get(sourceId)?.grabber.status() ?? { frames: 0 }
      const message = failure === undefined ? undefined : (SAYS[failure] ?? failure)
      return { ready: frames > 0, frames, failed: message !== undefined, ...(message !== undefined && { message }) }
    },
    getFrameProviderHandle: (sourceId) => producers.get(sourceId)?.grabber.handle ?? null,
    stopProducer(sourceId) {
      producers.get(sourceId)?.grabber.close()
      producers.delete(sourceId)
    },
    refreshGeometry() {
      for (const { grabber, place } of producers.values()) {
        const now = place()
        if (now) grabber.move(now)
      }
    },
  }
  return { api, screenOf }
}

/** What can be captured from this screen. Nothing where the native component is missing. */
export function openScreenSources(options: ScreenSourcesOptions): ScreenSources | undefined {
  const { display, displays, windows } = options
  let component: ScreenCaptureComponent
  try {
    component = loadScreenCapture()
  } catch (error) {
    console.warn(`[LYR2 SCREEN CAPTURE] ${errorMessage(error)}`)
    return undefined
  }
  const { api: producers, screenOf } = createProducers(options, component)

  async function thumbnailOf(id: string, width: number): Promise<string> {
    const place = screenOf(id)
    const png = place && (await component.readThumbnail(display, place, width).catch(() => null))
    return png ? `data:image/png;base64,${Buffer.from(png).toString('base64')}` : ''
  }

  return Object.freeze({
    windows,
    producers,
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
}
