import type { CaptureProducers } from '#contracts/capture/desktop-windows.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { CapturedPlace, Grabber, ScreenCaptureComponent } from '#native/screen-capture/index.ts'

/** Something that can be captured, on the screen of that address. */
export interface CapturedSpot {
  readonly display: string
  readonly place: CapturedPlace
}

/** Nothing when it is gone. Asked again whenever screens may lie elsewhere. */
export type FindSpot = (sourceId: string, cropTop: number, aspect: number) => CapturedSpot | undefined

const SAYS: Readonly<Record<string, string>> = {
  CAPTURE_WINDOW_CLOSED: 'Окно закрыто.',
  SCREEN_CAPTURE_NO_SCREEN: 'Экран недоступен.',
  SCREEN_CAPTURE_UNSUPPORTED: 'Экран не отдаёт изображения.',
}

interface Producer {
  readonly grabber: Grabber
  readonly find: () => CapturedSpot | undefined
}

export function createCaptureProducers(component: ScreenCaptureComponent, findSpot: FindSpot): CaptureProducers {
  const producers = new Map<string, Producer>()

  function open(sourceId: string, fps: number, cropTop: number, aspect: number) {
    const find = () => findSpot(sourceId, cropTop, aspect)
    const now = find()
    if (!now) return { ok: false, message: 'Экран отключён.' }
    try {
      producers.set(sourceId, { find, grabber: component.openGrabber(now.display, now.place, fps) })
      return { ok: true }
    } catch (error) {
      return { ok: false, message: errorMessage(error) }
    }
  }

  return {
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
      for (const { grabber, find } of producers.values()) {
        const now = find()
        if (now) grabber.move(now.place)
      }
    },
  }
}
