import { errorCode, isTimeout } from '#contracts/core/coded-error.ts'
import type { OverlayLayer, OverlayState } from '#contracts/overlay/overlay-state.ts'
import { visibleOverlays } from '#domain/overlay/overlay-layers.ts'

export interface OverlayFollowerOptions {
  readonly snapshot: () => OverlayState
  readonly paint: (layers: readonly OverlayLayer[], revision: number) => Promise<unknown>
  readonly report: (error: unknown) => void
}

const AGAIN_AFTER_MS = 1000

const willPass = (error: unknown) => isTimeout(error) || errorCode(error) === 'COMPOSITION_RENDERER_GONE'

/**
 * Keeps the newest overlays on the program. What changes while they are being painted comes in one step, and what a busy
 * machine did not paint in time, or a page that just ended, comes later: the operator sees it as shown.
 */
export function createOverlayFollower({ snapshot, paint, report }: OverlayFollowerOptions) {
  let isPainting = false
  let disposed = false
  let again: ReturnType<typeof setTimeout> | undefined

  /** Answers whether it is worth another attempt. */
  async function attempt(state: OverlayState): Promise<boolean> {
    try {
      await paint(visibleOverlays(state), state.revision)
      return false
    } catch (error) {
      report(error)
      return willPass(error)
    }
  }

  async function follow(): Promise<void> {
    if (isPainting || disposed) return
    clearTimeout(again)
    isPainting = true
    let isLate = false
    for (let tried = -1, state = snapshot(); state.revision !== tried && !disposed; state = snapshot()) {
      tried = state.revision
      isLate = await attempt(state)
    }
    isPainting = false
    if (isLate && !disposed) again = setTimeout(() => void follow(), AGAIN_AFTER_MS)
  }

  return Object.freeze({
    follow,
    dispose(): void {
      disposed = true
      clearTimeout(again)
    },
  })
}
