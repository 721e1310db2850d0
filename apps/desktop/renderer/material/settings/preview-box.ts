/*
 * Keeps one image or video element in a box in step with the open material, and turns pointer
 * drags on it into offset changes. `paint` decides whether the element must be replaced or only
 * restyled, `put` and `clear` swap it, and `place` applies the background and geometry. The shared
 * `picture` is the element now in the box, and late events of a replaced film are checked against
 * it. A drag runs through `take`, `move` and `letGo`, which share `drag` and report through
 * `send`.
 */
import { pageAddress } from '#platform/page/media-address.ts'
import { DEFAULT_PICTURE_SETTINGS } from '#contracts/material/picture-settings.ts'
import { applyMaterialMediaGeometry, backgroundOf } from '../../scene/material-presentation-style.ts'
import { unloadVideo } from '../../scene/stage-video.ts'
import { element } from '../../toolkit/element.ts'
import { pictureSettingsOf, type MaterialRecord } from './material-records.ts'
import type { SettingsDesk } from './settings-section.ts'

const ALT = 'Предпросмотр материала'
const MOST_SHIFT = 100
const SEND_AFTER_MS = 180

/**
 * The pointer and the offsets as they were at the press. Each move is reckoned from these and not
 * from the previous move, so rounding does not add up along the way.
 */
interface Drag {
  readonly pointerId: number
  readonly x: number
  readonly y: number
  readonly offsetX: number
  readonly offsetY: number
  hasMoved: boolean
}

/**
 * Turns pixels into percent of the box and keeps the result within ±100. From 10, a travel of 50
 * px in a box 200 px wide gives 35; a travel of 300 px would give 160 and stops at 100. The floor
 * of 1 avoids dividing by zero when the box has no size.
 */
const shifted = (start: number, travel: number, length: number): number =>
  Math.min(MOST_SHIFT, Math.max(-MOST_SHIFT, Math.round(start + (travel / Math.max(1, length)) * 100)))

