import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import type { ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import { isShowSoundSurface } from '#contracts/presentation/show-sound.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import { isManualClaim, manualClaimId } from '#domain/audio/audio-application-state.ts'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'
import { createSerialQueue } from '../../core/serial-queue.ts'
import { settleOwners } from '../../core/settle-owners.ts'
import { type FilmSound, filmWish, materialWish, type SoundSettings } from './claim-wishes.ts'
import { createObservations } from './observations.ts'
import { createSceneCaptures } from './scene-captures.ts'
import { createPageStates } from './page-states.ts'
import { type ClaimWish, ownerRootOf } from './process-audio-claim.ts'
import { createProcessAudioClaiming } from './process-audio-claiming.ts'
import { createProcessAudioEntries } from './process-audio-entries.ts'
import { createProcessAudioRecovery } from './process-audio-recovery.ts'
import { createSoundProcessLink } from './sound-process-link.ts'

export interface ProcessAudioManagerOptions {
  readonly spawnWorker: () => SoundProcess
  readonly createMessageChannel: () => { readonly port1: PcmPort; readonly port2: PcmPort }
  /** To the operator's page. Throws when there is none. */
  readonly sendState: (state: ProcessAudioState, ports: readonly PcmPort[]) => void
  readonly onError: (error: unknown) => void
  readonly deadlineMs?: number
}

const BEAT = 300
const REFRESH_INTERVAL = 2500
/** An application that has just started may take so long to open its sound. */
const PATIENCE = 3500
const PAUSE = 100

export interface IndependentCapture {
  readonly materialId: string
  /** Of a physical output; empty for the ordinary destinations. */
  readonly ownerId?: string
  readonly enabled: boolean
  readonly pid?: number
  readonly ownerRootPid?: number
  readonly ownerBundleId?: string
  readonly ownerName?: string
  readonly screenCapture?: boolean
  readonly settings?: SoundSettings
  readonly isCurrent?: () => boolean
}

/** Every application whose sound the studio has in its hands, by the wishes of all who want it. */
export function createProcessAudioManager(options: ProcessAudioManagerOptions) {
  const { spawnWorker, createMessageChannel, sendState, onError, deadlineMs = 8000 } = options
  const jobs = createSerialQueue()
  let closing: Promise<void> | undefined
  const isOpen = () => closing === undefined

  function report(error: unknown): void {
    try {
      onError(error)
    } catch {
      // Whoever listens to failures must not cause others.
    }
  }

  function enqueue<Result>(job: () => Promise<Result>): Promise<Result> {
    return jobs.run(() => {
      if (!isOpen()) throw new Error('Звуковой адаптер завершён.')
      return job()
    })
  }

  const states = createPageStates({ send: sendState, deadlineMs })
  const link = createSoundProcessLink({
    spawnWorker,
    deadlineMs,
    onFailure(error) {
      states.fail(error)
      recovery.workerFailed(error)
    },
    onSourceError: (notice) => recovery.sourceFailed(notice),
  })
  const entries = createProcessAudioEntries({ link, states, createMessageChannel, report })
  const recovery = createProcessAudioRecovery({ entries, enqueue, isOpen, isWorkerRunning: link.isRunning, report })
  const claiming = createProcessAudioClaiming({ entries, link, report, bringBack: recovery.bringBack })

  const setClaim = (id: string, wish: ClaimWish) => enqueue(() => claiming.set(id, wish))
  const removeClaim = (id: string) => enqueue(() => claiming.remove(id))
  const observations = createObservations({ setClaim, removeClaim, isOpen, report })
  const captures = createSceneCaptures({
    setClaim,
    removeClaim,
    hasFailed: (claimId) => entries.ofClaim(claimId)?.error !== null,
    isOpen,
    report,
  })

  /** Waits for an application that is just opening its sound. */
  async function setClaimSoon(id: string, wish: ClaimWish) {
    for (const deadline = performance.now() + PATIENCE; ;) {
      try {
        return await setClaim(id, wish)
      } catch (error) {
        if (errorCode(error) !== 'AUDIO_PROCESS_NOT_READY' || performance.now() >= deadline) throw error
        await new Promise((resolve) => setTimeout(resolve, PAUSE))
      }
    }
  }

  /** Those that wait for their turn: of a fader that moves only the newest place counts. */
  const levels = new Map<string, SoundSettings>()

  async function applyLevel(materialId: string): Promise<void> {
    const { level = 1 } = materialWish(levels.get(materialId) ?? {})
    levels.delete(materialId)
    for (const entry of entries.all()) {
      const own = [...entry.claims].filter(([, claim]) => claim.materialId === materialId && !claim.observation)
      for (const [id, claim] of own) entry.claims.set(id, { ...claim, level })
      if (own.length > 0 && entry.started) await entries.sendState(entry)
    }
  }

  let refreshedAt = performance.now()
  const timer = setInterval(() => {
    if (entries.all().length > 0 && performance.now() - refreshedAt >= REFRESH_INTERVAL) {
      refreshedAt = performance.now()
      enqueue(claiming.refresh).catch((error: unknown) => {
        if (isOpen()) report(error)
      })
    }
    observations.retry()
    captures.lookAfterLost()
  }, BEAT)
  timer.unref()

  async function close(): Promise<void> {
    clearInterval(timer)
    recovery.dispose()
    observations.clear()
    captures.clear()
    await jobs.whenIdle()
    const endWorker = async () => {
      if (!link.isRunning()) return
      const answer = await link.call('shutdown', {})
      const errors = ownField(answer, 'errors')
      if (ownField(answer, 'ok') === false)
        throw new Error(Array.isArray(errors) ? errors.join('; ') : 'Звуковой процесс не завершился.')
    }
    const failures: unknown[] = []
    const attempt = (work: () => unknown) =>
      settleOwners([work]).catch((error: AggregateError) => {
        failures.push(...error.errors)
        report(error)
      })
    await Promise.all(entries.all().map((entry) => attempt(() => entries.sendRemoval(entry))))
    entries.clear()
    await attempt(endWorker)
    const closed = new Error('Звуковой адаптер закрыт.')
    link.close(closed)
    states.fail(closed)
    if (failures.length > 0) throw new AggregateError(failures, 'Не все системные звуковые источники завершились штатно.')
  }

  return Object.freeze({
    list: (): Promise<readonly AudioProcessRow[]> => (isOpen() ? enqueue(claiming.refresh) : Promise.resolve([])),
    /** A program that may play later; nothing when it has ended. */
    describe: claiming.describe,

    /** The operator's own routes for a running application. */
    async configureManual({ pid, startedAt, enabled, routes }: Readonly<Record<string, unknown>>) {
      if (!Number.isInteger(pid) || Number(pid) < 1 || !isFilledText(startedAt)) throw new Error('AUDIO_PROCESS_ARGUMENT_INVALID')
      const id = manualClaimId({ pid: Number(pid), startedAt })
      const isRouted = Object.values(Object(routes)).includes(true)
      if (enabled !== true || !isRouted) return removeClaim(id)
      return setClaim(id, { pid: Number(pid), expectedStart: startedAt, prearmPowerPoint: true, enabled: true, routes })
    },

    /** The sound of a live slide show, which plays where nobody hears it. */
    async setAutomatic(pid: number, audible: boolean, settings: SoundSettings = {}, { surface = 'program' } = {}) {
      if (!isShowSoundSurface(surface)) throw new Error('PPTX_AUDIO_SURFACE_INVALID')
      const id = surface === 'program' ? `pptx:${pid}` : `pptx:${pid}:${surface}`
      const enabled = audible && !settings['muted']
      const kind = { prearmPowerPoint: true, automatic: true, bus: 'material' } as const
      return setClaimSoon(id, { pid, originSurface: surface, enabled, ...kind, ...materialWish(settings) })
    },
    async releaseAutomatic(pid: number) {
      if (!isOpen()) return { ok: true }
      return enqueue(async () => {
        const ids = entries.all().flatMap(({ claims }) => [...claims.keys()])
        const own = ids.filter((id) => id === `pptx:${pid}` || id.startsWith(`pptx:${pid}:`))
        const failures: unknown[] = []
        for (const id of own) await claiming.remove(id).catch((error: unknown) => failures.push(error))
        if (failures.length > 0)
          throw new AggregateError(failures, 'Не удалось полностью освободить звуковую сессию презентации.')
        return { ok: true }
      })
    },

    /** The sound of a film, by its decoder. */
    setMediaSource: ({ sourceId, ...film }: FilmSound & { readonly sourceId: string }) =>
      setClaimSoon(`media:${sourceId}`, filmWish(film)),
    releaseMediaSource: async (sourceId: string) => (isOpen() ? removeClaim(`media:${sourceId}`) : { ok: true }),

    async setIndependentCapture({ materialId, ownerId = '', enabled, settings = {}, ...target }: IndependentCapture) {
      const id = `independent-capture:${materialId}${ownerId && `:${ownerId}`}`
      if (!enabled) return removeClaim(id)
      const { pid = 0, ...owner } = target
      // A page may be silent when it is put there, and play later.
      const kind = { independent: true, takesOutput: true, bus: 'capture', prearmPowerPoint: true } as const
      const originSurface = ownerId ? `physical-audio:${ownerId}` : 'shared'
      return setClaim(id, {
        pid,
        materialId,
        originSurface,
        enabled: !settings['muted'],
        ...kind,
        ...owner,
        ...materialWish(settings),
      })
    },

    /** The operator moves the fader of a captured material. */
    setCaptureLevel(materialId: string, settings: SoundSettings): void {
      captures.remember(materialId, settings)
      const isWaiting = levels.has(materialId)
      levels.set(materialId, settings)
      if (!isWaiting) enqueue(() => applyLevel(materialId)).catch(report)
    },

    acquireObservation: observations.acquire,
    prepareObservation: observations.prepare,
    prepareCapture: captures.prepare,
    showCaptures: captures.show,

    liveSceneMode: entries.liveSceneMode,
    /** Recording and stream carry either the sound of the studio's program or that of their own. */
    setLiveSceneMode: (mode: StreamSceneMode): Promise<void> =>
      enqueue(async () => {
        const before = entries.liveSceneMode()
        if (mode === before) return
        const sendAll = () => entries.all().map((entry) => entries.sendState(entry))
        entries.setLiveSceneMode(mode)
        try {
          await Promise.all(sendAll())
        } catch (error) {
          entries.setLiveSceneMode(before)
          await Promise.allSettled(sendAll())
          throw error
        }
      }),

    probeSystemAudio: () =>
      enqueue(async () => {
        const isHeard = entries.all().some(({ screenCapture, started, error }) => screenCapture && started && error === null)
        return isHeard ? { ok: true } : link.call('probe-screen', {})
      }),

    /** The operator asks to try a failed source again. */
    recover(sourceId: string) {
      recovery.beginAnew()
      return enqueue(async () => {
        const entry = entries.require(sourceId)
        try {
          await entries.start(entry, ownerRootOf(entry))
        } catch (error) {
          await entries.sendState(entry)
          throw error
        }
        return { ok: true }
      })
    },

    /** A way to the process that plays what the page brings it, for the page. */
    async openSongs(): Promise<PcmPort> {
      const { port1, port2 } = createMessageChannel()
      await link.call('connect-songs', {}, [port1])
      return port2
    },

    /** The page has come back and knows nothing of what it played. */
    resume(): void {
      recovery.beginAnew()
      void recovery.restore()
    },

    acknowledge: states.acknowledge,
    snapshot: () =>
      entries.all().map((entry) => ({
        ...entries.recordOf(entry),
        processes: structuredClone(entry.processes),
        automatic: [...entry.claims.values()].some(({ automatic }) => automatic),
        manualRoutes: Object.fromEntries(
          [...entry.claims].flatMap(([id, { routes }]) => (isManualClaim(id) ? [[id, { ...routes }]] : [])),
        ),
      })),
    dispose: () => (closing ??= close()),
  })
}

export type ProcessAudioManager = ReturnType<typeof createProcessAudioManager>
