import type { PageLink } from '../page/page-link.ts'
import { strideOf, type PictureSize } from './exchange-file.ts'
import { type FileNotice, FrameChannel, type VideoNotice, type VideoWish } from './frame-messages.ts'

/** A video of this page that native code may have. */
export interface VideoOffer {
  /** Whatever it shows until then stays when there is no track. Pictures of another size than the expected one are left out. */
  follow(track: MediaStreamTrack | null, expectedSize?: PictureSize | null): void
  end(): void
}

export interface VideoTracks {
  /** A stream of what the main process has chosen, like the browser's own capture of a display, and refused like it. */
  captureDisplay(): Promise<MediaStream>
  /** Lets native code have a video under this name. `onLost`: its pictures don't arrive there any more until it is followed anew. */
  offer(name: string, onLost: () => void): VideoOffer
}

/** Room for a whole screen; larger pictures come smaller. */
const CAPTURED_BYTES = 3840 * 2160 * 4
/** Room for most cameras. Those for documents may give more than any screen. */
const CAMERA_BYTES = 4096 * 2304 * 4
/** A processor holds two pictures at most, so that none is old. */
const NEWEST = { maxBufferSize: 2 }

function bytesOf(track: MediaStreamTrack | null): number {
  const { width = 0, height = 0 } = track?.getSettings() ?? {}
  return Math.max(CAMERA_BYTES, strideOf(width) * height)
}

const newMark = () => crypto.randomUUID().replaceAll('-', '')

function startWorker(name: string, address: URL, first: { readonly message: object; readonly transfer: Transferable[] }) {
  const worker = new Worker(address, { type: 'module', name })
  const ready = new Promise<void>((resolve, reject) => {
    worker.onmessage = () => resolve()
    worker.onerror = ({ message }) => reject(new DOMException(message, 'AbortError'))
  })
  worker.postMessage(first.message, first.transfer)
  return { worker, ready }
}

/** The videos that go between this page and native code. */
export function openVideoTracks(link: PageLink): VideoTracks {
  /** The captures behind this page's own tracks, whose pictures lie in native code already. */
  const captured = new WeakMap<MediaStreamTrack, string>()
  const ends = new Map<string, () => void>()
  link.on(FrameChannel.CaptureEnded, (id) => ends.get(String(id))?.())

  async function captureDisplay(): Promise<MediaStream> {
    const id = newMark()
    const track = new MediaStreamTrackGenerator({ kind: 'video' })
    const { writable } = track
    const { worker, ready } = startWorker('captured display', new URL('./captured-display-worker.js', import.meta.url), {
      message: { mark: id, slotBytes: CAPTURED_BYTES, writable },
      transfer: [writable],
    })
    try {
      await ready
      link.send(FrameChannel.File, { mark: id, road: id } satisfies FileNotice)
      const isThere = await link.invoke(FrameChannel.Capture, id)
      if (isThere !== true) throw new DOMException('Requested display not found', 'NotFoundError')
    } catch (error) {
      worker.terminate()
      track.stop()
      throw error
    }
    // Closing the way into the track ends it, which its owner is told of.
    ends.set(id, () => {
      ends.delete(id)
      worker.postMessage(null)
    })
    const { stop } = track
    track.stop = () => {
      stop.call(track)
      if (!ends.delete(id)) return
      worker.terminate()
      link.send(FrameChannel.CaptureEnded, id)
    }
    captured.set(track, id)
    return new MediaStream([track])
  }

  /* ------------------------------------------------------------ videos for native code */

  const wishes = new Map<string, (wanted: boolean) => void>()
  link.on(FrameChannel.Video, (payload) => {
    const { name, wanted } = payload as VideoWish
    wishes.get(name)?.(wanted)
  })

  function offer(name: string, onLost: () => void): VideoOffer {
    let track: MediaStreamTrack | null = null
    let expectedSize: PictureSize | null = null
    let isWanted = false
    let reading: MediaStreamTrack | undefined
    let worker: Worker | undefined
    let slotBytes = 0
    const tell = (notice: Omit<VideoNotice, 'name'>) => link.send(FrameChannel.Video, { name, ...notice } satisfies VideoNotice)

    function rest(): void {
      reading?.stop()
      reading = undefined
      worker?.terminate()
      worker = undefined
    }

    /** Hands the worker what it reads from now on. The page's own thread never sees a picture. */
    function read(): void {
      if (!worker) return
      const former = reading
      // A track of its own: the one that is followed may be stopped by others, and read by them.
      reading = track?.readyState === 'live' ? track.clone() : undefined
      const readable = reading ? new MediaStreamTrackProcessor({ track: reading, ...NEWEST }).readable : null
      worker.postMessage({ readable, expectedSize }, readable ? [readable] : [])
      former?.stop()
    }

    function work(wanted: boolean): void {
      isWanted = wanted
      if (!wanted || (track && captured.has(track))) return rest()
      if (worker && bytesOf(track) <= slotBytes) return read()
      rest()
      slotBytes = bytesOf(track)
      const mark = newMark()
      const started = startWorker(`video ${name}`, new URL('./offered-video-worker.js', import.meta.url), {
        message: { mark, slotBytes },
        transfer: [],
      })
      worker = started.worker
      worker.addEventListener('error', () => {
        if (worker !== started.worker) return
        rest()
        onLost()
      })
      void started.ready.then(
        () => link.send(FrameChannel.File, { mark, road: name } satisfies FileNotice),
        (error: unknown) => console.error('[LYR2 FRAMES] A video can not be offered', error),
      )
      read()
    }
    wishes.set(name, work)

    return {
      follow(next, size = null) {
        track = next
        expectedSize = size
        const capture = next ? captured.get(next) : undefined
        if (capture !== undefined) {
          tell({ capture })
          work(isWanted)
        } else {
          tell({})
          if (isWanted) work(true)
        }
      },
      end() {
        wishes.delete(name)
        work(false)
        tell({ ended: true })
      },
    }
  }

  return Object.freeze({ captureDisplay, offer })
}
