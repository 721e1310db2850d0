import { failureOf } from '#contracts/core/coded-error.ts'
import type {
  CompositorCommandFields,
  CompositorCommandResult,
  CompositorCommandType,
} from '#contracts/composition/compositor-protocol.ts'
import { createNativeFrameConsumer } from '../renderer/frame/native-frame-consumer.ts'
import { overlayPictureAddress } from '../renderer/overlay/overlay-picture.ts'
import { createOverlaySurfaceRenderer } from '../renderer/overlay/overlay-surface-renderer.ts'
import { getCompositionLayer } from '../renderer/scene/composition-visual.ts'
import { pageElement } from '../renderer/toolkit/page-element.ts'
import { drawFitted } from './fitted-canvas.ts'
import { createFrameTag } from './frame-tag.ts'
import { createOverlayAssets } from './overlay-assets.ts'
import { createProgramCompositionRenderer } from './program-composition-renderer.ts'
import { createProgramOverlays } from './program-overlays.ts'

const { lyrComposition: bridge } = window
const reportError = (error: unknown) => bridge.reportError(failureOf(error, 'COMPOSITION_FAILED'))

const writeTag = createFrameTag(pageElement<HTMLCanvasElement>(document, '#tag'))
const renderer = createProgramCompositionRenderer({
  window,
  container: pageElement(document, '#composition'),
  writeTag,
  onExternalRequired: bridge.sourceRequired,
  onError: reportError,
})

const overlayAssets = createOverlayAssets({ document, resolveUrl: overlayPictureAddress })

const overlays = createProgramOverlays({
  surface: pageElement(document, '#overlays'),
  painter: createOverlaySurfaceRenderer({
    document,
    window,
    resolvePreparedImage: (url, layer) => overlayAssets.findImage(layer, url),
    resolvePreparedVideo: (url, layer) => overlayAssets.findVideo(layer, url),
    drawCapture: drawFitted,
  }),
  assets: overlayAssets,
  isOnTop: renderer.isOnTop,
  retag: renderer.retag,
  onError: reportError,
})

// What comes from outside the page belongs into the stages, layers and overlays that wait for it.
createNativeFrameConsumer({
  window,
  resolveSurface({ compositionToken, visualGeneration, layerId }) {
    const frame = renderer.stage(compositionToken ?? visualGeneration)?.frame
    return layerId === undefined ? frame : getCompositionLayer(frame, layerId)
  },
  draw: drawFitted,
  drawOverlay: overlays.drawCapture,
})

type Answer<Type extends CompositorCommandType> = CompositorCommandResult<Type> | Promise<CompositorCommandResult<Type>>

const COMMANDS: { readonly [Type in CompositorCommandType]: (fields: CompositorCommandFields<Type>) => Answer<Type> } = {
  configure({ transparent }) {
    document.body.classList.toggle('transparent', transparent)
    // The first title on air must not wait for its letters.
    if (transparent) for (const font of document.fonts) font.load().catch(reportError)
    return true
  },
  prepare: renderer.prepare,
  commit: renderer.commit,
  'begin-transition': renderer.beginTransition,
  accept: renderer.accept,
  revert: renderer.revert,
  discard: renderer.discard,
  'material-preview': renderer.previewMaterial,
  'prepare-overlays': overlays.prewarm,
  overlays: overlays.paint,
}

interface Command {
  readonly id: number
  readonly type: string
}

/** Commands run as they come: a long preparation holds up nobody. */
async function run(command: Command): Promise<void> {
  const { id, type } = command
  try {
    if (!Object.hasOwn(COMMANDS, type)) throw new Error('Неизвестная команда композитора.')
    const answer = COMMANDS[type as CompositorCommandType] as (fields: unknown) => unknown
    bridge.complete({ id, ok: true, result: await answer(command) })
  } catch (error) {
    bridge.complete({ id, ok: false, error: failureOf(error, 'COMPOSITION_COMMAND_FAILED') })
  }
}

bridge.subscribe((command: Command) => void run(command))
bridge.ready()
