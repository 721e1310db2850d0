/*
 * Starts the native core on a program entry and remembers the last one it took. Each configure
 * draws a fresh token, registers it with the frames, then hands the core the picture, the canvas
 * and the options under that token. Overlay state and frame rate are read at that moment, so a
 * later change reaches the core through another configure, such as `repeat`.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { ProgramEntry } from './program-entry.ts'
import type { ProgramFrames } from './program-frames.ts'
import type { ProgramOverlays } from './program-overlays.ts'

export interface ConfiguredCoreOptions {
  readonly core: ProgramCore
  readonly frames: Pick<ProgramFrames<ProgramEntry>, 'configure'>
  readonly overlays: Pick<ProgramOverlays, 'handle' | 'revision' | 'isLive'>
  readonly frameRate: number
}

/** The core, and what it was last told to paint. */
export function createConfiguredCore({ core, frames, overlays, frameRate: firstRate }: ConfiguredCoreOptions) {
  let frameRate = firstRate
  let lastToken = 0
  let configured: ProgramEntry | undefined

  /** What is on air already, and black, shows at once; a staged entry waits for its take. */
  function configure(entry: ProgramEntry): void {
    // Counted up even if the core then refuses, so no two attempts share a token.
    const token = ++lastToken
    const { materialId, metadata, size, picture, status } = entry
    const isStaged = status === 'committing'
    frames.configure(token, entry, {
      ...metadata,
      kind: 'final-frame',
      token: String(token),
      materialId,
      overlayRevision: overlays.revision(),
      frameSize: size,
    })
    const canvas = [overlays.handle(), size.width, size.height, frameRate] as const
    const options = {
      transform: { ...picture.transform, ...entry.look },
      frameToken: token,
      transactionId: entry.id,
      transitionId: isStaged ? entry.transition.type : 'cut',
      durationMs: isStaged ? entry.transition.durationMs : 0,
      deferTransition: isStaged,
      liveOverlay: overlays.isLive(),
    }
    // Layers are worked out for the current rate, a single provider is passed as it is. Strict
    // cadence needs both a picture that asks for it and a rate of exactly 60: at 50 it is false.
    const { ok, message } =
      'layersAt' in picture
        ? core.startLayers(picture.layersAt(frameRate), ...canvas, options)
        : core.start(picture.provider, ...canvas, {
            ...options,
            strictBaseCadence: picture.isEveryPictureShown === true && frameRate === 60,
            delayMs: picture.delayMs ?? 0,
          })
    if (!ok) throw codedError('NATIVE_COMPOSITION_FAILED', message ?? 'NATIVE_COMPOSITION_FAILED')
    // Reached only when the core agreed. After a refusal `configured` still names the entry
    // before, and `repeat` would paint that one.
    entry.frameToken = token
    configured = entry
    if (!isStaged) core.accept(token)
  }

  /** While a take is on its way the core belongs to it. */
  async function whenFree(): Promise<void> {
    // Looks again after each wake, because another entry may be committing by then.
    while (configured?.status === 'committing') await configured.published.given
  }

  return Object.freeze({
    configure,
    configured: () => configured,
    whenFree,
    /** Paints the same thing with what has changed around it. */
    repeat(): void {
      if (configured) configure(configured)
    },
    frameRate: () => frameRate,
    // Only stores the number; the core learns of it with the next configure.
    setFrameRate(wanted: number): void {
      frameRate = wanted
    },
  })
}

export type ConfiguredCore = ReturnType<typeof createConfiguredCore>
