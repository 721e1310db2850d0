import { codedError } from '#contracts/core/coded-error.ts'
import type { PptxCaptureRuntime } from '#application/capture/pptx-capture-runtime.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { DisplayCapture, PageVideos } from '#platform/shell.ts'
import type { NativeSourceOwner } from '../frame/native-source-owners.ts'

const FIRST_PICTURE_MS = 3500
const LOOK_EVERY_MS = 16
/** So long a source goes on whose first picture came too late: who then presses again would otherwise begin anew each time. */
const ANOTHER_PRESS_MS = 10_000
/** Programs may show a captured window as smoothly as it moves. */
const CAPTURE_RATE = 60
const ENDED_AFTER_MS = 250

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** The pictures of the page's live sources, for programs that read them where they lie. */
export function createCapturePictures(
  videos: PageVideos,
  view: Pick<OutputView, 'getFrameProviderIOSurfaceFrame'>,
): NativeSourceOwner {
  const gone = () => codedError('NATIVE_FRAME_SOURCE_UNAVAILABLE', 'Источник захвата уже закрыт.')

  async function prepare(sourceId: string): Promise<void> {
    for (const deadline = performance.now() + FIRST_PICTURE_MS; performance.now() < deadline; await pause(LOOK_EVERY_MS)) {
      const provider = videos.providerOf(sourceId)
      if (provider === undefined) throw gone()
      if (view.getFrameProviderIOSurfaceFrame(provider).ok) return
    }
    const hold = videos.hold(sourceId)
    setTimeout(() => hold?.release(), ANOTHER_PRESS_MS).unref()
    throw codedError('NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT', 'Источник не передал готовый кадр за отведённое время.')
  }

  return {
    owns: (sourceId) => sourceId.startsWith('renderer-capture:'),
    available: () => true,
    prepare,
    /** Pages show its pictures as they come, however late the first one is. */
    async ensure(sourceId) {
      if (videos.providerOf(sourceId) === undefined) throw gone()
    },
    // The page ends its sources itself.
    async stop() {},
    getFrameProviderHandle: (sourceId) => videos.providerOf(sourceId) ?? null,
    retainForComposition(sourceId) {
      const hold = videos.hold(sourceId)
      if (!hold) throw gone()
      return hold
    },
  }
}

/** Captures a window or a screen for a page. */
export async function captureDisplay(runtime: PptxCaptureRuntime, sourceId: string): Promise<DisplayCapture> {
  const lease = runtime.retainForComposition(sourceId, CAPTURE_RATE)
  try {
    const { frameProvider: provider } = await runtime.prepare(sourceId, CAPTURE_RATE)
    return {
      provider,
      onEnded(listener) {
        const timer = setInterval(() => {
          if (!runtime.hasFailed(sourceId)) return
          clearInterval(timer)
          listener()
        }, ENDED_AFTER_MS).unref()
        return () => clearInterval(timer)
      },
      release: () => void lease.release(),
    }
  } catch (error) {
    await lease.release()
    throw error
  }
}
