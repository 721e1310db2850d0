/*
 * Builds a composition from page elements: a viewport, a canvas in it, and a frame for each layer
 * that isn't audio, filled by the caller's `renderLayer`. `createCompositionVisual` returns the
 * viewport with a promise for its pictures; with `deferPlayback` the films stay still until
 * `startPlayback`. `updateCompositionGeometry` later finds the canvas by its data attributes and
 * sizes it against the viewport. The remaining functions look up layers, in the page or in the
 * presentation.
 */
import type { CompositionPresentationLayer } from '#contracts/composition/composition-presentation.ts'
import { ownField } from '#contracts/core/shape.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { hasLayerGeometry, layerLook } from '#domain/composition/layer-look.ts'
import { pictureTransformStyle } from '#domain/presentation/picture-transform.ts'
import { readVisualCrop, visualCropInsetPath } from '#domain/presentation/visual-crop.ts'
import { applyCompositionWindowGeometry, backgroundOf, fitOf } from './material-presentation-style.ts'
import { sceneFrameHooks } from './scene-frame.ts'
import type { StagePresentation } from './stage-presentation.ts'
import { playVideo, unloadVideo } from './stage-video.ts'

export interface CompositionVisualOptions {
  readonly document: Document
  readonly presentation: StagePresentation
  /** Draws one layer into its frame. */
  readonly renderLayer: (frame: HTMLElement, presentation: StagePresentation, materialId: string) => unknown
  /** Visual generation of the frame that the composition is for. */
  readonly token: string
  /** Holds the films until `startPlayback`. */
  readonly deferPlayback?: boolean
}

interface LayerFrame {
  readonly frame: HTMLElement
  /** A film that this page plays and that waits for the start. */
  readonly waits: boolean
}

/**
 * A film with a `nativeSourceId` isn't started through a `video` element here, so it is never held
 * back.
 */
const isPagePlayed = ({ kind, nativeSourceId }: StagePresentation) => kind === 'video' && !nativeSourceId

function createLayerFrame(
  document: Document,
  layer: CompositionPresentationLayer,
  place: number,
  generation: string,
): HTMLElement {
  // Position and size are percentages of the canvas, so layers keep their places when it is
  // resized: x 25 with width 50 covers the middle half.
  const { id, role, x, y, width, height } = layer
  const frame = document.createElement('div')
  frame.className = 'scene-frame'
  Object.assign(frame.dataset, { compositionLayerId: id, compositionLayerRole: role, visualGeneration: generation })
  Object.assign(frame.style, {
    position: 'absolute',
    inset: 'auto',
    left: `${x}%`,
    top: `${y}%`,
    width: `${width}%`,
    height: `${height}%`,
    overflow: 'hidden',
    zIndex: String(place),
  })
  if (hasLayerGeometry(layer)) {
    frame.dataset['compositionLayerGeometry'] = 'true'
    // Makes container units inside the frame measure this frame and not the whole viewport.
    frame.style.containerType = 'size'
  }
  return frame
}