/** The picture of the open material, laid out as its settings say. It can be taken by hand and moved. */
export function createPreviewBox({ document, opened, send }: Pick<SettingsDesk, 'document' | 'opened' | 'send'>) {
  const box = element(document, 'div', { class: 'material-settings-preview' })
  const position = element(document, 'p', { class: 'material-settings-preview-position field-note' }, 'Кадр: 0,0 с')
  let picture: HTMLImageElement | HTMLVideoElement | undefined
  let drag: Drag | undefined

  const tellPosition = (seconds: number) => void (position.textContent = `Кадр: ${seconds.toFixed(1)} с`)

  function place(settings: Readonly<Record<string, unknown>>): void {
    box.style.background = backgroundOf({ settings })
    if (picture) applyMaterialMediaGeometry(picture, settings)
  }

  // The film is unloaded while `picture` still points to it. The role and label go too, since
  // `paint` sets them only for films and an image carries its own.
  function clear(): void {
    if (picture instanceof HTMLVideoElement) unloadVideo(picture)
    picture = undefined
    box.replaceChildren()
    box.removeAttribute('role')
    box.removeAttribute('aria-label')
  }

  function put(next: HTMLImageElement | HTMLVideoElement, materialId: string, previewUrl: string): void {
    clear()
    picture = next
    next.draggable = false
    // `paint` compares these two values later to tell whether the element still fits the record.
    Object.assign(next.dataset, { materialId, previewSource: previewUrl })
    box.append(next)
  }

  function createImage(url: string): HTMLImageElement {
    return element(document, 'img', { alt: ALT, 'aria-label': ALT, src: pageAddress(url) })
  }

  /** A still picture of the film; nothing plays here. */
  function createFilm({ material, frame }: MaterialRecord, url: string): HTMLVideoElement {
    const film = element(document, 'video', { preload: 'metadata', playsinline: true, 'aria-hidden': 'true' })
    film.muted = true
    const isCurrent = () => picture === film
    // The thumbnail is filed under the film's own address, so the next `paint` of the same record
    // keeps it instead of building the failing film again. Settings come from the open material
    // where possible, as the captured one may be older.
    film.addEventListener('error', () => {
      const thumbnailUrl = frame?.thumbnailUrl
      if (!thumbnailUrl || !isCurrent()) return
      put(createImage(thumbnailUrl), material.id, url)
      place(pictureSettingsOf(opened()?.material ?? material))
    })
    for (const type of ['timeupdate', 'seeked'])
      film.addEventListener(type, () => {
        if (isCurrent()) tellPosition(film.currentTime)
      })
    film.addEventListener(
      'loadedmetadata',
      () => {
        // Opens at the start of the trimmed range, held to the film's length: a `trimStart` of 12
        // in a film of 8 seconds lands on 8, a missing one on 0.
        film.currentTime = Math.min(Number(material.settings['trimStart']) || 0, film.duration)
        if (isCurrent()) tellPosition(film.currentTime)
      },
      { once: true },
    )
    // Set after the listeners are attached, so that no event of the loading is missed.
    film.src = pageAddress(url)
    return film
  }

  function paint(record: MaterialRecord): void {
    const { material, previewUrl, frame } = record
    // A video whose preview address is not that of its frame is shown as an image.
    const isFilm = material.kind === 'video' && previewUrl === frame?.url
    position.hidden = material.kind !== 'video'
    if (previewUrl === '') clear()
    else if (picture?.dataset['materialId'] !== material.id || picture.dataset['previewSource'] !== previewUrl) {
      // Reached only when the material or the address has changed. A mere change of settings keeps
      // the element, and with it the moment at which a film stands.
      put(isFilm ? createFilm(record, previewUrl) : createImage(previewUrl), material.id, previewUrl)
      if (isFilm) {
        box.setAttribute('role', 'img')
        box.setAttribute('aria-label', ALT)
      }
    }
    place(pictureSettingsOf(material))
  }

  /** Stops at a moment of the film, in seconds. */
  function showMoment(seconds: number): void {
    const moment = Math.max(0, seconds)
    const film = picture
    tellPosition(moment)
    if (!(film instanceof HTMLVideoElement)) return
    film.pause()
    const seek = () => void (film.currentTime = Math.min(moment, film.duration))
    // Before the metadata is there, `duration` is NaN and the minimum would be NaN too, so the
    // seek waits. If several calls wait, they run in order and the last one decides.
    if (film.readyState >= film.HAVE_METADATA) seek()
    else film.addEventListener('loadedmetadata', seek, { once: true })
  }

  /* ------------------------------------------------------------ moving it by hand */

  function take(event: PointerEvent): void {
    const material = opened()?.material
    if (event.button !== 0 || !material || event.target !== picture) return
    event.preventDefault()
    const { offsetX, offsetY } = pictureSettingsOf(material)
    const { pointerId, clientX: x, clientY: y } = event
    drag = { pointerId, x, y, offsetX: Number(offsetX), offsetY: Number(offsetY), hasMoved: false }
    box.classList.add('is-dragging')
    // With the capture, moves and the release still arrive when the pointer leaves the box.
    box.setPointerCapture(pointerId)
  }

  function move({ pointerId, clientX, clientY }: PointerEvent): void {
    // Also true when no drag is on, so hovering and second fingers are ignored.
    if (drag?.pointerId !== pointerId) return
    const { width, height } = box.getBoundingClientRect()
    drag.hasMoved = true
    const offsetX = shifted(drag.offsetX, clientX - drag.x, width)
    const offsetY = shifted(drag.offsetY, clientY - drag.y, height)
    send({ offsetX, offsetY }, { deferMs: SEND_AFTER_MS })
  }

  function letGo({ pointerId }: PointerEvent): void {
    const ended = drag
    if (ended?.pointerId !== pointerId) return
    drag = undefined
    box.classList.remove('is-dragging')
    if (box.hasPointerCapture(pointerId)) box.releasePointerCapture(pointerId)
    const material = opened()?.material
    if (!ended.hasMoved || !material) return
    // The closing offsets are read from the open material and not from `drag`, so this relies on
    // the earlier moves having reached that record. A press without a move sends nothing.
    const { offsetX, offsetY } = pictureSettingsOf(material)
    send({ offsetX, offsetY }, { final: true })
  }

  box.addEventListener('pointerdown', take)
  box.addEventListener('pointermove', move)
  for (const type of ['pointerup', 'pointercancel'] as const) box.addEventListener(type, letGo)
  // Stops the browser's own drag of the picture, which would cut off the pointer moves.
  box.addEventListener('dragstart', (event) => event.preventDefault())
  box.style.background = DEFAULT_PICTURE_SETTINGS.background

  return Object.freeze({ elements: [box, position], paint, place, showMoment, tellPosition, clear })
}

export type PreviewBox = ReturnType<typeof createPreviewBox>
