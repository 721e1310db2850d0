import type { CaptureReadyEvent } from '#contracts/capture/capture-event.ts'
import { captureSourceOf, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { installCaptureThumbnailReader, type CaptureThumbnailSource } from '../material/capture-thumbnail-reader.ts'
import { createCaptureThumbnailHistory } from '../material/capture-thumbnail-history.ts'
import { captureThumbnail } from '../material/capture-thumbnail.ts'
import { publishMaterialThumbnail, readMaterialThumbnail, subscribeMaterialThumbnail } from '../material/material-thumbnails.ts'
import { isLive, shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { resolveCaptureDevicePair } from './capture-device-pair.ts'
import type { DeckLinkInput } from './deck-link-input.ts'
import { windowIdentityOfMaterial } from './desktop-sources.ts'
import { createDeviceGallery } from './device-gallery.ts'
import { createLiveThumbnails, type ThumbnailPicture } from './live-thumbnails.ts'
import { createLiveVideo, detachLiveVideo, waitForDecodedLiveFrame } from './wait-for-decoded-live-frame.ts'

export interface CaptureThumbnailsOptions {
  readonly document: Document
  readonly mediaDevices: MediaDevices
  readonly deckLink: Pick<DeckLinkInput, 'list' | 'open'>
  readonly storage: Storage
  readonly materials: ReadonlyMap<string, Material>
  readonly captures: ReadonlyMap<string, AcquiredCapture>
  readonly acquire: (material: Material) => Promise<AcquiredCapture>
  /** Ends a capture that was opened for a picture alone. */
  readonly drop: (materialId: string) => void
  readonly isBusy: (deviceId: string) => boolean
  readonly isEpoch: (epoch: number) => boolean
  readonly epoch: () => number
  /** The main process has pictures of windows and screens. */
  readonly readDesktop: (request: unknown) => Promise<string>
  readonly repaint: (materialId: string) => void
}

interface CardJob {
  readonly abort: AbortController
  /** Somebody else needs the capture, too: it stays when the picture is there. */
  claimed: boolean
}

const CARD_FRAME_MS = 4000

/** Small pictures of live sources for the sources pane and for the cards of materials. */
export function createCaptureThumbnails({
  document,
  mediaDevices,
  deckLink,
  storage,
  materials,
  captures,
  acquire,
  drop,
  isBusy,
  isEpoch,
  epoch,
  readDesktop,
  repaint,
}: CaptureThumbnailsOptions) {
  const history = createCaptureThumbnailHistory(storage)
  const jobs = new Map<string, CardJob>()
  /** The stream from which a capture's picture was taken. */
  const taken = new WeakMap<AcquiredCapture, MediaStream>()
  let closed = false

  /* ------------------------------------------------------------ pictures of what runs */

  const isPlaying = (video: HTMLVideoElement | undefined, stream: MediaStream | undefined): video is HTMLVideoElement =>
    video !== undefined && video.srcObject === stream && video.readyState >= video.HAVE_CURRENT_DATA && !video.paused

  function findVideo(capture: AcquiredCapture): HTMLVideoElement | undefined {
    const stream = shownStream(capture)
    const { preparedVideo } = capture
    if (isPlaying(preparedVideo, stream)) return preparedVideo
    return [...document.querySelectorAll('video')].find((video) => isPlaying(video, stream))
  }

  function readShown(capture: AcquiredCapture): string {
    const video = findVideo(capture)
    return video ? captureThumbnail(document, video) : ''
  }

  function findCapture(sourceId: string, materialId?: string): AcquiredCapture | undefined {
    const own = materialId === undefined ? undefined : captures.get(materialId)
    if (own && isLive(own)) return own
    return [...captures.values()].find((capture) => isLive(capture) && [capture.captureId, capture.deckLinkId].includes(sourceId))
  }

  const gallery = createDeviceGallery({ document, mediaDevices, deckLink, findCapture, readShown, isBusy })

  /* ------------------------------------------------------------ moving pictures of what can be seen */

  function desktopRequest({ id, browserSlot, browserUrl, windowIdentity }: CaptureThumbnailSource, live: boolean): unknown {
    if (browserSlot) return { captureId: id, browserSlot, browserUrl, live }
    return windowIdentity || live ? { captureId: id, windowIdentity, live } : id
  }

  /** Another camera may have the id by now that the one of this card had. */
  async function withIdNow(source: CaptureThumbnailSource): Promise<CaptureThumbnailSource> {
    if (source.kind !== 'device') return source
    const known = captures.get(source.materialId ?? '')
    if (known) return { ...source, id: known.captureId }
    const wanted = { source: { ...source, uri: '', captureId: source.id }, settings: {} }
    const { video } = resolveCaptureDevicePair(await mediaDevices.enumerateDevices(), wanted)
    return { ...source, id: video?.deviceId ?? source.id }
  }

  async function readLive(card: CaptureThumbnailSource, isCurrent: () => boolean): Promise<ThumbnailPicture> {
    const source = await withIdNow(card)
    // The browser of a page may have gone to another one: the main process knows.
    const capture = source.kind === 'browser' ? undefined : findCapture(source.id, source.materialId)
    const shown = capture ? readShown(capture) : ''
    if (shown !== '') return { url: shown, near: true }
    if (source.kind === 'device') return { url: await gallery.read(source, { isCurrent, live: true }), near: true }
    return { url: await readDesktop(desktopRequest(source, true)), near: false }
  }

  const live = createLiveThumbnails({
    isHidden: () => document.hidden,
    read: readLive,
    onIdle: (card) => void withIdNow(card).then(({ id }) => gallery.closePreview(id)),
  })
  const uninstall = installCaptureThumbnailReader(document, live.subscribe)

  /* ------------------------------------------------------------ cards of materials */

  function remember(material: Material, url: string): void {
    if (url === '') return
    publishMaterialThumbnail(document, material.id, url)
    history.write(material, url)
  }

  function publishFrame(material: Material, video: HTMLVideoElement, capture: AcquiredCapture, force = false): void {
    const stream = shownStream(capture)
    if (!materials.has(material.id) || !stream || (!force && taken.get(capture) === stream)) return
    if (captureSourceOf(material).captureKind === 'browser') {
      // Its window may still show the page before: the main process knows when this one is there.
      taken.set(capture, stream)
      return void askDesktop(material, false, readMaterialThumbnail(document, material.id))
    }
    try {
      remember(material, captureThumbnail(document, video))
      taken.set(capture, stream)
    } catch {
      // The card keeps the picture that it has.
    }
  }

  async function askDesktop(material: Material, reconnect: boolean, first: string): Promise<void> {
    const own = epoch()
    const { captureId, browserSlot, browserUrl } = captureSourceOf(material)
    const windowIdentity = reconnect ? windowIdentityOfMaterial(material) : null
    const request = browserSlot ? { browserSlot, browserUrl } : windowIdentity ? { captureId, windowIdentity } : captureId
    const url = await readDesktop(request).catch(() => '')
    const isWanted = !closed && isEpoch(own) && materials.has(material.id)
    if (isWanted && readMaterialThumbnail(document, material.id) === first) remember(material, url)
  }

  /** A camera that was never seen is opened for a moment. */
  async function askDevice(material: Material): Promise<void> {
    const job: CardJob = { abort: new AbortController(), claimed: captures.has(material.id) }
    jobs.set(material.id, job)
    repaint(material.id)
    let video: HTMLVideoElement | undefined
    let capture: AcquiredCapture | undefined
    try {
      capture = await acquire(material)
      const stream = shownStream(capture)
      if (stream && !job.abort.signal.aborted) {
        video = createLiveVideo(document, stream)
        await waitForDecodedLiveFrame(video, { signal: job.abort.signal, timeoutMs: CARD_FRAME_MS })
        publishFrame(material, video, capture)
      }
    } catch {
      // A source without a picture says so itself.
    }
    if (video) detachLiveVideo(video)
    if (jobs.get(material.id) === job) jobs.delete(material.id)
    if (capture && !job.claimed && captures.get(material.id) === capture) drop(material.id)
    repaint(material.id)
  }

  const unsubscribe = subscribeMaterialThumbnail(document, (materialId) => materials.has(materialId) && repaint(materialId))

  return Object.freeze({
    findVideo,
    publishFrame,
    closePreviews: (deviceIds: readonly string[]) => deviceIds.forEach(gallery.closePreview),
    forgetDevices: gallery.forgetUnguarded,
    freshPicture: gallery.fresh,
    /** One picture for a card that has none. */
    async readSourceThumbnail(source: CaptureSourceEntry, isCurrent: () => boolean = () => true): Promise<string> {
      if (source.kind === 'device') return gallery.read(source, { isCurrent })
      return readDesktop(desktopRequest(source as CaptureSourceEntry & CaptureThumbnailSource, false))
    },
    /** Somebody else than its card needs the capture. */
    claim(materialId: string): void {
      const job = jobs.get(materialId)
      if (job) job.claimed = true
    },
    isPreparing: (materialId: string) => jobs.has(materialId),
    load({
      material,
      frame,
      reconnect = false,
    }: Pick<CaptureReadyEvent, 'material' | 'frame'> & { readonly reconnect?: boolean }): void {
      const { captureId, captureKind } = captureSourceOf(material)
      const first = frame.thumbnailUrl || gallery.fresh(captureId) || history.read(material)
      remember(material, first)
      if (jobs.has(material.id)) return
      if (captureKind !== 'device') {
        if (frame.thumbnailUrl === '') void askDesktop(material, reconnect, first)
      } else if (!reconnect && first === '') void askDevice(material)
    },
    cancel(materialId: string): void {
      jobs.get(materialId)?.abort.abort()
      jobs.delete(materialId)
      publishMaterialThumbnail(document, materialId, '')
    },
    forget: history.remove,
    cancelAll(): void {
      for (const { abort } of jobs.values()) abort.abort()
      jobs.clear()
    },
    dispose(): void {
      closed = true
      uninstall()
      live.dispose()
      gallery.dispose()
      history.flush()
      unsubscribe()
      for (const { abort } of jobs.values()) abort.abort()
      jobs.clear()
    },
  })
}

export type CaptureThumbnails = ReturnType<typeof createCaptureThumbnails>
