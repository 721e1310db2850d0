import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { materialWish, SILENT_GAIN, type SoundSettings } from './claim-wishes.ts'
import type { ClaimWish } from './process-audio-claim.ts'

const CAPTURE_PROGRAMS = ['program', 'stream-program'] as const
type CaptureProgram = (typeof CAPTURE_PROGRAMS)[number]
export const isCaptureProgram = isOneOf(CAPTURE_PROGRAMS)

/** A captured window on its way to a program. */
export interface SceneCapture extends Pick<ClaimWish, 'pid' | 'ownerRootPid' | 'ownerName' | 'verifyWindowOwner'> {
  readonly materialId: string
  readonly surface: CaptureProgram
  readonly settings: SoundSettings
  readonly compositionLayer?: CompositionLayerRequest | undefined
  readonly isCurrent: () => boolean
}

export interface SceneCapturesOptions {
  readonly setClaim: (claimId: string, wish: ClaimWish) => Promise<unknown>
  readonly removeClaim: (claimId: string) => Promise<unknown>
  readonly isOpen: () => boolean
  readonly report: (error: unknown) => void
}

interface Capture {
  readonly token: string
  readonly wish: SceneCapture
  heard: boolean
  /** Its program has not opened its sound yet. */
  waiting: boolean
  nextAt: number
}

const LATER = new Set(['AUDIO_PROCESS_NOT_READY', 'CAPTURE_AUDIO_OWNER_UNAVAILABLE'])
const PAUSE = 900

/** The sounds that belong to what a program shows. */
function tokensOf(presentation: unknown): ReadonlySet<unknown> {
  const layers = compositionPresentationLeaves(presentation as Parameters<typeof compositionPresentationLeaves>[0])
  return new Set([presentation, ...layers.map((layer) => layer.presentation)].map((one) => ownField(one, 'processAudioToken')))
}

/** The sound of captured windows on the programs: silent and at hand while a take is prepared, heard from the moment it is shown. */
export function createSceneCaptures({ setClaim, removeClaim, isOpen, report }: SceneCapturesOptions) {
  const captures = new Map<string, Capture>()
  const claimIdOf = ({ token }: Capture) => `capture:${token}`

  function claimWish({ wish, heard }: Capture): ClaimWish {
    const { settings, surface, compositionLayer, isCurrent: _preparing, ...target } = wish
    const { gainDb, ownerMaterialId } = compositionLayer ?? {}
    const muted = settings['muted'] === true
    return {
      ...target,
      ...materialWish(settings),
      originSurface: surface,
      bus: compositionLayer ? 'material' : 'capture',
      automatic: heard,
      takesOutput: heard,
      enabled: heard && !muted,
      materialMuted: muted,
      gainDb,
      ...(compositionLayer && { compositionGroup: JSON.stringify([surface, ownerMaterialId]) }),
    }
  }

  async function claim(capture: Capture): Promise<void> {
    capture.waiting = false
    try {
      await setClaim(claimIdOf(capture), claimWish(capture))
      // Nobody wanted it any more by then.
      if (!captures.has(capture.token)) await removeClaim(claimIdOf(capture))
    } catch (error) {
      if (!LATER.has(errorCode(error) ?? '')) throw error
      capture.waiting = true
      capture.nextAt = performance.now() + PAUSE
    }
  }

  const claimSoon = (capture: Capture) =>
    claim(capture).catch((error: unknown) => {
      if (isOpen()) report(error)
    })

  return Object.freeze({
    async prepare(wish: SceneCapture): Promise<{ readonly processAudioToken?: string; readonly resourceLease?: ResourceLease }> {
      const { compositionLayer, settings } = wish
      if (compositionLayer && (settings['muted'] === true || compositionLayer.gainDb <= SILENT_GAIN)) return {}
      const capture: Capture = { token: crypto.randomUUID(), wish, heard: false, waiting: false, nextAt: 0 }
      const { token } = capture
      captures.set(token, capture)
      function release(): void {
        if (captures.delete(token) && isOpen()) removeClaim(claimIdOf(capture)).catch(report)
      }
      try {
        await claim(capture)
        if (!wish.isCurrent()) throw codedError('CAPTURE_AUDIO_PREPARATION_CANCELLED', 'Подготовка звука захвата отменена.')
      } catch (error) {
        release()
        throw error
      }
      return { processAudioToken: token, resourceLease: { release } }
    },
    /** From now on these programs sound as they look. What comes is heard before what goes falls silent. */
    show(changes: PresentationChanges): void {
      const changed: Capture[] = []
      for (const surface of CAPTURE_PROGRAMS) {
        if (!Object.hasOwn(changes, surface)) continue
        const shown = tokensOf(ownField(changes, surface))
        for (const capture of captures.values()) {
          if (capture.wish.surface !== surface || capture.heard === shown.has(capture.token)) continue
          capture.heard = !capture.heard
          changed.push(capture)
        }
      }
      for (const capture of changed.toSorted((a, b) => Number(b.heard) - Number(a.heard))) void claimSoon(capture)
    },
    /** Programs that have opened their sound meanwhile. */
    retry(): void {
      const now = performance.now()
      for (const capture of captures.values()) if (capture.waiting && now >= capture.nextAt) void claimSoon(capture)
    },
    clear: () => captures.clear(),
  })
}
