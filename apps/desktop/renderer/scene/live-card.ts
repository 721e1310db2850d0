/*
 * Copies the picture of a material from its stage frame onto a small canvas on its card. `paint`
 * finds the element that shows the material now and draws it if its picture has changed. The owner
 * may call `paint` at its own pace, or let `setMotion` follow the stage, where events, DOM changes
 * and video frames all ask for one shared animation frame. `painted` remembers the last picture
 * for both ways.
 */
import type { DirectionStage } from '#contracts/output/directions.ts'
import { publishMaterialThumbnail } from '../material/material-thumbnails.ts'
import { createCardCanvas } from './card-canvas.ts'
import { SCENE_FRAME_READY } from './scene-frame.ts'

/** A material whose picture moves by itself, as it stands on a stage. */
export interface LiveMaterial {
  readonly id: string
  readonly kind: 'video' | 'capture' | 'pptx'
  /** Of the scene that brought it there. */
  readonly revision: number
}

export interface LiveCardOptions {
  readonly stage: DirectionStage
  readonly frame: HTMLElement
  readonly card: HTMLElement
  readonly material: LiveMaterial
  /** Whether anybody can see the card move. */
  readonly isWatched: () => boolean
  readonly onError: (error: unknown) => void
}

type Picture = HTMLVideoElement | HTMLCanvasElement

const INTERVAL = 1000 / 60
/** Display frames come a little early or late. */
const TOLERANCE = 2
/**
 * Pictures count only as direct children of the frame or of an incoming scene in it, not deeper
 * ones such as those of single layers.
 */
const PICTURES = [':scope', ':scope > .lyr-take-incoming-scene'].map((place) => `${place} > :is(canvas, video)`).join()
const NEW_PICTURE = ['lyr-source-frame', SCENE_FRAME_READY, 'loadeddata', 'seeked']

/**
 * Tells whether an element already holds this material's picture. A video needs a decoded frame, a
 * native canvas must belong to the frame's present generation, and a final composition must be of
 * this scene revision or a later one. A missing revision becomes `NaN` and fails the comparison.
 */
function shows(picture: Picture, frame: HTMLElement, { id, revision }: LiveMaterial): boolean {
  const marks = picture.dataset
  if (picture instanceof HTMLVideoElement)
    return (marks['materialId'] === id || marks['captureMaterialId'] === id) && picture.readyState >= picture.HAVE_CURRENT_DATA
  if (marks['nativeFrameSource'] !== undefined)
    return marks['frameMaterialId'] === id && marks['presentationGeneration'] === frame.dataset['visualGeneration']
  return marks['finalComposition'] !== undefined && Number(marks['sceneRevision']) >= revision
}

function pictureOn(frame: HTMLElement, material: LiveMaterial): Picture | undefined {
  // The frame may already have passed to another material, while old elements still lie in it.
  if (frame.dataset['materialId'] !== material.id) return undefined
  return [...frame.querySelectorAll<Picture>(PICTURES)].find((picture) => shows(picture, frame, material))
}

/** Names the picture that an element shows right now. A canvas that says nothing may have changed at any time. */
function generationOf(picture: Picture): string | undefined {
  const { sourceFrameGeneration } = picture.dataset
  return sourceFrameGeneration ?? (picture instanceof HTMLVideoElement ? String(picture.currentTime) : undefined)
}

