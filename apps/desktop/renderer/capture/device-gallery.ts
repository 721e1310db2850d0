import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { captureThumbnail } from '../material/capture-thumbnail.ts'
import { shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { stopTracks } from './camera-modes.ts'
import { createCaptureVideoContinuity, type CaptureVideoContinuity } from './capture-video-continuity.ts'
import type { DeckLinkInput } from './deck-link-input.ts'
import { usesUsbVideoSignalBars } from './usb-video-signal.ts'
import { createLiveVideo, detachLiveVideo, waitForDecodedLiveFrame } from './wait-for-decoded-live-frame.ts'

type Device = Pick<CaptureSourceEntry, 'id'> & Partial<Pick<CaptureSourceEntry, 'deviceLabel' | 'name'>>

export interface DeviceGalleryOptions {
  readonly document: Document
  readonly mediaDevices: Pick<MediaDevices, 'getUserMedia'>
  readonly deckLink: Pick<DeckLinkInput, 'list' | 'open'>
  /** The running capture of a device. */
  readonly findCapture: (deviceId: string) => AcquiredCapture | undefined
  /** A picture from an element that shows the device already. */
  readonly readShown: (capture: AcquiredCapture) => string
  /** Whether a capture is opening the device right now. */
  readonly isBusy: (deviceId: string) => boolean
}

interface GalleryFrame {
  readonly url: string
  /** Of a card whose next picture may be colour bars. */
  readonly guarded: boolean
  readonly at: number
}

interface Preview {
  readonly abort: AbortController
  /** Opened for the preview alone. */
  readonly owned: boolean
  stream: MediaStream | undefined
  video: HTMLVideoElement | undefined
  continuity: CaptureVideoContinuity | undefined
}

const MOST_FRAMES = 64
const MOST_PREVIEWS = 6
const FRESH_MS = 5000
const OPEN_MS = 3000
const FRAME_MS = 2800
/** Between two pictures of a DeckLink card, which has no small ones. */
const DECKLINK_PAUSE_MS = 500
/** Cameras are looked at small and slowly here. */
const PREVIEW: MediaTrackConstraints = { width: { ideal: 320 }, height: { ideal: 180 }, frameRate: { ideal: 8 } }

/** Small pictures of cameras and cards: from what runs already, else from previews that are opened for a moment. */
export function createDeviceGallery(options: DeviceGalleryOptions) {
  const { document, mediaDevices, deckLink, findCapture, readShown, isBusy } = options
  const frames = new Map<string, GalleryFrame>()
  const previews = new Map<string, Preview>()
  const reads = createSerialQueue()
  const opening = createOperationBoundary({ timeoutMs: OPEN_MS })
  let closed = false

  const isGuarded = ({ deviceLabel, name }: Device) => usesUsbVideoSignalBars(deviceLabel || name)
  const isFresh = ({ at }: GalleryFrame) => performance.now() - at < FRESH_MS

  function keep(device: Device, url: string): string {
    frames.delete(device.id)
    frames.set(device.id, { url, guarded: isGuarded(device), at: performance.now() })
    for (const oldest of frames.keys()) if (frames.size > MOST_FRAMES) frames.delete(oldest)
    return url
  }

  function closePreview(id: string): void {
    const preview = previews.get(id)
    if (!preview) return
    previews.delete(id)
    preview.abort.abort()
    if (preview.video) detachLiveVideo(preview.video)
    preview.continuity?.dispose()
    if (preview.owned) stopTracks(preview.stream)
  }

  async function openSmall(id: string, signal: AbortSignal): Promise<MediaStream> {
    if (!id.startsWith('decklink:'))
      return mediaDevices.getUserMedia({ video: { ...PREVIEW, deviceId: { exact: id } }, audio: false })
    const card = (await deckLink.list()).find((device) => device.id === id)
    if (!card) throw codedError('CAPTURE_SOURCE_UNAVAILABLE', 'Видеовход отключён. Подключите устройство и повторите.')
    return deckLink.open(card, false, { signal, videoIntervalMs: DECKLINK_PAUSE_MS })
  }

  const open = (id: string, { signal }: AbortController) =>
    opening.run((running) => openSmall(id, running.signal), { signal, onLateValue: stopTracks })

  function startPreview(id: string, capture: AcquiredCapture | undefined): Preview {
    const preview: Preview = {
      abort: new AbortController(),
      owned: capture === undefined,
      stream: undefined,
      video: undefined,
      continuity: undefined,
    }
    previews.set(id, preview)
    return preview
  }

  async function readPreview(device: Device, preview: Preview, capture: AcquiredCapture | undefined): Promise<string> {
    preview.stream ??= capture?.stream ?? (await open(device.id, preview.abort))
    const { stream, abort } = preview
    if (abort.signal.aborted) {
      if (preview.owned) stopTracks(stream)
      throw codedError('CAPTURE_SURFACE_CANCELLED', 'Подготовка поверхности отменена.')
    }
    if (!preview.video) {
      if (preview.owned && isGuarded(device)) {
        preview.continuity = createCaptureVideoContinuity({ onSignalChange: () => {}, onError: () => {} })
        preview.continuity.replace(stream.getVideoTracks()[0] ?? null)
      }
      const shown = (capture && shownStream(capture)) ?? preview.continuity?.stream ?? stream
      preview.video = createLiveVideo(document, shown)
      await waitForDecodedLiveFrame(preview.video, { signal: abort.signal, timeoutMs: FRAME_MS })
    }
    return captureThumbnail(document, preview.video)
  }

  async function readNow(device: Device, isCurrent: () => boolean, live: boolean): Promise<string> {
    if (closed || !isCurrent()) return ''
    const { id } = device
    const known = frames.get(id)
    const cached = known && (isGuarded(device) || isFresh(known)) ? known.url : ''
    if (!live && cached !== '') return cached
    const capture = findCapture(id)
    const shown = capture && readShown(capture)
    if (shown) {
      closePreview(id)
      return keep(device, shown)
    }
    if (isBusy(id)) return cached
    const before = previews.get(id)
    if (before && (before.stream?.active === false || (capture && before.stream !== capture.stream))) closePreview(id)
    if (!previews.has(id) && previews.size >= MOST_PREVIEWS) return cached
    const preview = previews.get(id) ?? startPreview(id, capture)
    try {
      const url = await readPreview(device, preview, capture)
      if (closed || !isCurrent()) return ''
      return url === '' ? cached : keep(device, url)
    } catch {
      if (previews.get(id) === preview) closePreview(id)
      return closed || !isCurrent() ? '' : cached
    } finally {
      if (!live || !isCurrent()) closePreview(id)
    }
  }

  return Object.freeze({
    read: (device: Device, { isCurrent = () => true, live = false } = {}): Promise<string> =>
      reads.run(() => readNow(device, isCurrent, live)),
    /** What was seen of the device within the last seconds. */
    fresh(id: string): string {
      const known = frames.get(id)
      return known && isFresh(known) ? known.url : ''
    },
    closePreview,
    /** Other devices may stand behind the same names now. */
    forgetUnguarded(): void {
      for (const [id, { guarded }] of frames) if (!guarded) frames.delete(id)
    },
    openPreviews: () => previews.size,
    dispose(): void {
      closed = true
      for (const id of [...previews.keys()]) closePreview(id)
      opening.dispose()
      frames.clear()
    },
  })
}

export type DeviceGallery = ReturnType<typeof createDeviceGallery>
