import { pageAddress } from '#platform/page/media-address.ts'
import { createCompositionVisual, updateCompositionGeometry } from './composition-visual.ts'
import { applyMaterialPresentation, backgroundOf, fitOf } from './material-presentation-style.ts'
import type { PdfPageTransitionAdapter } from './pdf-page-transition-adapter.ts'
import { announceSceneFrame, replaceSceneContent, sceneFrameHooks } from './scene-frame.ts'
import type { StagePresentation } from './stage-presentation.ts'
import { configureStageVideo, releaseStageVideo, startPosition, synchronizeVideo, unloadVideo } from './stage-video.ts'

export interface RenderOptions {
  readonly materialId: string | null
  /** Text alternative of the picture. */
  readonly alt?: string
  /** What an empty frame says. */
  readonly emptyText?: string
  readonly transitionAdapter: PdfPageTransitionAdapter
  /** Where the frame finds its media, if not where everybody does. */
  readonly addressOf?: ((mediaUrl: string) => string) | undefined
  /** Brings a film that is already there to the given position and play state. */
  readonly synchronizeClock?: boolean
  /** Holds the films of a composition until they are started. */
  readonly deferCompositionPlayback?: boolean
}

/** One request to draw into a frame. Only the newest one of a frame may change it. */
interface Drawing {
  readonly document: Document
  readonly frame: HTMLElement
  readonly generation: string
  readonly options: RenderOptions
  isCurrent(): boolean
  /** Tells who waits whether the frame shows what was asked for. Only the first word counts. */
  settle(shown: boolean): void
}

const PAGE_KINDS: readonly string[] = ['pdf', 'image-folder', 'pptx-static']
const LIVE_KINDS: readonly string[] = ['capture', 'pptx']
const SEEK_TOLERANCE = 0.02

/** The newest drawing of each frame. */
const drawings = new WeakMap<HTMLElement, Drawing>()

function begin(document: Document, frame: HTMLElement, options: RenderOptions): Drawing {
  // What is drawn already stays until something takes its place.
  drawings.get(frame)?.settle(false)
  const generation = String(Number(frame.dataset['visualGeneration'] ?? 0) + 1)
  frame.dataset['visualGeneration'] = generation
  let settle: (shown: boolean) => void = () => {}
  const hooks = sceneFrameHooks(frame)
  hooks.frameReady = new Promise((resolve) => (settle = resolve))
  hooks.cancelPendingPresentation = () => settle(false)
  hooks.configureExternalPresentation = undefined
  hooks.completeExternalPresentation = undefined
  hooks.startCompositionPlayback = undefined
  const isCurrent = () => frame.dataset['visualGeneration'] === generation
  const drawing = { document, frame, generation, options, isCurrent, settle }
  drawings.set(frame, drawing)
  return drawing
}

function markFrame({ frame, options }: Drawing, presentation: StagePresentation): void {
  frame.dataset['materialId'] = options.materialId ?? ''
  frame.dataset['surfaceId'] = presentation.surfaceId ?? ''
  frame.dataset['fit'] = fitOf(presentation)
}

function drawNothing({ document, frame, options, settle }: Drawing): void {
  options.transitionAdapter.cancel(frame)
  for (const mark of ['surfaceId', 'fit', 'materialId']) delete frame.dataset[mark]
  frame.style.background = ''
  const shown = frame.querySelector(':scope > [data-empty-scene]')
  const placeholder = shown ?? document.createElement('span')
  placeholder.setAttribute('data-empty-scene', 'true')
  placeholder.textContent = options.emptyText ?? ''
  if (!shown) replaceSceneContent(frame, placeholder)
  settle(true)
}

function drawComposition(drawing: Drawing, presentation: StagePresentation): void {
  const { document, frame, generation, options, isCurrent, settle } = drawing
  const { transitionAdapter, addressOf, synchronizeClock, deferCompositionPlayback } = options
  transitionAdapter.cancel(frame, { retainVisible: true })
  const visual = createCompositionVisual({
    document,
    presentation,
    token: generation,
    deferPlayback: deferCompositionPlayback,
    renderLayer: (layer, shown, materialId) =>
      renderPresentation(document, layer, shown, {
        materialId,
        transitionAdapter,
        addressOf,
        synchronizeClock,
        deferCompositionPlayback,
      }),
  })
  markFrame(drawing, presentation)
  replaceSceneContent(frame, visual.viewport)
  const hooks = sceneFrameHooks(frame)
  hooks.releaseContent = visual.dispose
  hooks.startCompositionPlayback = visual.startPlayback
  hooks.cancelPendingPresentation = () => {
    settle(false)
    visual.dispose()
  }
  updateCompositionGeometry(frame, presentation)
  frame.dispatchEvent(new CustomEvent('lyr-composition-visual-mounted', { bubbles: true, detail: presentation }))
  visual.ready.then(
    (ready) => {
      const shown = ready && isCurrent()
      if (shown) announceSceneFrame(frame)
      settle(shown)
    },
    () => settle(false),
  )
}

/** Somebody else brings the picture; he finds the frame by its marks and reports through its hooks. */
function awaitExternalPicture(drawing: Drawing, presentation: StagePresentation): void {
  const { frame, options, isCurrent, settle } = drawing
  options.transitionAdapter.cancel(frame, { retainVisible: true })
  markFrame(drawing, presentation)
  frame.style.background = backgroundOf(presentation)
  const hooks = sceneFrameHooks(frame)
  let completed = false
  hooks.configureExternalPresentation = (element) => {
    if (isCurrent()) applyMaterialPresentation(frame, element, presentation)
  }
  hooks.completeExternalPresentation = (shown) => {
    if (completed) return
    completed = true
    if (shown && isCurrent()) announceSceneFrame(frame)
    settle(shown && isCurrent())
  }
}

