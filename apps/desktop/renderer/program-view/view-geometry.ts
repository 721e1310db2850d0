import {
  outputPresentationTransform,
  type OutputPlacement,
  type OutputPresentationTransform,
} from '#domain/output/output-geometry.ts'
import { mergeNativeOcclusions, type PageRectangle } from './merge-native-occlusions.ts'

/** What the main process learns of a place where a program picture is to be seen. */
export interface ViewGeometry {
  readonly bounds: PageRectangle
  readonly visible: boolean
  readonly occlusions: readonly PageRectangle[]
  readonly transform: OutputPresentationTransform & { readonly videoRenderFps?: unknown }
  readonly viewport?: { readonly width: number; readonly height: number }
}

/** What lies over program pictures. */
export const OCCLUSION_SELECTOR = [
  'dialog[open]',
  '[aria-modal="true"]',
  '[role="menu"]',
  '[role="tooltip"]',
  '[popover]:popover-open',
  '[data-native-occlusion]',
  '[data-studio-overlay]',
  '.app-settings-panel-v2',
  '.material-settings-panel-v2',
  '.app-confirm',
  '.capture-sources-modal',
  '.material-quick-menu-v2',
  '.direction-workspace-panel',
].join(', ')

export const MOST_OCCLUSIONS = 64

export interface ViewPlace {
  readonly window: Window
  readonly frame: HTMLElement
  /** The view lies in a pane that scrolls, clips, or covers others. */
  readonly embedded: boolean
  readonly operator: boolean
  readonly selector: string
  readonly settings: OutputPlacement
}

export const layoutElementOf = (frame: HTMLElement): HTMLElement => frame.closest<HTMLElement>('.lyr-stage') ?? frame

function isDisplayed(element: Element, { getComputedStyle }: Window & typeof globalThis): boolean {
  if (element.hasAttribute('hidden') || element.classList.contains('hidden')) return false
  const { display, visibility, opacity } = getComputedStyle(element)
  return display !== 'none' && visibility !== 'hidden' && opacity !== '0'
}

export const areaOf = (element: Element): PageRectangle => {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

const contains = (outer: PageRectangle, inner: PageRectangle) =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.width >= inner.x + inner.width &&
  outer.y + outer.height >= inner.y + inner.height

export function intersection(a: PageRectangle, b: PageRectangle): PageRectangle {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  return { x, y, width: Math.min(a.x + a.width, b.x + b.width) - x, height: Math.min(a.y + a.height, b.y + b.height) - y }
}

function coveringContainer(frame: HTMLElement, selector: string): Element | undefined {
  let outermost: Element | undefined
  for (let element = frame.parentElement; element; element = element.parentElement)
    if (element.matches(selector)) outermost = element
  return outermost
}

/** A pane beside the view's own one lies under it when its level says so. */
function isBelow(element: Element, container: Element | undefined, view: Window & typeof globalThis): boolean {
  if (!container || element.parentElement !== container.parentElement) return false
  const [own, other] = [container, element].map((one) => Number.parseFloat(view.getComputedStyle(one).zIndex))
  return Number.isFinite(own) && Number.isFinite(other) && (other as number) < (own as number)
}

function occludersOf({ window, frame, embedded, selector }: ViewPlace): Element[] {
  const view = window as Window & typeof globalThis
  const container = embedded ? coveringContainer(frame, selector) : undefined
  const shown = [...frame.ownerDocument.querySelectorAll(selector)].filter((element) => {
    // It stands above all pictures, and darkens them with the rest of the desk.
    if (element.closest('dialog:modal')) return false
    const { width, height } = element.getBoundingClientRect()
    if (width <= 0 || height <= 0 || !isDisplayed(element, view)) return false
    return !embedded || (!element.contains(frame) && !isBelow(element, container, view))
  })
  return shown.filter((element) => !shown.some((other) => other !== element && other.contains(element)))
}

/** What the panes around an embedded view leave of it; nothing when one of them hides it. */
function visiblePart(start: HTMLElement, whole: PageRectangle, view: Window & typeof globalThis): PageRectangle | undefined {
  let part = whole
  for (let pane = start.parentElement; pane; pane = pane.parentElement) {
    if (!isDisplayed(pane, view)) return undefined
    const { overflowX, overflowY } = view.getComputedStyle(pane)
    const area = areaOf(pane)
    const [clipsX, clipsY] = [overflowX, overflowY].map((overflow) => /auto|scroll|hidden|clip/.test(overflow))
    part = intersection(part, {
      x: clipsX ? area.x + pane.clientLeft : part.x,
      width: clipsX ? pane.clientWidth : part.width,
      y: clipsY ? area.y + pane.clientTop : part.y,
      height: clipsY ? pane.clientHeight : part.height,
    })
  }
  return part.width > 0 && part.height > 0 ? part : undefined
}

function stripsAround(whole: PageRectangle, part: PageRectangle): PageRectangle[] {
  const right = whole.x + whole.width
  const bottom = whole.y + whole.height
  const partRight = part.x + part.width
  const partBottom = part.y + part.height
  return [
    { ...whole, height: part.y - whole.y },
    { ...whole, y: partBottom, height: bottom - partBottom },
    { x: whole.x, y: part.y, width: part.x - whole.x, height: part.height },
    { x: partRight, y: part.y, width: right - partRight, height: part.height },
  ]
}

export function measureView(place: ViewPlace): ViewGeometry {
  const { window, frame, embedded, operator, settings } = place
  const view = window as Window & typeof globalThis
  const layout = layoutElementOf(frame)
  const bounds = areaOf(layout)
  const areas = occludersOf(place).map(areaOf)
  const part = embedded ? visiblePart(layout, bounds, view) : bounds
  const occlusions = mergeNativeOcclusions([...areas, ...(embedded && part ? stripsAround(bounds, part) : [])])
  const inWindow = intersection(bounds, { x: 0, y: 0, width: window.innerWidth, height: window.innerHeight })
  const visible =
    part !== undefined &&
    frame.closest('[inert]') === null &&
    !areas.some((area) => contains(area, bounds)) &&
    occlusions.length <= MOST_OCCLUSIONS &&
    isDisplayed(layout, view) &&
    inWindow.width > 0 &&
    inWindow.height > 0
  return {
    bounds,
    visible,
    occlusions: occlusions.length <= MOST_OCCLUSIONS ? occlusions : [],
    transform: outputPresentationTransform({ width: bounds.width, height: bounds.height, settings, operator }),
  }
}
