import { ownField } from '#contracts/core/shape.ts'
import type { OverlayKind } from '#contracts/overlay/overlay-definition.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { rememberPictureSize } from '../scene/picture-size.ts'
import { playOverlayEffect } from './overlay-effect.ts'
import { paintOverlayGeometry } from './overlay-geometry.ts'
import { overlayFontSize, styleOverlayBox } from './overlay-look.ts'
import { overlayPictureAddress } from './overlay-picture.ts'
import { followOverlayVideo, releaseOverlayVideo, rewindOverlayVideo } from './overlay-video.ts'

export interface OverlaySurfaceRendererOptions {
  readonly document: Document
  readonly window: Window
  /** A picture or film that was loaded for this address before anybody had to see it. */
  readonly resolvePreparedImage?: (url: string, layer: OverlayLayer) => HTMLImageElement | undefined
  readonly resolvePreparedVideo?: (url: string, layer: OverlayLayer) => HTMLVideoElement | undefined
  /** Puts the picture of a capture onto its canvas, which stands in its box already. */
  readonly drawCapture?: (canvas: HTMLCanvasElement, frame: OffscreenCanvas, box: OverlayBox) => void
}

export type OverlayAssetState = 'not-applicable' | 'missing' | 'preparing' | 'ready'

interface OverlayBox {
  readonly element: HTMLElement
  layer: OverlayLayer
  kind: OverlayKind | undefined
  assetState: OverlayAssetState
  /** Tell a picture that comes late from the one that was asked for last. */
  requestedRevision: number
  confirmedRevision: number
  confirmedUrl: string
  pendingUrl: string
  effectRevision: number | undefined
  /** Stands there unseen until the next picture of the page, when it starts to fade in. */
  isEntering: boolean
  /** The capture it shows, and how large its box is in pixels. */
  materialId: unknown
  width: number
  height: number
}

interface Surface {
  readonly boxes: Map<number, OverlayBox>
  /** Of boxes that are fading out. */
  readonly removals: Map<number, ReturnType<typeof setTimeout>>
}

const ROOT = 'studio-overlay-layer'
const INVISIBLE = 'opacity(0)'
const MISSING = 'Изображение недоступно'
const LOADING = 'Изображение загружается…'

const fadeSeconds = ({ transitionDuration }: OverlayLayer): number => Math.min(3, Math.max(0, transitionDuration))

/** The size at which the frames of a capture are kept for a box: never larger than the frame, nor than the box needs. */
export function captureOverlayCanvasSize(
  frameWidth: number,
  frameHeight: number,
  boxWidth: number,
  boxHeight: number,
  fit: string,
): { readonly width: number; readonly height: number } {
  const choose = fit === 'contain' ? Math.min : Math.max
  const factor = Math.min(1, choose(boxWidth / frameWidth, boxHeight / frameHeight))
  const size = (length: number) => Math.max(1, Math.ceil(length * factor))
  return { width: size(frameWidth), height: size(frameHeight) }
}

function drawReduced(canvas: HTMLCanvasElement, frame: OffscreenCanvas, box: OverlayBox): void {
  const { width, height } = captureOverlayCanvasSize(frame.width, frame.height, box.width, box.height, box.layer.imageFit)
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  canvas.getContext('2d', { alpha: false })?.drawImage(frame, 0, 0, width, height)
}

