import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord } from '#contracts/core/shape.ts'
import type { NativeSourceDestination } from '#contracts/frame/native-source-destination.ts'
import {
  PAGE_FRAME_MESSAGE,
  type NativeSourceFrameMessage,
  type NativeSourceFrameMetadata,
} from '#contracts/frame/page-frame-message.ts'
import { rememberPictureSize } from '../scene/picture-size.ts'
import { replaceSceneContent, sceneFrameHooks } from '../scene/scene-frame.ts'
import { releaseStageVideo } from '../scene/stage-video.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { createPixelReader, releaseFrame } from './received-frame.ts'

export interface NativeFrameConsumerOptions {
  readonly window: Window
  /** The scene frame that a destination means, if the page has it now. */
  readonly resolveSurface: (destination: NativeSourceDestination) => HTMLElement | null | undefined
  /** Draws a live source into the overlays that show it. */
  readonly drawOverlay?: (materialId: string, pixels: ImageData) => void
  /** Puts a picture onto its canvas, which stands in its place already. */
  readonly draw?: (canvas: HTMLCanvasElement, pixels: ImageData) => void
}

interface SourceFailure {
  readonly code: string
  readonly message: string
  readonly destinations: readonly NativeSourceDestination[]
}

const CANVAS = ['', '.lyr-take-incoming-scene > '].map((holder) => `:scope > ${holder}canvas[data-native-frame-source]`).join()

function createCanvas(surface: HTMLElement, sourceId: string): HTMLCanvasElement {
  const canvas = surface.ownerDocument.createElement('canvas')
  const { fit = 'contain' } = surface.dataset
  canvas.dataset['nativeFrameSource'] = sourceId
  Object.assign(canvas.style, { width: '100%', height: '100%', objectFit: fit === 'stretch' ? 'fill' : fit })
  return canvas
}

function drawPlain(canvas: HTMLCanvasElement, pixels: ImageData): void {
  const { width, height } = pixels
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) throw new Error('NATIVE_FRAME_CANVAS_UNAVAILABLE')
  context.putImageData(pixels, 0, 0)
}

/** Draws the pictures of native sources wherever the page shows them. */
export function createNativeFrameConsumer({ window, resolveSurface, drawOverlay, draw = drawPlain }: NativeFrameConsumerOptions) {
  const readPixels = createPixelReader()

  /** The surfaces that still show what the picture is for. */
  const surfacesOf = (destinations: readonly NativeSourceDestination[]) =>
    destinations.flatMap((destination) => {
      if (destination.overlay) return []
      const surface = resolveSurface(destination)
      const { materialId, visualGeneration } = surface?.dataset ?? {}
      return surface && materialId === destination.materialId && visualGeneration === destination.visualGeneration
        ? [surface]
        : []
    })

  function show(surface: HTMLElement, { sourceId, generation }: NativeSourceFrameMetadata, pixels: ImageData): void {
    const known = surface.querySelector<HTMLCanvasElement>(CANVAS)
    const canvas = known ?? createCanvas(surface, sourceId)
    const isResized = rememberPictureSize(canvas, pixels)
    const { materialId = '', visualGeneration = '' } = surface.dataset
    Object.assign(canvas.dataset, { sourceFrameGeneration: String(generation), frameMaterialId: materialId })
    if (!known) {
      for (const video of surface.querySelectorAll<HTMLVideoElement>(':scope > video')) releaseStageVideo(video)
      replaceSceneContent(surface, canvas)
    }
    const hooks = sceneFrameHooks(surface)
    if (isResized || canvas.dataset['presentationGeneration'] !== visualGeneration) {
      hooks.configureExternalPresentation?.(canvas)
      canvas.dataset['presentationGeneration'] = visualGeneration
    }
    draw(canvas, pixels)
    hooks.completeExternalPresentation?.(true)
    surface.dispatchEvent(new CustomEvent('lyr-source-frame', { bubbles: true }))
  }

  async function receive(message: NativeSourceFrameMessage): Promise<void> {
    const { frame, meta } = message
    let failure: string | undefined
    try {
      await readPixels(frame, (pixels) => {
        for (const surface of surfacesOf(meta.destinations)) show(surface, meta, pixels)
        for (const { overlay, materialId } of meta.destinations) if (overlay) drawOverlay?.(materialId, pixels)
      })
    } catch (error) {
      failure = errorMessage(error)
      const code = errorCode(error) ?? 'NATIVE_FRAME_DRAW_FAILED'
      reportRuntimeError(window.document, { source: 'nativeSource', code, message: failure })
    }
    releaseFrame(window, message, failure)
  }

  function fail({ code, message, destinations }: SourceFailure): void {
    for (const surface of surfacesOf(destinations)) sceneFrameHooks(surface).completeExternalPresentation?.(false)
    reportRuntimeError(window.document, { source: 'nativeSource', code, message })
  }

  function hear({ source, data }: MessageEvent<unknown>): void {
    if (source !== window || !isRecord(data)) return
    if (data['type'] === PAGE_FRAME_MESSAGE.nativeSource) void receive(data as unknown as NativeSourceFrameMessage)
    else if (data['type'] === 'lyr2-native-source-error') fail(data as unknown as SourceFailure)
  }
  window.addEventListener('message', hear)

  return Object.freeze({ dispose: () => window.removeEventListener('message', hear) })
}
