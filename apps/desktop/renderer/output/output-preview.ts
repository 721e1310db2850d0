import type { DirectionId, OutputSourceMode } from '#contracts/output/directions.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import {
  createNativeProgramPresentationClient,
  OUTPUT_PRESENTATION_CHANGED,
} from '../program-view/native-program-presentation-client.ts'
import { sceneFrameHooks } from '../scene/scene-frame.ts'
import { element } from '../toolkit/element.ts'
import type { OutputSettings } from './output-settings.ts'

export interface OutputPreviewOptions {
  readonly document: Document
  readonly nativePresentation: {
    previewLayout(layout: object): void
    subscribePreview(listener: (frame: FinalFrameMetadata) => void): () => void
  }
  readonly settings: () => OutputSettings
  readonly directionId: () => DirectionId
  readonly sourceMode: () => OutputSourceMode
  readonly move: (place: Pick<OutputSettings, 'offsetX' | 'offsetY'>) => void
  readonly onError: (error: unknown) => void
}

interface Drag {
  readonly pointerId: number
  readonly from: { readonly x: number; readonly y: number }
  readonly offset: Pick<OutputSettings, 'offsetX' | 'offsetY'>
  readonly box: DOMRect
}

/** The live picture as the output places it. It can be taken by the mouse and moved. */
export function createOutputPreview(options: OutputPreviewOptions) {
  const { document, nativePresentation, settings, directionId, sourceMode, move, onError } = options
  const frame = element(document, 'div', { class: 'output-preview', 'aria-label': 'Изображение выхода', role: 'img' })
  let drag: Drag | undefined

  const client = createNativeProgramPresentationClient({
    window: document.defaultView ?? window,
    frame,
    embedded: true,
    operator: false,
    // Another program comes only when it is asked for anew.
    identity: () => [directionId(), sourceMode()],
    bridge: {
      layout: (layout) => nativePresentation.previewLayout({ ...layout, directionId: directionId() }),
      subscribe: nativePresentation.subscribePreview,
    },
    onError,
  })

  function endDrag(): void {
    if (drag && frame.hasPointerCapture(drag.pointerId)) frame.releasePointerCapture(drag.pointerId)
    drag = undefined
  }

  frame.addEventListener('pointerdown', (event) => {
    const box = frame.getBoundingClientRect()
    if (event.button !== 0 || drag || box.width === 0 || box.height === 0) return
    event.preventDefault()
    const { offsetX, offsetY } = settings()
    drag = { pointerId: event.pointerId, from: { x: event.clientX, y: event.clientY }, offset: { offsetX, offsetY }, box }
    frame.setPointerCapture(event.pointerId)
  })
  frame.addEventListener('pointermove', ({ pointerId, clientX, clientY }) => {
    if (drag?.pointerId !== pointerId) return
    const { from, offset, box } = drag
    move({
      offsetX: offset.offsetX + ((clientX - from.x) / box.width) * 100,
      offsetY: offset.offsetY + ((clientY - from.y) / box.height) * 100,
    })
  })
  for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) frame.addEventListener(type, endDrag)

  return {
    frame,
    endDrag,
    show(): void {
      sceneFrameHooks(frame).outputSettings = settings()
      frame.dispatchEvent(new Event(OUTPUT_PRESENTATION_CHANGED))
    },
    dispose(): void {
      endDrag()
      client.dispose()
    },
  }
}
