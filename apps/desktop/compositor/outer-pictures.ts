import { ownField } from '#contracts/core/shape.ts'
import type { CompositorSourcePort } from '#contracts/composition/compositor-protocol.ts'
import { createNativeFrameConsumer } from '../renderer/frame/native-frame-consumer.ts'
import { createRawFrameConsumer } from '../renderer/frame/raw-frame-consumer.ts'
import { externalCompositionLayers, getCompositionLayer } from '../renderer/scene/composition-visual.ts'
import { replaceSceneContent, sceneFrameHooks } from '../renderer/scene/scene-frame.ts'
import type { CompositionStage } from './composition-stage.ts'

export interface OuterPicturesOptions {
  readonly window: Window
  readonly findStage: (token: string) => CompositionStage | undefined
  readonly onError: (error: unknown) => void
}

const CANVAS = ['', '.lyr-take-incoming-scene > '].map((holder) => `:scope > ${holder}canvas[data-raw-source]`).join()

function drawCapture(surface: HTMLElement, sourceId: string, bitmap: ImageBitmap): void {
  const { width, height } = bitmap
  const known = surface.querySelector<HTMLCanvasElement>(CANVAS)
  const canvas = known ?? surface.ownerDocument.createElement('canvas')
  const isResized = canvas.width !== width || canvas.height !== height
  if (isResized) Object.assign(canvas, { width, height })
  canvas.getContext('2d', { alpha: false })?.drawImage(bitmap, 0, 0)
  const hooks = sceneFrameHooks(surface)
  if (!known) {
    canvas.dataset['rawSource'] = sourceId
    replaceSceneContent(surface, canvas)
  }
  if (isResized || !known) hooks.configureExternalPresentation?.(canvas)
  hooks.completeExternalPresentation?.(true)
}

/** Draws what comes from outside the page into the stages and layers that wait for it. */
export function createOuterPictures({ window, findStage, onError }: OuterPicturesOptions) {
  createNativeFrameConsumer({
    window,
    resolveSurface({ compositionToken, visualGeneration, layerId }) {
      const frame = findStage(compositionToken ?? visualGeneration)?.frame
      return layerId === undefined ? frame : getCompositionLayer(frame, layerId)
    },
  })

  /** Where the pictures of a capture belong, if anybody still waits for that very capture. */
  function findPlace(stage: CompositionStage | undefined, sourceId: string, layerId?: string): HTMLElement | null | undefined {
    if (!stage) throw new Error('Композиция уже отменена.')
    const layers = layerId === undefined ? [] : externalCompositionLayers(stage.presentation)
    const presentation = layerId === undefined ? stage.presentation : layers.find(({ id }) => id === layerId)?.presentation
    const surface = layerId === undefined ? stage.frame : getCompositionLayer(stage.frame, layerId)
    return ownField(presentation, 'frameSourceId') === sourceId ? surface : undefined
  }

  return {
    /** Follows a capture for as long as its stage lives. Takes the port over in any case. */
    attach({ token, sourceId, layerId }: Exclude<CompositorSourcePort, { readonly overlay: true }>, port: MessagePort): void {
      const stage = findStage(token)
      try {
        const surface = findPlace(stage, sourceId, layerId)
        if (!stage || !surface) throw new Error('Источник видеокадров не соответствует композиции.')
        stage.captures.get(layerId)?.dispose()
        const draw = (bitmap: ImageBitmap) => {
          drawCapture(surface, sourceId, bitmap)
          return true
        }
        stage.captures.set(layerId, createRawFrameConsumer({ port, sourceId, draw, onError }))
      } catch (error) {
        port.close()
        throw error
      }
    },
  }
}
