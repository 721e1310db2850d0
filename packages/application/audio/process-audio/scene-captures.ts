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
export interface SceneCapture {
  readonly materialId: string
  readonly surface: CaptureProgram
  readonly settings: SoundSettings
  readonly compositionLayer?: CompositionLayerRequest | undefined
  /** Whose window it is now: a closed program may be back as another process. */
  readonly findOwner: () => Promise<{ readonly pid: number; readonly name: string } | undefined>
  readonly isCurrent: () => boolean
}

export interface SceneCapturesOptions {
  readonly setClaim: (claimId: string, wish: ClaimWish) => Promise<unknown>
  readonly removeClaim: (claimId: string) => Promise<unknown>
  /** Whether the sound behind a claim has ended. */
  readonly hasFailed: (claimId: string) => boolean
  readonly isOpen: () => boolean
  readonly report: (error: unknown) => void
}

interface Capture {
  readonly token: string
  readonly wish: SceneCapture
  heard: boolean
  /** The process whose sound it has; 0 before there is one. */
  pid: number
  nextLook: number
}

const LOOK_EVERY = 900

/** The sounds that belong to what a program shows. */
function tokensOf(presentation: unknown): ReadonlySet<unknown> {
  const layers = compositionPresentationLeaves(presentation as Parameters<typeof compositionPresentationLeaves>[0])
  return new Set([presentation, ...layers.map((layer) => layer.presentation)].map((one) => ownField(one, 'processAudioToken')))
}

/** The sound of captured windows on the programs: silent and at hand while a take is prepared, heard from the moment it is shown. */
export function createSceneCaptures({ setClaim, removeClaim, hasFailed, isOpen, report }: SceneCapturesOptions) {
  const captures = new Map<string, Capture>()
  const claimIdOf = ({ token }: Capture) => `capture:${token}`

  function claimWish({ wish, heard, pid }: Capture, ownerName: string): ClaimWish {
    const { materialId, settings, surface, compositionLayer } = wish
    const muted = settings['muted'] === true
    return {
      materialId,
      pid,
      // Browsers and their like play their sound in processes of their own.
      ownerRootPid: pid,
      ownerName,
      // A page that is paused plays nothing, and is listened to all the same.
      prearmPowerPoint: true,
      ...materialWish(settings),
      originSurface: surface,
      bus: compositionLayer ? 'material' : 'capture',
      automatic: heard,
      takesOutput: heard,
      enabled: heard && !muted,
      materialMuted: muted,
      ...(compositionLayer && {
        gainDb: compositionLayer.gainDb,
        compositionGroup: JSON.stringify([surface, compositionLayer.ownerMaterialId]),
      }),
    }
  }

  async function claim(capture: Capture): Promise<void> {
    const id = claimIdOf(capture)
    const owner = await capture.wish.findOwner()
    if (!owner || !captures.has(capture.token)) return
    if (capture.pid !== 0 && capture.pid !== owner.pid) await removeClaim(id)
    capture.pid = owner.pid
    try {
      await setClaim(id, claimWish(capture, owner.name))
    } catch (error) {
      // Without a sound server there is nothing to hear yet, and the picture can be shown all the same.
      if (errorCode(error) !== 'AUDIO_PROCESS_NOT_READY') throw error
      capture.pid = 0
    }
    // Nobody wanted it any more by then.
    if (!captures.has(capture.token)) await removeClaim(id)
  }

  /** Its program was closed, and is back as another process. */
  async function follow(capture: Capture): Promise<void> {
    const owner = await capture.wish.findOwner()
    if (owner && owner.pid !== capture.pid) await claim(capture)
  }

  function quietly(work: Promise<void>): void {
    work.catch((error: unknown) => {
      if (isOpen()) report(error)
    })
  }

  return Object.freeze({
    async prepare(wish: SceneCapture): Promise<{ readonly processAudioToken?: string; readonly resourceLease?: ResourceLease }> {
      const { compositionLayer, settings } = wish
      if (compositionLayer && (settings['muted'] === true || compositionLayer.gainDb <= SILENT_GAIN)) return {}
      const capture: Capture = { token: crypto.randomUUID(), wish, heard: false, pid: 0, nextLook: 0 }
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
      for (const capture of changed.toSorted((a, b) => Number(b.heard) - Number(a.heard))) quietly(claim(capture))
    },
    /** Brings back the sound of programs that were closed and started anew. */
    lookAfterLost(): void {
      const now = performance.now()
      for (const capture of captures.values()) {
        if (now < capture.nextLook) continue
        capture.nextLook = now + LOOK_EVERY
        if (capture.pid === 0 || hasFailed(claimIdOf(capture))) quietly(follow(capture))
      }
    },
    clear: () => captures.clear(),
  })
}
