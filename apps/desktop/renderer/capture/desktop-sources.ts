import { captureSourceOf, type WindowIdentity } from '#contracts/capture/capture-source.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { VideoTracks } from '#platform/frames/video-tracks.ts'
import type { AcquiredCapture, OpenedSource } from './acquired-capture.ts'

/** What the main process knows of a window or screen that it has chosen. */
interface SelectedSource {
  readonly id: string
  readonly windowIdentity?: WindowIdentity
  readonly isStill?: boolean
}

export interface DesktopSourcesOptions {
  readonly mediaDevices: MediaDevices
  /** Absent where the program has no pictures of its own. */
  readonly videos: VideoTracks | undefined
  readonly select: (binding: unknown) => Promise<SelectedSource | null>
  /** Opens a page of the web, or finds it open. */
  readonly openBrowser: (wish: object) => Promise<{ readonly id: string }>
}

const unavailable = (message: string, cause: unknown) => codedError('CAPTURE_SOURCE_UNAVAILABLE', message, { cause })

const UNAVAILABLE_ANSWER = /CAPTURE_SOURCE_(?:UNAVAILABLE|AMBIGUOUS):.*/
const DISPLAY_REFUSALS: readonly string[] = ['NotFoundError', 'NotReadableError', 'AbortError']

/** By what a window of an older project is found: its name begins with that of its program. */
export function windowIdentityOfMaterial({ name, source }: Material): WindowIdentity | null {
  const { captureKind, windowIdentity, ownerName } = captureSourceOf({ source })
  if (captureKind !== 'window') return null
  if (windowIdentity) return windowIdentity
  const prefix = `${ownerName} — `
  const title = name.startsWith(prefix) ? name.slice(prefix.length) : name
  return ownerName ? { bundleId: '', ownerName, title, pid: 0 } : null
}

/** Opens windows, screens and pages of the web. */
export function createDesktopSources({ mediaDevices, videos, select, openBrowser }: DesktopSourcesOptions) {
  const openings = createSerialQueue()

  async function choose(binding: unknown): Promise<SelectedSource | null> {
    try {
      return await select(binding)
    } catch (error) {
      const [known] = UNAVAILABLE_ANSWER.exec(errorMessage(error)) ?? []
      throw known === undefined ? error : unavailable(known, error)
    }
  }

  /** The window of the page that the material wants. It is another one each time the browser starts. */
  async function openPage(material: Material): Promise<string> {
    const { browserUrl: url, browserSlot: slotId } = captureSourceOf(material)
    return (await openBrowser({ url, slotId, reuse: true })).id
  }

  return Object.freeze({
    openPage,
    /** A minimised window is woken, but not to bring it back. */
    async open(material: Material, assertWanted: () => void, retained?: AcquiredCapture): Promise<OpenedSource> {
      const source = captureSourceOf(material)
      const isPage = source.captureKind === 'browser'
      const captureId = isPage ? await openPage(material) : (retained?.captureId ?? source.captureId)
      const windowIdentity = isPage ? null : retained ? retained.windowIdentity : windowIdentityOfMaterial(material)
      const background = retained !== undefined
      // What is selected belongs to the very next capture: nobody may come in between.
      return openings.run(async () => {
        assertWanted()
        const selected = await choose(windowIdentity || background ? { captureId, windowIdentity, background } : captureId)
        assertWanted()
        try {
          const stream = videos
            ? await videos.captureDisplay()
            : await mediaDevices.getDisplayMedia({ video: true, audio: false })
          // A page goes by its slot, not by the title that it has now.
          const identity = isPage ? null : (selected?.windowIdentity ?? windowIdentity)
          return { stream, captureId: selected?.id ?? captureId, windowIdentity: identity }
        } catch (error) {
          if (error instanceof DOMException && DISPLAY_REFUSALS.includes(error.name)) throw unavailable(error.message, error)
          throw error
        }
      })
    },
    /** A window that was minimised since it was opened would show its last picture, which may be an hour old. */
    async wake(material: Material, { captureId, windowIdentity }: AcquiredCapture): Promise<void> {
      // The material goes by the id that its window had when it was added.
      await select({ captureId, windowIdentity, openedFor: captureSourceOf(material).captureId }).catch(() => undefined)
    },
    /** Whether the source of a capture is there, and whether it is a window whose picture stands still. */
    async look({ captureId, windowIdentity, noVideoSignal }: AcquiredCapture) {
      try {
        const found = await select({ captureId, windowIdentity, probe: true })
        return { isThere: found?.id === captureId, isStill: found?.isStill === true }
      } catch (error) {
        if (errorMessage(error).includes('CAPTURE_SOURCE_AMBIGUOUS:')) return { isThere: false, isStill: noVideoSignal }
        throw error
      }
    },
  })
}
