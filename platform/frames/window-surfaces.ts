import type { PageFrames, PageSurface } from '#native/page-frames/index.ts'
import type { Channels, Page, Rectangle, StudioWindow, SurfaceResult, WindowSurfaces } from '../shell.ts'
import { FrameChannel, type SurfaceOrder, type SurfaceSize } from './frame-messages.ts'
import type { PageFiles } from './page-files.ts'

export interface WindowSurfacesOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly files: PageFiles
  readonly frames: Pick<PageFrames, 'openSurface'>
  readonly windows: () => readonly StudioWindow[]
}

interface Surface {
  readonly page: Page
  readonly end: () => void
  bounds: Rectangle
  provider: string
  transform: Readonly<Record<string, unknown>>
  framesPerSecond: number
  occlusions: readonly Rectangle[]
  visible: boolean
  /** Pixels of the screen, as the page measured them. */
  size: { readonly width: number; readonly height: number }
  native?: PageSurface
}

const MOST_OCCLUSIONS = 64
const DONE: SurfaceResult = Object.freeze({ ok: true })
const refused = (message: string): SurfaceResult => ({ ok: false, message })

/** Lengths of a window in those of its page, which may be zoomed. */
function inPage({ x, y, width, height }: Rectangle, page: Page): Rectangle {
  const zoom = page.zoomFactor()
  return { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }
}

/**
 * Providers shown in windows. The page holds a canvas in each surface's place; native code paints it in the right size, and
 * nothing of that passes this process's own thread.
 */
export function createWindowSurfaces({ channels, files, frames, windows }: WindowSurfacesOptions): WindowSurfaces {
  const surfaces = new Map<string, Surface>()

  function sendPlace(id: string, { page, bounds, visible, occlusions }: Surface): void {
    const order: SurfaceOrder = {
      id,
      bounds: inPage(bounds, page),
      visible,
      occlusions: occlusions.map((hole) => inPage(hole, page)),
    }
    page.send(FrameChannel.Surface, order)
  }

  function sendPicture({ native, provider, transform, framesPerSecond, visible, size }: Surface): void {
    native?.show(provider, { ...(visible ? size : { width: 0, height: 0 }), transform, framesPerSecond })
  }

  function create(id: string, page: Page, place: Pick<Surface, 'bounds' | 'provider'>): Surface {
    const surface: Surface = {
      page,
      ...place,
      transform: {},
      framesPerSecond: 60,
      occlusions: [],
      visible: true,
      size: { width: 0, height: 0 },
      end() {
        silence()
        unfollow()
        surface.native?.close()
        page.send(FrameChannel.SurfaceRemoved, id)
      },
    }
    surfaces.set(id, surface)
    // The file may be there already, from a surface of this name that was removed before it showed anything.
    const unfollow = files.follow(page, id, (path) => {
      surface.native?.close()
      surface.native = frames.openSurface(path, () => page.send(FrameChannel.SurfaceStirred, id))
      sendPicture(surface)
    })
    const silence = page.on('destroyed', () => remove(id))
    return surface
  }

  function remove(id: string): SurfaceResult {
    const surface = surfaces.get(id)
    surfaces.delete(id)
    surface?.end()
    return DONE
  }

  function change(id: string, apply: (surface: Surface) => void): SurfaceResult {
    const surface = surfaces.get(id)
    if (!surface) return refused(`There is no surface "${id}".`)
    apply(surface)
    return DONE
  }

  channels.on(FrameChannel.Surface, ({ page }, payload) => {
    const { id, width, height } = payload as SurfaceSize
    const surface = surfaces.get(id)
    if (surface?.page !== page) return
    surface.size = { width, height }
    sendPicture(surface)
  })
  // The page has loaded, maybe anew.
  channels.on(FrameChannel.SurfacesWanted, ({ page }) => {
    for (const [id, surface] of surfaces) if (surface.page === page) sendPlace(id, surface)
  })

  return Object.freeze({
    bindFrameProviderSurface(id, windowHandle, { viewport, ...bounds }, provider) {
      const window = windows().find((one) => one.nativeHandle() === windowHandle)
      if (!window) return refused('There is no such window.')
      const known = surfaces.get(id)
      if (known && known.page !== window.page) remove(id)
      const surface = surfaces.get(id) ?? create(id, window.page, { bounds, provider })
      Object.assign(surface, { bounds, provider })
      sendPlace(id, surface)
      sendPicture(surface)
      const content = window.contentBounds()
      const localGeometryAligned =
        !viewport || (Math.abs(viewport.width - content.width) <= 1 && Math.abs(viewport.height - content.height) <= 1)
      return { ok: true, localGeometryAligned }
    },
    setFrameProviderSurfaceTransform: (id, { videoRenderFps = 60, ...transform }) =>
      change(id, (surface) => {
        surface.transform = transform
        surface.framesPerSecond = videoRenderFps
        sendPicture(surface)
      }),
    setKeyedNativeSurfaceOcclusions: (id, occlusions) =>
      change(id, (surface) => {
        surface.occlusions = occlusions.slice(0, MOST_OCCLUSIONS)
        sendPlace(id, surface)
      }),
    setKeyedNativeSurfaceVisible: (id, visible) =>
      change(id, (surface) => {
        surface.visible = visible
        sendPlace(id, surface)
        sendPicture(surface)
      }),
    removeKeyedNativeSurface: remove,
    getNativeSurfaceDiagnostics(id) {
      const surface = surfaces.get(id)
      return surface ? { bound: true, visible: surface.visible, size: surface.size, painted: surface.native?.painted() ?? 0 } : {}
    },
  } satisfies WindowSurfaces)
}
