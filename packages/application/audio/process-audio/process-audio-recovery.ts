import type { SourceError } from '#contracts/audio/process-audio-protocol.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import { isSilentPage } from './page-states.ts'
import { isOnAir, ownerRootOf, type ProcessAudioEntry } from './process-audio-claim.ts'
import type { ProcessAudioEntries } from './process-audio-entries.ts'

export interface ProcessAudioRecoveryOptions {
  readonly entries: ProcessAudioEntries
  /** Runs a job after those that wait already. */
  readonly enqueue: <Result>(job: () => Promise<Result>) => Promise<Result>
  /** Whether the manager still works. */
  readonly isOpen: () => boolean
  readonly isWorkerRunning: () => boolean
  readonly report: (error: unknown) => void
}

const MOST_RESTORES = 3
const RESTORE_PAUSE = 300
/** Whoever has run for so long was well: what ends him then is news. */
const CALM = 10_000
const MOST_RECONNECTIONS = 2

/** Brings sound back after its receiver or the whole sound process was lost, without the operator. */
export function createProcessAudioRecovery(options: ProcessAudioRecoveryOptions) {
  const { entries, enqueue, isOpen, isWorkerRunning, report } = options
  let restores = 0
  let restoring = false
  let postponed = false
  let timer: NodeJS.Timeout | undefined
  let calm: NodeJS.Timeout | undefined

  /** Tells the page, which may be what was lost. */
  const tell = (entry: ProcessAudioEntry) =>
    entries.sendState(entry).catch((error: unknown) => {
      if (isOpen()) report(error)
    })

  /** A page that stands still has its sound again as soon as it answers. */
  async function bringBack(entry: ProcessAudioEntry): Promise<void> {
    const isLost = () => isOpen() && entries.get(entry.id) === entry && !entry.started
    while (isLost()) {
      try {
        await entries.sendState(entry)
        return await restore()
      } catch (error) {
        if (isSilentPage(error)) continue
        if (isOpen()) report(error)
        return
      }
    }
  }

  async function startAgain(entry: ProcessAudioEntry): Promise<void> {
    const reason = entry.error
    try {
      await entries.start(entry, ownerRootOf(entry))
    } catch (error) {
      // What the operator has read of it is still the truth.
      if (reason !== null && errorCode(error) === 'AUDIO_PROCESS_NOT_READY') return void (entry.error = reason)
      if (isSilentPage(error)) void bringBack(entry)
      else await tell(entry)
      report(error)
    }
  }

  /** What is on air must be heard, and slide shows may be at any moment. */
  const isMissing = (entry: ProcessAudioEntry) => !entry.started && (entry.keepSuppression || isOnAir(entry))

  async function restore(): Promise<void> {
    if (!isOpen() || !entries.all().some(isMissing)) return
    if (restoring || restores >= MOST_RESTORES) return void (postponed = true)
    restores++
    restoring = true
    postponed = false
    clearTimeout(calm)
    calm = setTimeout(() => {
      restores = 0
      // An evening is long: nothing on air stays silent for good.
      if (postponed) void restore()
    }, CALM)
    calm.unref()
    try {
      await enqueue(async () => {
        for (const entry of entries.all()) if (isMissing(entry)) await startAgain(entry)
      })
    } catch (error) {
      if (isOpen()) report(error)
    }
    restoring = false
    if (!isOpen() || (isWorkerRunning() && !postponed)) return
    timer = setTimeout(() => void restore(), RESTORE_PAUSE)
    timer.unref()
  }

  async function reconnect(entry: ProcessAudioEntry): Promise<void> {
    if (entry.recoveringReceiver) return
    entry.recoveringReceiver = true
    try {
      await enqueue(async () => {
        if (entries.get(entry.id) !== entry || entry.started) return
        let failure: unknown
        for (let attempt = 0; attempt < MOST_RECONNECTIONS && isOpen(); ++attempt) {
          try {
            await entries.start(entry, ownerRootOf(entry))
            return
          } catch (error) {
            failure = error
            if (errorCode(error) === 'PPTX_SUPPRESSION_REPREPARE_REQUIRED') break
          }
        }
        if (!isOpen()) return
        if (isSilentPage(failure)) void bringBack(entry)
        else await entries.sendState(entry)
        report(failure)
      })
    } catch (error) {
      if (isOpen()) report(error)
    }
    entry.recoveringReceiver = false
  }

  return Object.freeze({
    /** A source lost its receiver, or can't be read any more. */
    sourceFailed({ sourceId, connectionId, message, retainedSuppression, reconnectable }: SourceError): void {
      const entry = entries.get(sourceId)
      if (!isOpen() || !entry || (connectionId && connectionId !== entry.connectionId)) return
      const error = new Error(message)
      entries.fail(entry, error)
      entry.retainedSuppression = retainedSuppression
      if (reconnectable && retainedSuppression) return void reconnect(entry)
      void (retainedSuppression ? tell(entry) : bringBack(entry))
      report(error)
    },
    /** The sound process is gone, with all it captured. */
    workerFailed(error: Error): void {
      for (const entry of entries.all()) {
        if (entry.screenCapture && !entry.started && !isOnAir(entry)) continue
        entries.fail(entry, error)
        entry.retainedSuppression = false
        if (isOpen()) void tell(entry)
      }
      if (!isOpen()) return
      report(error)
      void restore()
    },
    /** The operator or a new page asks for it: it may be tried as often as at the beginning. */
    beginAnew: () => void (restores = 0),
    bringBack,
    restore,
    dispose(): void {
      clearTimeout(timer)
      clearTimeout(calm)
    },
  })
}
