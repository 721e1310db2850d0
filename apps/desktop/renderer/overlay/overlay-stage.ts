import { isText, ownField } from '#contracts/core/shape.ts'
import { readMaterialThumbnail } from '../material/material-thumbnails.ts'
import { pageAddress } from '#platform/page/media-address.ts'
import { element } from '../toolkit/element.ts'
import type { OverlayEditorSlot } from './overlay-editor-model.ts'
import { playOverlayEffect } from './overlay-effect.ts'
import { paintOverlayGeometry } from './overlay-geometry.ts'
import { styleOverlayBox } from './overlay-look.ts'
import { overlayPictureAddress } from './overlay-picture.ts'

const SOURCE_GONE = 'Источник отсутствует в этом проекте'

/** A live source as far as the page has a picture of it. */
export function capturePreview(document: Document, { source, sourceAvailable }: OverlayEditorSlot): HTMLElement {
  const materialId = ownField(source, 'materialId')
  const picture = isText(materialId) ? readMaterialThumbnail(document, materialId) : ''
  if (!isText(materialId) || sourceAvailable === false)
    return element(document, 'span', { class: 'overlay-preview-note' }, SOURCE_GONE)
  const mark = { 'data-overlay-capture': materialId }
  return picture === ''
    ? element(document, 'span', { class: 'overlay-preview-note', ...mark }, 'Живой источник')
    : element(document, 'img', { src: pageAddress(picture), alt: '', draggable: 'false', ...mark })
}

/** The film of an overlay, standing at its first picture. */
export function clipPreview(document: Document, { trimStart }: OverlayEditorSlot, address: string): HTMLVideoElement {
  const video = element(document, 'video', { src: address, preload: 'auto', playsinline: true })
  video.muted = true
  video.addEventListener('loadedmetadata', () => (video.currentTime = trimStart))
  return video
}

/** The small program frame of the editor, with one overlay on it that looks as it will on air. */
export function createOverlayStage(document: Document) {
  const box = element(document, 'div', { class: 'studio-overlay-object', 'data-overlay-stage-object': true })
  const surface = element(document, 'div', { class: 'studio-overlay-layer overlay-stage-surface' }, box)
  const frame = element(
    document,
    'figure',
    { class: 'captioned-picture overlay-stage' },
    surface,
    element(document, 'figcaption', {}, 'Место в кадре'),
  )
  let shown: OverlayEditorSlot | undefined
  let content = ''

  function layOut(): void {
    if (!shown) return
    styleOverlayBox(box, shown, surface.clientWidth || 1920)
    paintOverlayGeometry(box, shown)
    playOverlayEffect(box, shown)
  }

  const note = (text: string) => element(document, 'span', { class: 'overlay-preview-note' }, text)
  /** What is written here goes on air as it is. */
  const part = (name: string, ...children: (Node | string)[]) =>
    element(document, 'div', { class: `studio-overlay-${name}`, translate: 'no' }, ...children)

  function createClip(overlay: OverlayEditorSlot, address: string): Node {
    const video = clipPreview(document, overlay, address)
    video.addEventListener('error', () => {
      const text = 'Предпросмотр недоступен'
      video.replaceWith(note(text))
      box.setAttribute('aria-label', text)
    })
    return video
  }

  function createContent(overlay: OverlayEditorSlot): Node {
    const { kind } = overlay
    if (kind === 'capture') return capturePreview(document, overlay)
    const address = overlayPictureAddress(overlay)
    if (kind === 'video' && address !== '') return createClip(overlay, address)
    if (kind === 'image' && address !== '') return element(document, 'img', { src: address, alt: '', draggable: 'false' })
    if (kind === 'lower-third') return part('band', part('title'), part('subtitle'))
    return part('text')
  }

  function write(name: string, text: string): void {
    const line = box.querySelector(`.studio-overlay-${name}`)
    if (line && line.textContent !== text) line.textContent = text
  }

  function paint(overlay: OverlayEditorSlot): void {
    shown = overlay
    const { kind, source, sourceUrl, sourceAvailable, trimStart, text, subtitle, name } = overlay
    const wanted = JSON.stringify([kind, source, sourceUrl, sourceAvailable, trimStart])
    if (wanted !== content) {
      content = wanted
      box.dataset['kind'] = kind
      if (kind === 'video') {
        box.setAttribute('role', 'img')
        box.setAttribute('aria-label', 'Предпросмотр видеооверлея')
      } else for (const mark of ['role', 'aria-label']) box.removeAttribute(mark)
      box.replaceChildren(createContent(overlay))
    }
    write('title', text)
    write('subtitle', subtitle)
    write('text', text || name)
    box.classList.toggle('is-locked', overlay.locked)
    layOut()
  }

  // A crop counts on the picture's own size, and texts follow the width of the frame.
  for (const event of ['load', 'loadedmetadata']) box.addEventListener(event, layOut, { capture: true })
  const sizes = new ResizeObserver(layOut)
  sizes.observe(surface)

  return Object.freeze({
    frame,
    box,
    surface,
    paint,
    /** The picture of a live source has changed. */
    refreshCapture(): void {
      content = ''
      if (shown) paint(shown)
    },
    dispose: () => sizes.disconnect(),
  })
}

export type OverlayStage = ReturnType<typeof createOverlayStage>
