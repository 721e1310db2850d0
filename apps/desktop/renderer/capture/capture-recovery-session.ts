import { errorMessage } from '#contracts/core/coded-error.ts'
import { liveSounds, liveTrack, watchVideoEnd, type AcquiredCapture } from './acquired-capture.ts'
import { stopTracks } from './camera-modes.ts'

export interface RecoveryCandidate {
  readonly stream: MediaStream
}

export interface CaptureRecoveryOptions<Candidate extends RecoveryCandidate> {
  readonly capture: AcquiredCapture
  /** Opens the source anew; rejects while it is away. */
  readonly connect: (options: { readonly signal: AbortSignal }) => Promise<Candidate>
  /** Makes what was opened the capture's stream. */
  readonly install: (candidate: Candidate) => Promise<void>
  readonly isCurrent: () => boolean
  readonly onUnavailable: () => void
  readonly onRecovered: () => void
  readonly onRetry: (error: unknown) => void
  /** Whether the source is still there, for sources that vanish without a word. */
  readonly probe?: () => Promise<boolean>
  readonly probeEveryMs?: number
  readonly retryMs?: number
}

/** Notices that a source is lost, and tries again and again until it is back. */
export function createCaptureRecoverySession<Candidate extends RecoveryCandidate>({
  capture,
  connect,
  install,
  isCurrent,
  onUnavailable,
  onRecovered,
  onRetry,
  probe,
  probeEveryMs = 2500,
  retryMs = 1000,
}: CaptureRecoveryOptions<Candidate>) {
  let disposed = false
  let pending: ReturnType<typeof setTimeout> | undefined
  let running = false
  let probing = false
  let lastAttempt = 0
  let connection: AbortController | undefined

  const current = () => !disposed && isCurrent()
  let unwatch = watchVideoEnd(capture.stream, lost)

  function queue(delay: number): void {
    if (!current() || pending !== undefined || running) return
    pending = setTimeout(() => {
      pending = undefined
      void reconnect()
    }, delay)
  }

  function lost(): void {
    if (!current()) return
    if (!capture.unavailable) {
      capture.unavailable = true
      onUnavailable()
    }
    queue(0)
  }

  /** The sound of a device outlives the reconnection of its picture. */
  const drop = (candidate: Candidate | undefined) => stopTracks(candidate?.stream, liveSounds(capture.stream))

  async function reconnect(): Promise<void> {
    const attempt = ++lastAttempt
    const stillCurrent = () => current() && attempt === lastAttempt
    const own = (connection = new AbortController())
    running = true
    let candidate: Candidate | undefined
    try {
      candidate = await connect({ signal: own.signal })
      if (stillCurrent()) await install(candidate)
      if (!stillCurrent()) return drop(candidate)
      unwatch()
      unwatch = watchVideoEnd(capture.stream, lost)
      capture.unavailable = false
      capture.recoveryError = ''
      onRecovered()
      // It may have gone again before anybody watched it.
      if (!liveTrack(capture.stream)) lost()
    } catch (error) {
      drop(candidate)
      if (!stillCurrent()) return
      capture.recoveryError = errorMessage(error)
      onRetry(error)
    } finally {
      if (attempt === lastAttempt) {
        running = false
        if (capture.unavailable) queue(retryMs)
      }
    }
  }

  async function check(): Promise<void> {
    if (!probe || !current() || running || probing || capture.unavailable) return
    probing = true
    try {
      if (!(await probe())) lost()
    } catch (error) {
      capture.recoveryError = errorMessage(error)
    } finally {
      probing = false
    }
  }
  const timer = probe && setInterval(() => void check(), probeEveryMs)

  return Object.freeze({
    lost,
    check,
    diagnostics: () => ({ running, pending: pending !== undefined, closed: disposed }),
    dispose(): void {
      if (disposed) return
      disposed = true
      lastAttempt++
      clearInterval(timer)
      clearTimeout(pending)
      connection?.abort()
      unwatch()
    },
  })
}

export type CaptureRecoverySession = Pick<ReturnType<typeof createCaptureRecoverySession>, 'lost' | 'check' | 'dispose'>
