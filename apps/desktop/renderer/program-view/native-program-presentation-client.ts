import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { announceSceneFrame, sceneFrameHooks, type FinalComposition } from '../scene/scene-frame.ts'
import { layoutElementOf, measureView, OCCLUSION_SELECTOR, type ViewGeometry } from './view-geometry.ts'

export interface NativeProgramPresentationOptions {
  readonly window: Window
  /** The element that stands for the picture; it stays empty. */
  readonly frame: HTMLElement
  readonly bridge: {
    layout(geometry: ViewGeometry): void
    subscribe(listener: (frame: FinalFrameMetadata) => void): () => void
  }
  /** Says the geometry itself instead of having it measured. */
  readonly projectLayout?: () => ViewGeometry
  readonly embedded?: boolean
  readonly operator?: boolean
  readonly synchronizedOperatorLayout?: boolean
  readonly additionalOcclusionSelector?: string
  /** When this changes, the geometry is told again. */
  readonly identity?: () => unknown
  readonly onError?: (error: unknown) => void
}

/** Dispatched on a view whose output settings have changed. */
export const OUTPUT_PRESENTATION_CHANGED = 'lyr-output-presentation-changed'

const WATCHED_ATTRIBUTES = ['class', 'style', 'hidden', 'open', 'inert']

/** Tells where a program view lies and what covers it, and waits there for the picture of a scene. */
export function createNativeProgramPresentationClient({
  window,
  frame,
  bridge,
  projectLayout,
  embedded = false,
  operator = true,
  synchronizedOperatorLayout = false,
  additionalOcclusionSelector,
  identity = () => undefined,
  onError = () => {},
}: NativeProgramPresentationOptions) {
  const { document } = window
  const isSynchronized = synchronizedOperatorLayout && operator && !embedded && !projectLayout
  const selector = [OCCLUSION_SELECTOR, additionalOcclusionSelector].filter(Boolean).join(', ')
  const bindings = new AbortController()
  const { signal } = bindings

  let expected: FinalComposition | undefined
  let lastNotice: FinalFrameMetadata | undefined
  let settle: ((shown: boolean) => void) | undefined
  let sent = ''
  let pendingFrame = 0
  let resizeQueued = false
  let disposed = false

  function measure(): ViewGeometry {
    if (projectLayout) return projectLayout()
    const geometry = measureView({
      window,
      frame,
      embedded,
      operator,
      selector,
      settings: sceneFrameHooks(frame).outputSettings ?? {},
    })
    return isSynchronized ? { ...geometry, viewport: { width: window.innerWidth, height: window.innerHeight } } : geometry
  }

  function tell(): void {
    if (disposed) return
    try {
      const geometry = measure()
      const text = JSON.stringify([geometry, identity()])
      if (text === sent) return
      sent = text
      bridge.layout(geometry)
    } catch (error) {
      onError(error)
    }
  }

  function measureSoon(): void {
    if (disposed || pendingFrame !== 0) return
    pendingFrame = window.requestAnimationFrame(() => {
      pendingFrame = 0
      tell()
    })
  }

  /** The native picture has to keep up with a window that is being resized. */
  function measureNow(): void {
    if (resizeQueued) return
    resizeQueued = true
    window.cancelAnimationFrame(pendingFrame)
    pendingFrame = 0
    queueMicrotask(() => {
      resizeQueued = false
      tell()
    })
  }

  function arrive(notice: FinalFrameMetadata): void {
    lastNotice = notice
    if (!expected || notice.sceneRevision !== expected.revision) return
    if ((notice.materialId ?? '') !== (expected.materialId ?? '')) return
    frame.dataset['sceneRevision'] = String(notice.sceneRevision)
    frame.dataset['compositionToken'] = notice.token
    settle?.(true)
    settle = undefined
    announceSceneFrame(frame)
  }

  function present(wanted: FinalComposition): Promise<boolean> {
    settle?.(false)
    expected = wanted
    frame.dataset['materialId'] = wanted.materialId ?? ''
    const ready = new Promise<boolean>((resolve) => (settle = resolve))
    sceneFrameHooks(frame).frameReady = ready
    if (lastNotice) arrive(lastNotice)
    measureSoon()
    return ready
  }

  frame.dataset['finalCompositionOwned'] = 'true'
  frame.dataset['nativePresentationOwned'] = 'true'
  sceneFrameHooks(frame).presentFinalComposition = present
  const unsubscribe = bridge.subscribe(arrive)
  const resized = isSynchronized ? measureNow : measureSoon
  const sizes = new ResizeObserver(resized)
  sizes.observe(isSynchronized ? layoutElementOf(frame) : frame)
  const touchesOccluder = (node: Node) =>
    node instanceof HTMLElement && (node.matches(selector) || node.querySelector(selector) !== null)
  const changes = new MutationObserver((records) => {
    const matters = records.some(
      ({ type, target, addedNodes, removedNodes }) =>
        type === 'attributes' ||
        (target instanceof Element && target.closest(selector) !== null) ||
        [...addedNodes, ...removedNodes].some(touchesOccluder),
    )
    if (matters) measureSoon()
  })
  changes.observe(document, { subtree: true, childList: true, attributes: true, attributeFilter: WATCHED_ATTRIBUTES })
  window.addEventListener('resize', resized, { signal })
  for (const name of ['scroll', 'toggle']) document.addEventListener(name, measureSoon, { signal, capture: true })
  frame.addEventListener(OUTPUT_PRESENTATION_CHANGED, measureSoon, { signal })
  measureSoon()

  return Object.freeze({
    present,
    dispose(): void {
      if (disposed) return
      disposed = true
      unsubscribe()
      sizes.disconnect()
      changes.disconnect()
      bindings.abort()
      window.cancelAnimationFrame(pendingFrame)
      settle?.(false)
      const hooks = sceneFrameHooks(frame)
      if (hooks.presentFinalComposition === present) hooks.presentFinalComposition = undefined
      delete frame.dataset['finalCompositionOwned']
      delete frame.dataset['nativePresentationOwned']
    },
  })
}

export type NativeProgramPresentationClient = ReturnType<typeof createNativeProgramPresentationClient>