/** The small live picture on the card of a material that stands on a stage. */
export function createLiveCard({ stage, frame, card, material, isWatched, onError }: LiveCardOptions) {
  const { ownerDocument: document } = card
  const window = document.defaultView ?? globalThis.window
  const { canvas, mount, remove } = createCardCanvas(card, stage)
  let painted: { readonly picture: Picture; readonly generation: string | undefined } | undefined
  let stopMotion: (() => void) | undefined

  // Draws first and mounts afterwards, so the card's still picture isn't covered by an empty
  // canvas. `mount()` is true only when it puts the canvas in, so a slide's thumbnail is encoded
  // once for each mounting and not for every picture.
  function draw(picture: Picture): void {
    const isVideo = picture instanceof HTMLVideoElement
    const width = isVideo ? picture.videoWidth : picture.width
    const height = isVideo ? picture.videoHeight : picture.height
    const context = canvas.getContext('2d', { alpha: false })
    // An element without a size has no picture yet. `painted` stays as it was, so a later call
    // tries again.
    if (!context || !(width > 0 && height > 0)) return
    // The smaller scale fits the whole picture and leaves bars: 640 by 480 on 256 by 144 takes
    // 0.3, is drawn 192 by 144 and starts 32 from the left.
    const scale = Math.min(canvas.width / width, canvas.height / height)
    const [drawnWidth, drawnHeight] = [width * scale, height * scale]
    context.fillStyle = '#02060b'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.drawImage(picture, (canvas.width - drawnWidth) / 2, (canvas.height - drawnHeight) / 2, drawnWidth, drawnHeight)
    // The slide that was seen last stays the card's picture afterwards.
    if (mount() && material.kind === 'pptx') publishMaterialThumbnail(document, material.id, canvas.toDataURL('image/jpeg', 0.82))
    painted = { picture, generation: generationOf(picture) }
  }

  function paint(): void {
    const picture = pictureOn(frame, material)
    if (!picture) return
    const generation = generationOf(picture)
    // Without a generation nothing proves that the picture is unchanged, so it is drawn every
    // time.
    const isSame = painted?.picture === picture && generation !== undefined && painted.generation === generation
    // If the card's content was rebuilt, the canvas is no longer in the page and has to be drawn
    // and mounted again.
    if (isSame && canvas.isConnected) return
    try {
      draw(picture)
    } catch (error) {
      onError(error)
    }
  }

  /** Paints every new picture of the stage, at most 60 in a second. */
  function startMotion(): () => void {
    const listeners = new AbortController()
    let due = 0
    let request = 0
    let video: HTMLVideoElement | undefined
    let videoRequest = 0

    function followVideo(): void {
      const picture = pictureOn(frame, material)
      const next = picture instanceof HTMLVideoElement ? picture : undefined
      // Keeps one frame callback on one video; when a take brings another element, the old
      // callback is cancelled first.
      if (next === video) return
      video?.cancelVideoFrameCallback(videoRequest)
      video = next
      awaitVideoFrame()
    }
    function awaitVideoFrame(): void {
      if (!video) return
      // The browser calls this back for one frame only, so it has to be asked for again each time.
      videoRequest = video.requestVideoFrameCallback(() => {
        offer()
        awaitVideoFrame()
      })
    }
    function run(time: number): void {
      request = 0
      // Comes before the checks below, so a replaced video is followed even when this frame is not
      // painted.
      followVideo()
      if (time < due - TOLERANCE || !isWatched()) return
      // Moves on by whole intervals and drops missed ones, so a delay causes no burst. With `due`
      // at 1000 and `time` at 1040, two intervals fit and `due` becomes about 1033.3.
      due += INTERVAL * Math.max(1, Math.floor((time - due) / INTERVAL))
      paint()
    }
    function offer(): void {
      // Many signals before the next display frame lead to a single run.
      if (request === 0) request = window.requestAnimationFrame(run)
    }

    const children = new MutationObserver(offer)
    children.observe(frame, { childList: true })
    // Media events such as `loadeddata` don't bubble; capturing lets the frame hear them from its
    // descendants.
    for (const name of NEW_PICTURE) frame.addEventListener(name, offer, { capture: true, signal: listeners.signal })
    offer()
    return () => {
      listeners.abort()
      children.disconnect()
      window.cancelAnimationFrame(request)
      video?.cancelVideoFrameCallback(videoRequest)
    }
  }

  return {
    card,
    material,
    paint,
    /** Whether the card moves like the stage, or twice a second with all others. */
    setMotion(on: boolean): void {
      // Repeated calls with `true` keep the motion that runs and don't add a second set of
      // listeners.
      if (on) stopMotion ??= startMotion()
      else {
        stopMotion?.()
        stopMotion = undefined
      }
    },
    dispose(): void {
      stopMotion?.()
      stopMotion = undefined
      remove()
    },
  }
}

export type LiveCard = ReturnType<typeof createLiveCard>
