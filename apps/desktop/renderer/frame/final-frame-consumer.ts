import { errorMessage } from '#contracts/core/coded-error.ts'
import type { FinalFrameMessage } from '#contracts/frame/page-frame-message.ts'
import { announceSceneFrame, replaceSceneContent, sceneFrameHooks, type FinalComposition } from '../scene/scene-frame.ts'
import { subscribeFinalFrames } from './final-frame-hub.ts'
import { createPixelReader, releaseFrame } from './received-frame.ts'

export interface FinalFrameConsumerOptions {
  readonly window: Window
  /** Shows the program's frames and nothing else. */
  readonly frame: HTMLElement
  readonly consumerView?: string
  readonly onError?: (error: unknown) => void
}

/** Draws a program into one of the page's frames, and waits there for the picture of a scene. */
export function createFinalFrameConsumer({ window, frame, consumerView, onError = () => {} }: FinalFrameConsumerOptions) {
  const readPixels = createPixelReader()
  let expected: FinalComposition | undefined
  /** Of a scene that nobody has asked for yet. */
  let early: FinalFrameMessage | undefined
  let lastGeneration = -1
  let settle: ((shown: boolean) => void) | undefined
  let closed = false

  const isExpected = ({ meta }: FinalFrameMessage) =>
    !closed &&
    meta.sceneRevision === expected?.revision &&
    (meta.materialId ?? '') === (expected.materialId ?? '') &&
    meta.generation > lastGeneration

  function show({ meta }: FinalFrameMessage, pixels: ImageData): void {
    const { width, height } = pixels
    const known = frame.querySelector<HTMLCanvasElement>(':scope > canvas[data-final-composition]')
    const canvas = known ?? window.document.createElement('canvas')
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    const context = canvas.getContext('2d', { alpha: false })
    if (!context) throw new Error('FINAL_FRAME_CANVAS_UNAVAILABLE')
    context.putImageData(pixels, 0, 0)
    if (!known) {
      canvas.dataset['finalComposition'] = 'true'
      Object.assign(canvas.style, { display: 'block', width: '100%', height: '100%', objectFit: 'contain' })
      replaceSceneContent(frame, canvas)
    }
    Object.assign(canvas.dataset, { sceneRevision: String(meta.sceneRevision), compositionToken: meta.token })
    lastGeneration = meta.generation
    settle?.(true)
    settle = undefined
    announceSceneFrame(frame)
  }

  async function draw(message: FinalFrameMessage): Promise<void> {
    let failure: string | undefined
    try {
      await readPixels(message.frame, (pixels) => {
        // Something else may have been asked for meanwhile.
        if (isExpected(message)) show(message, pixels)
      })
    } catch (error) {
      failure = errorMessage(error)
      settle?.(false)
      settle = undefined
      onError(error)
    }
    releaseFrame(window, message, failure)
  }

  function receive(message: FinalFrameMessage): void {
    if (!closed && (!expected || message.meta.sceneRevision > expected.revision)) {
      if (early) releaseFrame(window, early)
      early = message
    } else if (isExpected(message)) void draw(message)
    else releaseFrame(window, message)
  }

  function present(wanted: FinalComposition): Promise<boolean> {
    settle?.(false)
    expected = wanted
    frame.dataset['materialId'] = wanted.materialId ?? ''
    const ready = new Promise<boolean>((resolve) => (settle = resolve))
    sceneFrameHooks(frame).frameReady = ready
    const waiting = early
    early = undefined
    if (waiting) receive(waiting)
    return ready
  }

  const unsubscribe = subscribeFinalFrames({ window, receive, ...(consumerView !== undefined && { consumerView }) })
  frame.dataset['finalCompositionOwned'] = 'true'
  sceneFrameHooks(frame).presentFinalComposition = present

  return Object.freeze({
    present,
    dispose(): void {
      if (closed) return
      closed = true
      unsubscribe()
      if (early) releaseFrame(window, early)
      early = undefined
      settle?.(false)
      const hooks = sceneFrameHooks(frame)
      if (hooks.presentFinalComposition === present) hooks.presentFinalComposition = undefined
      delete frame.dataset['finalCompositionOwned']
    },
    diagnostics: () => ({ closed, buffered: early !== undefined, expected, lastGeneration }),
  })
}

export type FinalFrameConsumer = ReturnType<typeof createFinalFrameConsumer>
