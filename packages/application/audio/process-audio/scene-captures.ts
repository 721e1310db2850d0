import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { materialWish, SILENT_GAIN, type SoundSettings } from './claim-wishes.ts'
import type { ClaimWish } from './process-audio-claim.ts'

const CAPTURE_PROGRAMS = ['program', 'stream-program'] as const
type CaptureProgram = (typeof CAPTURE_PROGRAMS)[number]
export const isCaptureProgram = isOneOf(CAPTURE_PROGRAMS)

/** A captured window or screen on its way to a program, or with a sound of its own. */
export interface SceneCapture {
  readonly materialId: string
  /** "shared": heard at once and until it is let go, whatever the programs show. */
  readonly surface: CaptureProgram | 'shared'
  readonly settings: SoundSettings
  readonly compositionLayer?: CompositionLayerRequest | undefined
  /** Whose window it is now: a closed program may be back as another process. A screen belongs to all of them. */
  readonly findOwner: () => Promise<CaptureOwner | 'everybody' | undefined>
  readonly isCurrent: () => boolean
}

export interface CaptureOwner {
  readonly pid: number
  readonly name: string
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
  settings: SoundSettings
  heard: boolean
  /** Its sound was there to be had when it was asked for last. */
  isClaimed: boolean
  nextLook: number
}

const LOOK_EVERY = 900

/** The sounds that belong to what a program shows. */
function tokensOf(presentation: unknown): ReadonlySet<unknown> {
  const layers = compositionPresentationLeaves(presentation as Parameters<typeof compositionPresentationLeaves>[0])
  return new Set([presentation, ...layers.map((layer) => layer.presentation)].map((one) => ownField(one, 'processAudioToken')))
}

/** The sound of captured windows and screens on the programs: silent and at hand while a take is prepared, heard from the moment it is shown. */
export function createSceneCaptures({ setClaim, removeClaim, hasFailed, isOpen, report }: SceneCapturesOptions) {
  const captures = new Map<string, Capture>()
  /** The last change of a program, until all that it brings is heard. */
  let changing: Promise<unknown> = Promise.resolve()
  const claimIdOf = ({ token }: Capture) => `capture:${token}`

  function claimWish({ wish, settings, heard }: Capture, owner: CaptureOwner | 'everybody'): ClaimWish {
    const { materialId, surface, compositionLayer } = wish
    const muted = settings['muted'] === true
    const independent = surface === 'shared'
    return {
      materialId,
      ...(owner === 'everybody'
        ? { pid: 0, screenCapture: true }
        : {
            pid: owner.pid,
            // Browsers and their like play their sound in processes of their own.
            ownerRootPid: owner.pid,
            ownerName: owner.name,
            // A page that is paused plays nothing, and is listened to all the same.
            prearmPowerPoint: true,
          }),
      ...materialWish(settings),
      originSurface: surface,
      bus: compositionLayer ? 'material' : 'capture',
      independent,
      automatic: heard && !independent,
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
    capture.isClaimed = true
    try {
      await setClaim(id, claimWish(capture, owner))
    } catch (error) {
      capture.isClaimed = false
      // Without a sound server there is nothing to hear yet, and the picture can be shown all the same.
      if (errorCode(error) !== 'AUDIO_PROCESS_NOT_READY') throw error
    }
    // Nobody wanted it any more by then.
    if (!captures.has(capture.token)) await removeClaim(id)
  }

  const quietly = (work: Promise<void>) =>
    work.catch((error: unknown) => {
      if (isOpen()) report(error)
    })

  return Object.freeze({
    async prepare(wish: SceneCapture): Promise<{ readonly processAudioToken?: string; readonly resourceLease?: ResourceLease }> {
      const { compositionLayer, settings } = wish
      if (compositionLayer && (settings['muted'] === true || compositionLayer.gainDb <= SILENT_GAIN)) return {}
      const token = crypto.randomUUID()
      const nextLook = performance.now() + LOOK_EVERY
      const capture: Capture = { token, wish, settings, heard: wish.surface === 'shared', isClaimed: false, nextLook }
      captures.set(token, capture)
      function release(): void {
        if (!captures.delete(token)) return
        // Its successor may want the same programs, which must not be heard in between.
        void changing.then(() => isOpen() && removeClaim(claimIdOf(capture)).catch(report))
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
      const inOrder = changed.toSorted((a, b) => Number(b.heard) - Number(a.heard))
      changing = Promise.all(inOrder.map((capture) => quietly(claim(capture))))
    },
    /** The next change finds these settings. What the programs show is changed by them, and levels by the manager. */
    remember(materialId: string, settings: SoundSettings): void {
      for (const capture of captures.values()) {
        if (capture.wish.materialId !== materialId) continue
        const before = capture.settings
        capture.settings = settings
        const isSame = ['muted', 'audioRoutes'].every((name) => deepEqual(before[name], settings[name]))
        if (capture.wish.surface === 'shared' && !isSame) void quietly(claim(capture))
      }
    },
    /** Brings back the sound of programs that were closed and started anew, and what was lost on its way. */
    lookAfterLost(): void {
      const now = performance.now()
      for (const capture of captures.values()) {
        if (now < capture.nextLook) continue
        capture.nextLook = now + LOOK_EVERY
        if (capture.isClaimed && !hasFailed(claimIdOf(capture))) continue
        // A page that stands still must not find a long row of them.
        capture.nextLook = Infinity
        void quietly(claim(capture)).then(() => (capture.nextLook = performance.now() + LOOK_EVERY))
      }
    },
    clear: () => captures.clear(),
  })
}
