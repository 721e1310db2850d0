import { codedError } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { Rectangle, StudioWindow, SurfaceResult, WindowSurfaces } from '#platform/shell.ts'
import { readViewLayout, type ViewLayout } from './view-layout.ts'

export interface NativeProgramPresenterOptions {
  readonly window: StudioWindow
  readonly surfaces: WindowSurfaces
  readonly frameProvider: FrameProviderHandle
  /** Names the surface among all of the studio. */
  readonly id?: string
  /** Where the window's page hears that the surface shows something new. */
  readonly readyChannel?: string
  /** Nothing is kept on a screen for a window that nobody sees. */
  readonly releaseWhenWindowHidden?: boolean
  readonly outputDisplayId?: number
  /** The page says how large it was when it measured, so that the surface never lags behind a window being resized. */
  readonly synchronizedOperatorLayout?: boolean
  readonly onError?: (error: unknown) => void
}

const RETRY_MS = 16

const scaled = ({ x, y, width, height }: Rectangle, factor: number): Rectangle => ({
  x: x * factor,
  y: y * factor,
  width: width * factor,
  height: height * factor,
})

function succeed(result: SurfaceResult): SurfaceResult {
  if (result.ok) return result
  throw codedError('NATIVE_PROGRAM_PRESENT_FAILED', result.message ?? 'Нативный показ недоступен.')
}

/**
 * Shows one program picture in one window, where its page has a place for it. The pixels take their own road; what comes
 * here is only the notice that a new scene is on.
 */
export function createNativeProgramPresenter({
  window,
  surfaces,
  frameProvider,
  id = 'studio2:canonical-program',
  readyChannel = 'lyr2:native-presentation:ready',
  releaseWhenWindowHidden = false,
  outputDisplayId,
  synchronizedOperatorLayout = false,
  onError = () => {},
}: NativeProgramPresenterOptions) {
  let provider = frameProvider
  let displayId = outputDisplayId
  let layout: ViewLayout | undefined
  let lastFrame: FinalFrameMetadata | undefined
  let toldKey: string | undefined
  let bound = false
  let closed = false
  let retry: NodeJS.Timeout | undefined

  const isHidden = () => releaseWhenWindowHidden && (!window.isVisible() || window.isMinimized())

  function release(): void {
    if (bound) surfaces.removeKeyedNativeSurface(id)
    bound = false
  }

  function apply({ mayRetry = true } = {}): void {
    if (closed || window.isDestroyed() || !layout) return
    if (isHidden()) {
      release()
      return
    }
    if (!layout.visible || !lastFrame) {
      if (bound) succeed(surfaces.setKeyedNativeSurfaceVisible(id, false))
      return
    }
    const { viewport, bounds, transform, occlusions } = layout
    const factor = synchronizedOperatorLayout ? window.page.zoomFactor() : 1
    const place = viewport
      ? { ...scaled(bounds, factor), viewport: { width: viewport.width * factor, height: viewport.height * factor } }
      : bounds
    const result = succeed(surfaces.bindFrameProviderSurface(id, window.nativeHandle(), place, provider, displayId))
    if (synchronizedOperatorLayout && result.localGeometryAligned === false) {
      if (mayRetry) tryAgain(RETRY_MS)
      return
    }
    bound = true
    succeed(surfaces.setFrameProviderSurfaceTransform(id, { fit: 'stretch', sceneAspectRatio: 16 / 9, ...transform }))
    succeed(surfaces.setKeyedNativeSurfaceOcclusions(id, viewport ? occlusions.map((hole) => scaled(hole, factor)) : occlusions))
    succeed(surfaces.setKeyedNativeSurfaceVisible(id, true))
  }

  /** Once the window has the size that the page measured; otherwise the page will measure again. */
  function tryAgain(delay: number): void {
    retry ??= setTimeout(() => {
      retry = undefined
      const viewport = layout?.viewport
      if (closed || window.isDestroyed() || !viewport) return
      const content = window.contentBounds()
      const factor = window.page.zoomFactor()
      if (Math.abs(content.width - viewport.width * factor) > 1) return
      if (Math.abs(content.height - viewport.height * factor) > 1) return
      report(() => apply({ mayRetry: delay === 0 }))
    }, delay)
  }

  function report(step: () => void): void {
    try {
      step()
    } catch (error) {
      onError(error)
    }
  }

  const followWindow = () => report(apply)
  const endings = [
    ...(releaseWhenWindowHidden ? (['show', 'hide', 'minimize', 'restore'] as const) : []).map((name) =>
      window.on(name, followWindow),
    ),
    ...(synchronizedOperatorLayout ? [window.on('resize', () => tryAgain(0))] : []),
  ]

  function assertOpen(): void {
    if (closed) throw codedError('NATIVE_PROGRAM_CLOSED', 'NATIVE_PROGRAM_CLOSED')
  }

  return Object.freeze({
    setLayout(given: unknown): void {
      if (closed) return
      const next = readViewLayout(given, { withViewport: synchronizedOperatorLayout })
      if (JSON.stringify(next) === JSON.stringify(layout)) return
      layout = next
      apply()
    },
    consume({ metadata }: { readonly metadata: FinalFrameMetadata }): void {
      if (closed || window.isDestroyed()) return
      const isFirst = !lastFrame
      lastFrame = metadata
      if (isFirst) apply()
      const key = `${metadata.sceneRevision}:${metadata.token}`
      if (key === toldKey) return
      toldKey = key
      window.page.send(readyChannel, metadata)
    },
    setFrameProvider(handle: FrameProviderHandle): void {
      assertOpen()
      // Until another program has shown something, the last picture of the one before must not pass for its own.
      if (handle !== provider) lastFrame = undefined
      provider = handle
      toldKey = undefined
      apply()
    },
    setOutputDisplayId(next: number): void {
      assertOpen()
      displayId = next
      apply()
    },
    /** A page that came back knows nothing: it is told of the present picture again. */
    repeatNotice(): void {
      if (!closed && lastFrame && !window.isDestroyed()) window.page.send(readyChannel, lastFrame)
    },
    async dispose(): Promise<void> {
      if (closed) return
      closed = true
      for (const end of endings) end()
      clearTimeout(retry)
      release()
    },
    diagnostics: () => ({
      closed,
      bound,
      layout,
      lastFrame,
      presentation: bound ? surfaces.getNativeSurfaceDiagnostics(id) : null,
    }),
  })
}

export type NativeProgramPresenter = ReturnType<typeof createNativeProgramPresenter>
