import { codedError } from '#contracts/core/coded-error.ts'
import type { CompositorCommandFields } from '#contracts/composition/compositor-protocol.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { OverlayAssets } from './overlay-assets.ts'

/** Draws overlays over a picture of this page. */
export interface OverlayPainter {
  paintSurface(container: HTMLElement, surfaceName: string, layers: readonly OverlayLayer[]): void
  /** True when an overlay shows this capture. */
  paintCaptureFrame(materialId: string, frame: OffscreenCanvas): boolean
}

export interface ProgramOverlaysOptions {
  /** Covers the picture. */
  readonly surface: HTMLElement
  readonly painter: OverlayPainter
  readonly assets: Pick<OverlayAssets, 'isReady' | 'prepare'>
  readonly isOnTop: (stageToken: string | null) => boolean
  /** Says that the picture on top looks different now. */
  readonly retag: (token: string) => void
  readonly onError: (error: unknown) => void
}

/** Lays the overlays over the program. What is still being loaded joins when it is there; only the newest order counts. */
export function createProgramOverlays({ surface, painter, assets, isOnTop, retag, onError }: ProgramOverlaysOptions) {
  /** Live pictures come as pixels, which only a canvas can scale. */
  const pictures = new Map<string, OffscreenCanvas>()
  /** Of files that can't be shown: told once until they can. */
  const failed = new Set<string>()
  let shown: readonly OverlayLayer[] = []
  let orders = 0

  async function prepare(layer: OverlayLayer): Promise<boolean> {
    const { slot, kind, sourceUrl, source } = layer
    const key = JSON.stringify([slot, kind, sourceUrl, source])
    try {
      await assets.prepare(layer)
      failed.delete(key)
      return true
    } catch (cause) {
      const message = `Оверлей ${slot} недоступен: файл повреждён или отключён.`
      if (!failed.has(key)) onError(codedError('OVERLAY_ASSET_UNAVAILABLE', message, { cause }))
      failed.add(key)
      return false
    }
  }

  return {
    async paint({ layers, token, stageToken }: CompositorCommandFields<'overlays'>): Promise<boolean> {
      const order = ++orders
      const draw = (): boolean => {
        if (order !== orders || !isOnTop(stageToken)) return false
        // An overlay whose new file is still on its way keeps the one that the audience sees.
        shown = layers.flatMap((layer) => (assets.isReady(layer) ? layer : shown.filter(({ slot }) => slot === layer.slot)))
        painter.paintSurface(surface, 'program', shown)
        retag(token)
        return true
      }
      if (!draw()) return false
      // A take waits for this answer, and must not wait for a file.
      for (const layer of layers) if (!assets.isReady(layer)) void prepare(layer).then((isReady) => isReady && draw())
      return true
    },

    /** Films load one after another, since each takes a decoder; pictures together. */
    async prewarm({ layers }: CompositorCommandFields<'prepare-overlays'>): Promise<boolean> {
      for (const layer of layers) if (layer.kind === 'video') await assets.prepare(layer)
      await Promise.all(layers.map(assets.prepare))
      return true
    },

    /** Draws the newest picture of a capture wherever an overlay shows it. */
    drawCapture(materialId: string, pixels: ImageData): void {
      const { width, height } = pixels
      let picture = pictures.get(materialId)
      if (picture?.width !== width || picture.height !== height) picture = new OffscreenCanvas(width, height)
      picture.getContext('2d', { alpha: false })?.putImageData(pixels, 0, 0)
      if (painter.paintCaptureFrame(materialId, picture)) pictures.set(materialId, picture)
      else pictures.delete(materialId)
    },
  }
}
