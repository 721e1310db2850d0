import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { ClaimWish } from './process-audio-claim.ts'
import type { ClaimResult } from './process-audio-claiming.ts'

export interface ObservationOptions {
  readonly materialId: string
  readonly pid: number
  readonly originSurface: 'preview' | 'stream-preview' | 'solo'
  readonly ownerRootPid?: number
  readonly ownerBundleId?: string
  readonly ownerName?: string
  readonly verifyWindowOwner?: (() => boolean) | undefined
  readonly isCurrent?: () => boolean
}

export interface SoundLease {
  release(): void
}

export interface ObservationsOptions {
  readonly setClaim: (claimId: string, wish: ClaimWish) => Promise<ClaimResult>
  readonly removeClaim: (claimId: string) => Promise<unknown>
  readonly isOpen: () => boolean
  readonly report: (error: unknown) => void
}

const SURFACES = new Set(['preview', 'stream-preview', 'solo'])
const LATER = new Set(['AUDIO_PROCESS_NOT_READY', 'CAPTURE_AUDIO_OWNER_UNAVAILABLE'])
const PAUSE = 900

interface Pending {
  readonly lease: ReturnType<ReturnType<typeof createObservations>['open']>
  nextAt: number
  running: boolean
}

/** Listens to applications without taking their sound away from them. */
export function createObservations({ setClaim, removeClaim, isOpen, report }: ObservationsOptions) {
  const pending = new Map<string, Pending>()

  function open(options: ObservationOptions) {
    const { materialId, pid, originSurface, isCurrent = () => true, verifyWindowOwner } = options
    if (!materialId || !Number.isSafeInteger(pid) || pid < 1 || !SURFACES.has(originSurface))
      throw new Error('PROCESS_AUDIO_OBSERVATION_INVALID')
    const id = `observation:${crypto.randomUUID()}`
    let released = false
    const current = () => !released && isOpen() && isCurrent() && verifyWindowOwner?.() !== false
    return {
      id,
      current,
      /** The source that carries the sound, or nothing when it does not matter any more. */
      async acquire(): Promise<string | null> {
        if (!current()) return null
        const claimed = await setClaim(id, { ...options, observation: true, enabled: true, routes: {}, isCurrent: current })
        return current() ? (claimed.sourceId ?? null) : null
      },
      resourceLease: {
        release(): void {
          if (released) return
          released = true
          pending.delete(id)
          if (isOpen()) removeClaim(id).catch(report)
        },
      } satisfies SoundLease,
    }
  }

  async function attempt(one: Pending): Promise<void> {
    const { lease } = one
    if (one.running || performance.now() < one.nextAt) return
    if (!lease.current()) return void pending.delete(lease.id)
    one.running = true
    try {
      await lease.acquire()
      pending.delete(lease.id)
    } catch (error) {
      if (lease.current() && LATER.has(errorCode(error) ?? '')) one.nextAt = performance.now() + PAUSE
      else {
        pending.delete(lease.id)
        if (lease.current()) report(error)
      }
    }
    one.running = false
  }

  return Object.freeze({
    open,
    /** Fails when the application can't be heard now. */
    async acquire(options: ObservationOptions) {
      const lease = open(options)
      try {
        const sourceId = await lease.acquire()
        if (sourceId === null) throw codedError('PROCESS_AUDIO_OBSERVATION_CANCELLED', 'PROCESS_AUDIO_OBSERVATION_CANCELLED')
        return { sourceId, audioObservationId: lease.id, resourceLease: lease.resourceLease }
      } catch (error) {
        lease.resourceLease.release()
        throw error
      }
    },
    /** Begins as soon as the application makes a sound. */
    prepare(options: ObservationOptions) {
      const lease = open(options)
      const one = { lease, nextAt: 0, running: false }
      pending.set(lease.id, one)
      void attempt(one)
      return { audioObservationId: lease.id, resourceLease: lease.resourceLease }
    },
    retry(): void {
      for (const one of pending.values()) void attempt(one)
    },
    clear: () => pending.clear(),
  })
}
