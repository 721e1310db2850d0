import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { CompositorPage } from './compositor-page.ts'
import type { ProgramCompositions } from './program-compositions.ts'

export interface OverlayPaintsOptions {
  readonly page: Pick<CompositorPage, 'command'>
  readonly compositions: ProgramCompositions
  /** These layers can be seen now. */
  readonly onPainted: (layers: readonly OverlayLayer[]) => void
}

interface OverlayPaint {
  readonly layers: readonly OverlayLayer[]
  readonly revision: number
  /** The page showed another picture when it was asked. */
  held: boolean
}

/** Lays overlays over whatever the page shows. Only the newest order counts. */
export function createOverlayPaints({ page, compositions, onPainted }: OverlayPaintsOptions) {
  let newest: OverlayPaint | undefined
  let revision = 0

  async function send(paint: OverlayPaint): Promise<boolean> {
    const under = compositions.active()
    const { stageToken } = under ?? { stageToken: null }
    const update = under && compositions.add('updating', { ...under.metadata, overlayRevision: paint.revision }, under.stageToken)
    let painted = false
    try {
      painted = await page.command('overlays', { layers: paint.layers, token: update?.token ?? '0', stageToken })
    } finally {
      // The page may have painted some of it before it gave up on the rest.
      if (!painted && update?.status === 'updating') compositions.remove(update)
    }
    if (paint !== newest) return painted
    if (painted) {
      revision = paint.revision
      onPainted(paint.layers)
      return true
    }
    paint.held = true
    return compositions.active() === under ? false : send(paint)
  }

  return {
    revision: () => revision,
    paint(layers: readonly OverlayLayer[], wanted: number): Promise<boolean> {
      newest = { layers: deepCopy(layers), revision: wanted, held: false }
      return send(newest)
    },
    /** What had to wait for another picture comes now. */
    async replay(): Promise<void> {
      const paint = newest
      if (!paint?.held) return
      paint.held = false
      await send(paint)
    },
  }
}

export type OverlayPaints = ReturnType<typeof createOverlayPaints>
