import { ownField } from '#contracts/core/shape.ts'
import { isPageTransitionSetting, pageTransition } from '#contracts/presentation/page-transition.ts'
import { pageAddress } from '#platform/page/media-address.ts'
import { turnPage } from './page-turns.ts'
import { announceSceneFrame, replaceSceneContent } from './scene-frame.ts'
import type { StagePresentation } from './stage-presentation.ts'

export interface PageRequest {
  readonly frame: HTMLElement
  readonly presentation: StagePresentation
  readonly materialId: string | null
  readonly alt: string
  /** Gives a picture the look that its material asks for. */
  readonly configure: (layer: HTMLImageElement, presentation: StagePresentation) => void
}

/** A page on its way to the frame. */
interface Arrival {
  readonly layer: HTMLImageElement
  /** The newest one for this page: its settings may have changed while it loads. */
  request: PageRequest
  readonly shown: Promise<boolean>
}

/** Two pictures over each other: the visible one in front, the next one behind it until it is turned to. */
interface Pages {
  readonly materialId: string | null
  front: HTMLImageElement
  back: HTMLImageElement
  visibleUrl: string | null
  arrival: Arrival | null
  turning: readonly Animation[]
}

function rest(layer: HTMLImageElement, visible: boolean): void {
  Object.assign(layer.style, {
    position: 'absolute',
    translate: 'none',
    scale: 'none',
    opacity: visible ? '1' : '0',
    visibility: visible ? 'visible' : 'hidden',
    zIndex: visible ? '1' : '0',
  })
}

function createLayer(document: Document, role: 'front' | 'back'): HTMLImageElement {
  const layer = document.createElement('img')
  layer.dataset['pdfSurfaceLayer'] = role
  // In a window of a composition the look of the material replaces this.
  Object.assign(layer.style, { inset: '0', width: '100%', height: '100%', margin: '0' })
  rest(layer, false)
  return layer
}

function dress(layer: HTMLImageElement, { presentation, alt, configure }: PageRequest): void {
  layer.alt = alt
  configure(layer, presentation)
}

const isDecoded = (layer: HTMLImageElement) =>
  layer.decode().then(
    () => layer.naturalWidth > 0,
    () => false,
  )

export interface PageTransitionOptions {
  readonly window: Window
  /** Where the frames find their pages, if not where everybody does. */
  readonly addressOf?: ((mediaUrl: string) => string) | undefined
}

/** Shows page after page of documents, picture folders and slides, each turned as the material says. Only the newest page counts. */
export function createPdfPageTransitionAdapter({ window, addressOf = pageAddress }: PageTransitionOptions) {
  const frames = new WeakMap<HTMLElement, Pages>()

  /** Whatever is on its way no longer arrives; the page shown last stands still. */
  function settle(pages: Pages): void {
    pages.arrival = null
    const { turning } = pages
    pages.turning = []
    for (const animation of turning) animation.cancel()
    rest(pages.front, pages.visibleUrl !== null)
    rest(pages.back, false)
  }

  function cancel(frame: HTMLElement, { retainVisible = false }: { readonly retainVisible?: boolean } = {}): void {
    const pages = frames.get(frame)
    if (!pages) return
    frames.delete(frame)
    settle(pages)
    if (retainVisible) return
    pages.front.remove()
    pages.back.remove()
  }

  function bringIn(pages: Pages, { layer, request }: Arrival): void {
    const { frame, presentation } = request
    if (layer !== pages.front) [pages.front, pages.back] = [layer, pages.front]
    pages.visibleUrl = presentation.url ?? null
    settle(pages)
    pages.front.dataset['pdfSurfaceLayer'] = 'front'
    pages.back.dataset['pdfSurfaceLayer'] = 'back'
    if (!frame.contains(layer)) replaceSceneContent(frame, pages.front, pages.back)
    dress(layer, request)
    announceSceneFrame(frame)
  }

  async function turnTo(pages: Pages, { layer, request }: Arrival): Promise<void> {
    const { settings } = request.presentation
    const type = ownField(settings, 'transitionType')
    const { durationMs } = pageTransition(settings)
    if (!isPageTransitionSetting(type) || type === 'cut' || durationMs === 0) {
      // A hidden page draws no frames that could be waited for.
      if (!window.document.hidden) await new Promise((resolve) => window.requestAnimationFrame(resolve))
      return
    }
    Object.assign(layer.style, { opacity: '1', visibility: 'visible', zIndex: '2' })
    pages.turning = turnPage(pages.front, layer, type, durationMs)
    await Promise.allSettled(pages.turning.map(({ finished }) => finished))
  }

  function load(pages: Pages, layer: HTMLImageElement, request: PageRequest): Promise<boolean> {
    const isCurrent = () => frames.get(request.frame) === pages && pages.arrival === arrival
    async function show(): Promise<boolean> {
      const decoded = await isDecoded(layer)
      if (!isCurrent()) return false
      if (!decoded) {
        pages.arrival = null
        return false
      }
      if (pages.visibleUrl !== null) {
        dress(layer, arrival.request)
        await turnTo(pages, arrival)
        if (!isCurrent()) return false
      }
      bringIn(pages, arrival)
      return true
    }
    layer.src = addressOf(request.presentation.url ?? '')
    const arrival: Arrival = { layer, request, shown: Promise.resolve().then(show) }
    pages.arrival = arrival
    return arrival.shown
  }

  function render(request: PageRequest): Promise<boolean> {
    const { frame, presentation, materialId } = request
    const pages = frames.get(frame)
    if (!pages || pages.materialId !== materialId) {
      cancel(frame, { retainVisible: true })
      const front = createLayer(frame.ownerDocument, 'front')
      const back = createLayer(frame.ownerDocument, 'back')
      const fresh: Pages = { materialId, front, back, visibleUrl: null, arrival: null, turning: [] }
      frames.set(frame, fresh)
      return load(fresh, front, request)
    }

    const { arrival } = pages
    if (presentation.url === pages.visibleUrl) {
      settle(pages)
      dress(pages.front, request)
      return Promise.resolve(true)
    }
    if (arrival && presentation.url === arrival.request.presentation.url) {
      arrival.request = request
      return arrival.shown
    }
    settle(pages)
    return load(pages, pages.visibleUrl === null ? pages.front : pages.back, request)
  }

  return Object.freeze({ render, cancel })
}

export type PdfPageTransitionAdapter = ReturnType<typeof createPdfPageTransitionAdapter>
