import type { Material } from '#contracts/project/project-document.ts'
import { pageAddress, stageAddress } from '#platform/page/media-address.ts'
import { element } from '../toolkit/element.ts'
import { readCaptureThumbnails } from './capture-thumbnail-reader.ts'
import { observeCardMotion } from './card-visibility.ts'
import { publishMaterialThumbnail, readMaterialThumbnail } from './material-thumbnails.ts'

/** "needs-prepare" is a slide show that the operator must open first. */
export type MaterialStatus = 'ready' | 'preparing' | 'failed' | 'needs-prepare' | 'unavailable'

export interface ThumbnailFrame {
  readonly url?: string | null
  readonly thumbnailUrl?: string | null
  /** A moving picture, shown only while the card can be seen. */
  readonly motionThumbnailUrl?: string | null
  readonly thumbnailState?: string
}

/** A material may still be on its way into the project: then only its id and name are known. */
export type ShownMaterial = Pick<Material, 'id' | 'name'> & Partial<Material>

export interface MaterialThumbnail {
  readonly material: ShownMaterial
  readonly frame?: ThumbnailFrame | null | undefined
  readonly status: MaterialStatus
  readonly kind?: string | undefined
}

interface Look {
  readonly poster: string
  readonly tag: 'img' | 'video'
  readonly label: string
  readonly motion: string
}

interface Painting extends Look {
  readonly captureId: string | null
  readonly picture: HTMLElement
  readonly stopWatch: () => void
}

const UNAVAILABLE = 'Предпросмотр недоступен'
const MOVING_KINDS: readonly unknown[] = ['video', 'image', 'image-folder']

const paintings = new WeakMap<HTMLElement, Painting>()

function labelOf(status: MaterialStatus, kind: string | undefined, loading: boolean): string {
  if (status === 'failed' || status === 'unavailable') return UNAVAILABLE
  if (status === 'needs-prepare') return 'Открыть и подготовить презентацию'
  if (status === 'preparing') return 'Подготовка…'
  if (loading) return 'Загружаем изображение…'
  if (kind === 'composition') return 'Композиция'
  return kind === 'audio' ? 'AUDIO' : UNAVAILABLE
}

function lookOf(published: string, { frame, status, kind }: MaterialThumbnail): Look {
  const isVideo = kind === 'video'
  const still = published || frame?.thumbnailUrl || ''
  const moving = frame?.motionThumbnailUrl ?? ''
  const loading = isVideo && frame?.thumbnailState === 'loading' && !still
  const isMovingVideo = isVideo && moving !== ''
  return {
    poster: still || (loading || isMovingVideo ? '' : (frame?.url ?? '')),
    // Without any still picture the first frame of the file itself is shown.
    tag: isVideo && !isMovingVideo && !still ? 'video' : 'img',
    label: labelOf(status, kind, loading),
    motion: status === 'ready' && MOVING_KINDS.includes(kind) ? moving : '',
  }
}

function createPoster(document: Document, { poster, tag }: Look): HTMLElement {
  if (tag === 'img') {
    // Thousands of cards may wait below: their pictures load when they come near.
    return element(document, 'img', {
      alt: '',
      draggable: 'false',
      loading: 'lazy',
      decoding: 'async',
      src: stageAddress(poster),
      'data-material-poster': true,
    })
  }
  const video = element(document, 'video', {
    draggable: 'false',
    playsinline: true,
    preload: 'metadata',
    'data-material-poster': true,
  })
  video.muted = true
  video.src = pageAddress(poster)
  return video
}

const createPlaceholder = (document: Document, label: string) =>
  element(document, 'span', { class: 'material-thumbnail-placeholder', 'data-material-poster': true }, label)

const MOST_RESTING = 24

/** The browser keeps a moving picture for minutes after it has gone: those seen last are shown again instead of made anew. */
const resting = new Set<HTMLImageElement>()