function drawPage({ frame, options, settle }: Drawing, presentation: StagePresentation): void {
  const { materialId, alt = '', transitionAdapter } = options
  frame.dataset['materialId'] = materialId ?? ''
  transitionAdapter
    .render({
      frame,
      presentation,
      materialId,
      alt,
      configure: (layer, shown) => applyMaterialPresentation(frame, layer, shown),
    })
    .then(settle, () => settle(false))
}

async function pictureLoaded(picture: HTMLImageElement): Promise<boolean> {
  await picture.decode()
  return picture.naturalWidth > 0
}

/** Waits for an event of a film, or for its failure. */
function filmReaches(video: HTMLVideoElement, event: 'loadeddata' | 'seeked'): Promise<boolean> {
  return new Promise((resolve) => {
    video.addEventListener(event, () => resolve(true), { once: true })
    video.addEventListener('error', () => resolve(false), { once: true })
  })
}

/** A film comes in with the picture at which it is to go on, never with its first one. */
async function filmLoaded(video: HTMLVideoElement, presentation: StagePresentation, isCurrent: () => boolean): Promise<boolean> {
  if (video.readyState < video.HAVE_CURRENT_DATA && !(await filmReaches(video, 'loadeddata'))) return false
  if (!isCurrent()) return false
  const position = startPosition(video, presentation)
  if (Math.abs(video.currentTime - position) <= SEEK_TOLERANCE) return true
  const reached = filmReaches(video, 'seeked')
  video.currentTime = position
  return reached
}

function createStageVideo(document: Document): HTMLVideoElement {
  const video = document.createElement('video')
  video.crossOrigin = 'anonymous'
  video.playsInline = true
  video.preload = 'auto'
  video.muted = true
  return video
}

function createPicture(document: Document, alt: string): HTMLImageElement {
  const picture = document.createElement('img')
  picture.alt = alt
  picture.draggable = false
  return picture
}

async function drawNewMedia(drawing: Drawing, presentation: StagePresentation & { readonly url: string }): Promise<void> {
  const { document, frame, options, isCurrent, settle } = drawing
  const { materialId, alt = '', addressOf = pageAddress } = options
  const media = presentation.kind === 'video' ? createStageVideo(document) : createPicture(document, alt)
  media.src = addressOf(presentation.url)
  const isVideo = media instanceof HTMLVideoElement
  const loaded = isVideo ? filmLoaded(media, presentation, isCurrent) : pictureLoaded(media)
  const shown = (await loaded.catch(() => false)) && isCurrent()
  if (!shown) {
    if (isVideo) unloadVideo(media)
    settle(false)
    return
  }
  replaceSceneContent(frame, media)
  applyMaterialPresentation(frame, media, presentation)
  frame.dataset['materialId'] = materialId ?? ''
  if (isVideo) {
    sceneFrameHooks(frame).releaseContent = () => releaseStageVideo(media)
    configureStageVideo(frame, media, presentation, materialId)
    synchronizeVideo(media, presentation)
  }
  announceSceneFrame(frame)
  settle(true)
}

function drawMedia(drawing: Drawing, presentation: StagePresentation & { readonly url: string }): void {
  const { frame, options, settle } = drawing
  const { materialId, alt = '', transitionAdapter, addressOf = pageAddress, synchronizeClock } = options
  transitionAdapter.cancel(frame, { retainVisible: true })
  const selector = presentation.kind === 'video' ? 'video' : 'img'
  const media = frame.querySelector<HTMLVideoElement | HTMLImageElement>(`:scope > ${selector}`)
  const isSame = frame.dataset['materialId'] === materialId && media?.getAttribute('src') === addressOf(presentation.url)
  if (!media || !isSame) {
    void drawNewMedia(drawing, presentation)
    return
  }
  applyMaterialPresentation(frame, media, presentation)
  if (media instanceof HTMLVideoElement) {
    configureStageVideo(frame, media, presentation, materialId)
    if (synchronizeClock && media.readyState >= media.HAVE_METADATA) synchronizeVideo(media, presentation)
  } else media.alt = alt
  settle(true)
}

/**
 * Puts a prepared material into a scene frame. The old picture stays until the new one can be seen, and a picture that comes
 * after a newer request never shows. Answers whether the frame has something to show; whether it does show it tells
 * `frameReady` of the frame's hooks.
 */
export function renderPresentation(
  document: Document,
  frame: HTMLElement,
  presentation: StagePresentation | null,
  options: RenderOptions,
): boolean {
  const { presentFinalComposition } = sceneFrameHooks(frame)
  if (presentFinalComposition) {
    const revision = Number(frame.dataset['finalCompositionRevision'])
    presentFinalComposition({ revision, materialId: options.materialId })
    return presentation !== null
  }

  const drawing = begin(document, frame, options)
  if (presentation?.kind === 'composition') drawComposition(drawing, presentation)
  else if (presentation && (presentation.nativeSourceId || LIVE_KINDS.includes(presentation.kind)))
    awaitExternalPicture(drawing, presentation)
  else if (!presentation?.url) {
    drawNothing(drawing)
    return false
  } else if (PAGE_KINDS.includes(presentation.kind)) drawPage(drawing, presentation)
  else drawMedia(drawing, { ...presentation, url: presentation.url })
  return true
}