/** Lays overlays as boxes over the picture of a page. Every page that paints the same layers shows the same at one moment. */
export function createOverlaySurfaceRenderer({
  document,
  window,
  resolvePreparedImage,
  resolvePreparedVideo,
  drawCapture = drawReduced,
}: OverlaySurfaceRendererOptions) {
  const surfaces = new Map<string, Surface>()
  const frames = new Set<number>()

  function element(className: string, ...children: readonly (Node | string)[]): HTMLElement {
    const made = document.createElement('div')
    made.className = className
    made.append(...children)
    return made
  }

  function surfaceOf(name: string): Surface {
    const surface = surfaces.get(name) ?? { boxes: new Map(), removals: new Map() }
    surfaces.set(name, surface)
    return surface
  }

  function rootOf(container: HTMLElement, name: string, { boxes }: Surface): HTMLElement {
    const known = [...container.children].find(
      (child): child is HTMLElement =>
        child instanceof HTMLElement && child.classList.contains(ROOT) && child.dataset['surface'] === name,
    )
    if (known) return known
    const root = element(ROOT, ...[...boxes.values()].map((box) => box.element))
    root.dataset['surface'] = name
    container.append(root)
    return root
  }

  const repaintGeometry = (box: OverlayBox) => paintOverlayGeometry(box.element, box.layer)
  const videoOf = ({ element: box }: OverlayBox) => box.querySelector('video')

  function pause(box: OverlayBox): void {
    const video = videoOf(box)
    if (video) releaseOverlayVideo(video)
  }

  function remove(surface: Surface, slot: number, box: OverlayBox): void {
    clearTimeout(surface.removals.get(slot))
    surface.removals.delete(slot)
    if (surface.boxes.get(slot) === box) surface.boxes.delete(slot)
    box.requestedRevision++
    pause(box)
    box.element.remove()
    const video = videoOf(box)
    if (video) void rewindOverlayVideo(video, box.layer)
  }

  function appear(box: OverlayBox, seconds: number): void {
    box.isEntering = false
    Object.assign(box.element.style, { transition: `filter ${seconds}s ease-in-out`, filter: '' })
  }

  function fadeOut(surface: Surface, slot: number, box: OverlayBox): void {
    if (surface.removals.has(slot)) return
    pause(box)
    box.isEntering = false
    box.element.style.filter = INVISIBLE
    const milliseconds = Math.ceil(fadeSeconds(box.layer) * 1000)
    surface.removals.set(
      slot,
      setTimeout(() => remove(surface, slot, box), milliseconds),
    )
  }

  function say(box: OverlayBox, state: OverlayAssetState, text = ''): void {
    box.assetState = state
    const status = box.element.querySelector<HTMLElement>('.studio-overlay-status')
    if (!status) return
    status.textContent = text
    status.hidden = text === ''
  }

  function becomeKind(box: OverlayBox, kind: OverlayKind): void {
    pause(box)
    box.kind = kind
    box.requestedRevision++
    Object.assign(box, { confirmedUrl: '', pendingUrl: '', materialId: undefined, assetState: 'not-applicable' })
    box.element.dataset['kind'] = kind
    if (kind === 'image') {
      const status = element('studio-overlay-status')
      status.hidden = true
      box.element.replaceChildren(status)
    } else if (kind === 'lower-third')
      box.element.replaceChildren(
        element('studio-overlay-band', element('studio-overlay-title'), element('studio-overlay-subtitle')),
      )
    else if (kind === 'capture') box.element.replaceChildren()
    else box.element.replaceChildren(element('studio-overlay-text'))
  }

  function putImage(box: OverlayBox, image: HTMLImageElement, url: string, revision: number): void {
    const shown = box.element.querySelector('img')
    if (shown) shown.replaceWith(image)
    else box.element.prepend(image)
    Object.assign(box, { confirmedUrl: url, confirmedRevision: revision, pendingUrl: '' })
    say(box, 'ready')
    repaintGeometry(box)
  }

  function showImage(box: OverlayBox, layer: OverlayLayer): void {
    const url = overlayPictureAddress(layer)
    if (url !== '' && (url === box.confirmedUrl || url === box.pendingUrl)) return
    const revision = ++box.requestedRevision
    box.pendingUrl = url
    if (url === '') return say(box, 'missing', MISSING)
    const prepared = resolvePreparedImage?.(url, layer)
    if (prepared?.complete && prepared.naturalWidth > 0) return putImage(box, prepared, url, revision)

    const hasPicture = () => box.element.querySelector('img') !== null
    if (!hasPicture()) say(box, 'preparing', LOADING)
    const image = document.createElement('img')
    const isAwaited = () => box.kind === 'image' && box.requestedRevision === revision
    image.onload = () => {
      if (isAwaited()) putImage(box, image, url, revision)
    }
    image.onerror = () => {
      if (!isAwaited()) return
      box.pendingUrl = ''
      if (!hasPicture()) say(box, 'missing', MISSING)
    }
    image.draggable = false
    image.src = url
  }

  function createVideo(box: OverlayBox, url: string): HTMLVideoElement {
    const video = document.createElement('video')
    Object.assign(video, { muted: true, playsInline: true, preload: 'auto', src: url })
    video.addEventListener('loadedmetadata', () => {
      if (videoOf(box) === video) repaintGeometry(box)
    })
    return video
  }

  function showVideo(box: OverlayBox, layer: OverlayLayer): void {
    const url = overlayPictureAddress(layer)
    let video = videoOf(box)
    if (!video || video.error || box.confirmedUrl !== url) {
      pause(box)
      video = resolvePreparedVideo?.(url, layer) ?? createVideo(box, url)
      box.confirmedUrl = url
      box.confirmedRevision = ++box.requestedRevision
      box.element.replaceChildren(video)
    }
    followOverlayVideo(video, layer)
  }

  function showCapture(box: OverlayBox, layer: OverlayLayer): void {
    const materialId = ownField(layer.source, 'materialId')
    if (materialId === box.materialId) return
    box.materialId = materialId
    box.element.replaceChildren()
  }

  function writeLine(box: OverlayBox, part: string, text: string): void {
    const line = box.element.querySelector(`.studio-overlay-${part}`)
    if (line && line.textContent !== text) line.textContent = text
  }

  function renderContent(box: OverlayBox, layer: OverlayLayer): void {
    if (box.kind !== layer.kind) becomeKind(box, layer.kind)
    if (layer.kind === 'capture') showCapture(box, layer)
    else if (layer.kind === 'video') showVideo(box, layer)
    else if (layer.kind === 'image') showImage(box, layer)
    else if (layer.kind === 'lower-third') {
      writeLine(box, 'title', layer.text)
      writeLine(box, 'subtitle', layer.subtitle)
    } else writeLine(box, 'text', layer.text || layer.name)
  }

  function styleBox(
    box: OverlayBox,
    layer: OverlayLayer,
    container: HTMLElement,
    { preview }: { readonly preview: boolean },
  ): void {
    const width = container.clientWidth || 1920
    const height = container.clientHeight || 1080
    box.layer = layer
    box.width = (width * layer.width * layer.scale) / 10_000
    box.height = (height * layer.height * layer.scale) / 10_000
    styleOverlayBox(box.element, layer, width)
    // A page that is painted for the program is painted only where overlays are. The band of a lower third has a shadow.
    const shadow = layer.kind === 'lower-third' ? overlayFontSize(layer.fontSize, width) : 0
    box.element.dataset['paintedPiece'] = String(Math.ceil(shadow) + 1)
    if (!box.isEntering) appear(box, preview ? 0 : fadeSeconds(layer))
    const isNewEffect = box.effectRevision !== undefined && box.effectRevision !== layer.effectRevision
    playOverlayEffect(box.element, layer, { restart: !preview && isNewEffect })
    if (!preview) box.effectRevision = layer.effectRevision
    paintOverlayGeometry(box.element, layer)
  }

  function createBox(root: HTMLElement, layer: OverlayLayer): OverlayBox {
    const box = element('studio-overlay-object')
    box.dataset['slot'] = String(layer.slot)
    root.append(box)
    return {
      element: box,
      layer,
      kind: undefined,
      assetState: 'not-applicable',
      requestedRevision: 0,
      confirmedRevision: 0,
      confirmedUrl: '',
      pendingUrl: '',
      effectRevision: undefined,
      isEntering: false,
      materialId: undefined,
      width: 0,
      height: 0,
    }
  }

  function fadeIn(box: OverlayBox): void {
    box.isEntering = true
    Object.assign(box.element.style, { transition: 'none', filter: INVISIBLE })
    const frame = window.requestAnimationFrame(() => {
      frames.delete(frame)
      if (!box.isEntering) return
      // A box that was never laid out has nothing to fade from.
      box.element.getBoundingClientRect()
      appear(box, fadeSeconds(box.layer))
    })
    frames.add(frame)
  }

  return Object.freeze({
    surfaces,

    /** Makes a surface show exactly these layers. A preview neither fades nor restarts anything. */
    paintSurface(
      container: HTMLElement | null | undefined,
      surfaceName: string,
      layers: readonly (OverlayLayer | null)[],
      { preview = false } = {},
    ): void {
      if (!container) return
      const surface = surfaceOf(surfaceName)
      const root = rootOf(container, surfaceName, surface)
      const shown = layers.filter((layer) => layer !== null)
      const slots = new Set(shown.map(({ slot }) => slot))
      for (const [slot, box] of surface.boxes) {
        if (slots.has(slot)) continue
        if (preview) remove(surface, slot, box)
        else fadeOut(surface, slot, box)
      }
      for (const layer of shown) {
        const { slot } = layer
        const known = surface.boxes.get(slot)
        const box = known ?? createBox(root, layer)
        surface.boxes.set(slot, box)
        clearTimeout(surface.removals.get(slot))
        surface.removals.delete(slot)
        renderContent(box, layer)
        styleBox(box, layer, container, { preview })
        if (!known && !preview && fadeSeconds(layer) > 0) fadeIn(box)
      }
    },

    /** Shows a change of one overlay that is still being made. */
    paintLayer(container: HTMLElement, surfaceName: string, slot: number, layer: OverlayLayer): void {
      const box = surfaces.get(surfaceName)?.boxes.get(slot)
      if (!box) return
      renderContent(box, layer)
      styleBox(box, layer, container, { preview: true })
    },

    /** True when an overlay shows this capture. */
    paintCaptureFrame(materialId: string, frame: OffscreenCanvas): boolean {
      const places = [...surfaces.values()].flatMap(({ boxes }) => [...boxes.values()])
      const showing = places.filter((box) => box.kind === 'capture' && box.materialId === materialId)
      for (const box of showing) {
        const known = box.element.querySelector('canvas')
        const canvas = known ?? document.createElement('canvas')
        if (!known) box.element.append(canvas)
        const isResized = rememberPictureSize(canvas, frame)
        drawCapture(canvas, frame, box)
        if (isResized || !known) repaintGeometry(box)
      }
      return showing.length > 0
    },

    dispose(): void {
      for (const frame of frames) window.cancelAnimationFrame(frame)
      frames.clear()
      for (const surface of surfaces.values()) for (const [slot, box] of surface.boxes) remove(surface, slot, box)
      surfaces.clear()
    },
  })
}

export type OverlaySurfaceRenderer = ReturnType<typeof createOverlaySurfaceRenderer>