/**
 * With an empty address a picture stops loading at once. Without the attribute it would, too, but while it stands in no document
 * the browser then keeps it for ever, and its card with it.
 */
const forget = (picture: HTMLImageElement) => void (picture.src = '')

function rest(picture: HTMLImageElement): void {
  const [oldest] = resting.add(picture)
  if (resting.size <= MOST_RESTING || !oldest) return
  resting.delete(oldest)
  forget(oldest)
}

function showMotion(area: HTMLElement, url: string): () => void {
  let shown: HTMLImageElement | null = null
  return observeCardMotion(
    area,
    (visible) => {
      if (visible && shown && resting.delete(shown)) {
        area.append(shown)
        return
      }
      if (!visible && shown?.isConnected) {
        shown.remove()
        rest(shown)
        return
      }
      if (shown) forget(shown)
      shown = null
      if (!visible) return
      const picture = element(area.ownerDocument, 'img', { alt: '', draggable: 'false', 'data-motion-video-poster': true })
      shown = picture
      picture.addEventListener('load', () => {
        if (shown === picture && area.isConnected) area.append(picture)
      })
      picture.src = pageAddress(url)
    },
    true,
  )
}

/** A capture's card follows its live pictures while it can be seen; every pane gets to know them. */
function followCapture(area: HTMLElement, { id, source }: ShownMaterial): () => void {
  const document = area.ownerDocument
  let stop = () => {}
  return observeCardMotion(
    area,
    (visible) => {
      stop()
      stop = () => {}
      const captureId = source?.['captureId']
      if (!visible || typeof captureId !== 'string' || captureId === '') return
      const request = { ...source, id: captureId, kind: source?.['captureKind'], materialId: id }
      stop = readCaptureThumbnails(document, request, (url) => {
        if (url !== '') publishMaterialThumbnail(document, id, url)
      })
    },
    true,
  )
}

/** Paints the preview of a material's card. With unchanged inputs it touches nothing. */
export function paintMaterialThumbnail(area: HTMLElement, thumbnail: MaterialThumbnail): void {
  const document = area.ownerDocument
  const { material, kind = material.kind } = thumbnail
  const look = lookOf(readMaterialThumbnail(document, material.id), { ...thumbnail, kind })
  const before = paintings.get(area)
  const captureId = kind === 'capture' ? material.id : null
  const sameCapture = before !== undefined && captureId !== null && before.captureId === captureId

  if (
    before?.poster === look.poster &&
    before.tag === look.tag &&
    before.label === look.label &&
    before.motion === look.motion &&
    before.captureId === captureId
  )
    return
  if (sameCapture && look.poster !== '' && before.picture instanceof HTMLImageElement) {
    before.picture.src = stageAddress(look.poster)
    paintings.set(area, { ...before, ...look })
    return
  }

  if (!sameCapture) before?.stopWatch()
  before?.picture.remove()
  const hasPoster = look.poster !== ''
  const picture = hasPoster ? createPoster(document, look) : createPlaceholder(document, look.label)
  area.dataset['materialThumbnail'] = hasPoster ? 'poster' : 'placeholder'
  area.prepend(picture)
  const painting = { ...look, captureId, picture, stopWatch: before?.stopWatch ?? (() => {}) }
  paintings.set(area, painting)
  if (hasPoster) picture.addEventListener('error', () => replaceBroken(area, picture), { once: true })
  if (sameCapture) return
  const stopWatch = captureId ? followCapture(area, material) : look.motion ? showMotion(area, look.motion) : () => {}
  paintings.set(area, { ...painting, stopWatch })
}

function replaceBroken(area: HTMLElement, picture: HTMLElement): void {
  const painting = paintings.get(area)
  if (painting?.picture !== picture || picture.parentNode !== area) return
  const placeholder = createPlaceholder(area.ownerDocument, painting.label)
  picture.replaceWith(placeholder)
  area.dataset['materialThumbnail'] = 'placeholder'
  paintings.set(area, { ...painting, picture: placeholder })
}