/** A composition drawn with the page's own elements, one frame for each layer that can be seen. */
export function createCompositionVisual({
  document,
  presentation,
  renderLayer,
  token,
  deferPlayback = false,
}: CompositionVisualOptions) {
  const viewport = document.createElement('div')
  viewport.dataset['compositionVisual'] = ''
  // As a size container, the viewport is what the `cqw` and `cqh` of `CANVAS_SIZE` are measured
  // against.
  Object.assign(viewport.style, { position: 'absolute', inset: '0', overflow: 'hidden', containerType: 'size' })
  const canvas = document.createElement('div')
  canvas.dataset['compositionCanvas'] = ''
  // Only an exact `true` clears the background; any other value leaves it black.
  const isClear = ownField(presentation, 'transparentCompositionForeground') === true
  Object.assign(canvas.style, { position: 'absolute', overflow: 'hidden', background: isClear ? 'transparent' : '#000' })
  viewport.append(canvas)

  const { layers = [] } = presentation
  // Drawing a layer raises its generation by one: then it is that of the whole.
  const generation = String(Number(token) - 1)
  const frames = layers.flatMap((layer, index): LayerFrame[] => {
    if (layer.presentation.kind === 'audio') return []
    // The place comes from the index in the full list, so a skipped audio layer leaves a gap but
    // the stacking order holds. For token "8" the frame starts at generation "7".
    const frame = createLayerFrame(document, layer, index + 1, generation)
    canvas.append(frame)
    const isHeld = deferPlayback && isPagePlayed(layer.presentation)
    // The order of the spreads matters: the look overrides the layer's own values, and `playing:
    // false` comes last so that nothing starts a held film.
    const shown = { ...layer.presentation, ...layerLook(presentation, layer), ...(isHeld && { playing: false }) }
    renderLayer(frame, shown, layer.materialId)
    // A film that was not meant to play is held too but doesn't wait, so `startPlayback` won't
    // call `playVideo` for it.
    return [{ frame, waits: isHeld && layer.presentation.playing === true }]
  })

  // `ready` reads the hooks after all layers are drawn. One frame that answers anything but `true`
  // makes it false; with no frames it is true.
  return Object.freeze({
    viewport,
    /** Whether every layer shows its picture. */
    ready: Promise.all(frames.map(async ({ frame }) => sceneFrameHooks(frame).frameReady)).then((shown) =>
      shown.every((layer) => layer === true),
    ),
    startPlayback(): void {
      for (const { frame, waits } of frames) {
        // Frames that don't wait, or have no `video` element, are started through their own hook
        // if they set one.
        const video = waits ? frame.querySelector('video') : null
        if (video) void playVideo(video)
        else sceneFrameHooks(frame).startCompositionPlayback?.()
      }
    },
    dispose(): void {
      for (const { frame } of frames) {
        // Pending drawing is cancelled before the films are unloaded and the viewport leaves the
        // page.
        sceneFrameHooks(frame).cancelPendingPresentation?.()
        for (const video of frame.querySelectorAll('video')) unloadVideo(video)
      }
      viewport.remove()
    },
  })
}

/**
 * The canvas lies directly in the frame's viewport or, during a take, in that of the incoming
 * scene. `join()` puts a comma between the two, which makes one selector list.
 */
const CANVAS = ['', '.lyr-take-incoming-scene > ']
  .map((holder) => `:scope > ${holder}[data-composition-visual] > [data-composition-canvas]`)
  .join()

/**
 * Both fits keep 16:9. In a viewport of 1000 by 1000, `contain` gives 1000 by 562.5 and `cover`
 * about 1778 by 1000.
 */
const CANVAS_SIZE = {
  stretch: { width: '100%', height: '100%' },
  contain: { width: 'min(100cqw, 100cqh * 16 / 9)', height: 'min(100cqh, 100cqw * 9 / 16)' },
  cover: { width: 'max(100cqw, 100cqh * 16 / 9)', height: 'max(100cqh, 100cqw * 9 / 16)' },
} as const

/** Fits the composition in a frame, and places it by the settings of its material. */
export function updateCompositionGeometry(frame: HTMLElement, presentation: StagePresentation): void {
  const canvas = frame.querySelector<HTMLElement>(CANVAS)
  if (!canvas) return
  const { settings = {} } = presentation
  frame.style.background = backgroundOf(presentation)
  // A window scale hands the placing to another function, and the fit below is not applied.
  if (presentation.compositionWindowScale !== undefined) {
    applyCompositionWindowGeometry(canvas, presentation, settings)
    return
  }
  // Left and top put the canvas's corner in the middle; the translation by half its own size then
  // centres it, whatever the fit made of it.
  Object.assign(canvas.style, {
    ...CANVAS_SIZE[fitOf(presentation)],
    left: '50%',
    top: '50%',
    transform: `translate(-50%, -50%) ${pictureTransformStyle(settings)}`,
    clipPath: visualCropInsetPath(readVisualCrop(settings)),
  })
}

export function getCompositionLayer(root: ParentNode | null | undefined, layerId: string): HTMLElement | null {
  // The id is escaped because a quote or backslash in it would break the selector.
  return root?.querySelector<HTMLElement>(`[data-composition-layer-id="${CSS.escape(layerId)}"]`) ?? null
}

/** The layers, at every depth, whose pictures come from outside the page's own elements. */
export function externalCompositionLayers(
  presentation: StagePresentation | null | undefined,
): readonly CompositionPresentationLayer[] {
  return compositionPresentationLeaves(presentation).filter(({ presentation: { kind, nativeSourceId } }) =>
    Boolean(nativeSourceId || kind === 'capture' || kind === 'pptx'),
  )
}
