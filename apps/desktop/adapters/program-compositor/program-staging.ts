import { codedError } from '#contracts/core/coded-error.ts'
import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import { createSignal } from '../compositor/signal.ts'
import type { ReportError } from '../frame/safe-report.ts'
import type { ConfiguredCore } from './configured-core.ts'
import type { ProgramEntry } from './program-entry.ts'
import type { ProgramFrames, ReadyFrame } from './program-frames.ts'
import { waitForCore } from './wait-for-core.ts'

export interface ProgramStagingOptions {
  readonly core: ProgramCore
  readonly configured: ConfiguredCore
  readonly frames: Pick<ProgramFrames<ProgramEntry>, 'catchUp'>
  /** What stands on air while nothing was taken yet. */
  readonly black: () => ProgramEntry
  readonly close: (entry: ProgramEntry) => Promise<void>
  /** Another entry is on air. */
  readonly onTaken: (entry: ProgramEntry) => void
  readonly isClosed: () => boolean
  readonly timeoutMs: number
  readonly report: ReportError
}

const stale = () => codedError('NATIVE_PROGRAM_FRAME_STALE', 'NATIVE_PROGRAM_FRAME_STALE')

/** Brings prepared entries on air, one after another. What is there stays until the next one can really be shown. */
export function createProgramStaging(options: ProgramStagingOptions) {
  const { core, configured, frames, black, close, onTaken, isClosed, timeoutMs, report } = options
  let active: ProgramEntry | undefined
  const open = new Set<StagedFrameCommit>()
  let last: Promise<unknown> = Promise.resolve()

  const closeLater = (entry: ProgramEntry, operation: string) =>
    void close(entry).catch((error: unknown) => report(error, { operation }))

  async function awaitFrame(entry: ProgramEntry): Promise<void> {
    const woken = createSignal()
    entry.wake = woken.give
    configured.configure(entry)
    await entry.intent.step('NATIVE_PROGRAM_FRAME_TIMEOUT', () => woken.given)
  }

  function createCommit(entry: ProgramEntry, { type, durationMs }: SceneTransition): StagedFrameCommit {
    const isTimed = type !== 'cut' && durationMs > 0
    const previous = active
    const done = createSignal()
    let isCommitted = false
    let ending: Promise<void> | undefined

    function readyFrame(): ReadyFrame {
      const { ready } = entry
      // Another configuration meanwhile: those pixels show something else.
      if (isClosed() || isCommitted || ending || ready?.token !== entry.frameToken) throw stale()
      return ready
    }

    /** Lets the next stage begin, whatever becomes of the picture that goes. */
    async function end(leaving: ProgramEntry | undefined): Promise<void> {
      const closing = leaving && close(leaving)
      open.delete(commit)
      entry.published.give()
      done.give()
      await closing
    }

    async function finish(): Promise<void> {
      try {
        const isOver = () => isClosed() || !core.diagnostics().transitionActive
        if (isTimed) await waitForCore(isOver, durationMs + timeoutMs, 'NATIVE_PROGRAM_TRANSITION_TIMEOUT')
      } finally {
        await end(previous)
      }
    }

    async function takeBack(): Promise<void> {
      entry.status = 'rejected'
      try {
        if (!isClosed()) configured.configure(active ?? black())
      } finally {
        await end(entry)
      }
    }

    const commit: StagedFrameCommit = Object.freeze({
      done: done.given,
      assertReady: () => void readyFrame(),
      commit<Result>(commitState?: () => Result) {
        const { token, pixels } = readyFrame()
        const result = commitState?.() as Result
        if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function')
          throw codedError('NATIVE_PROGRAM_ASYNC_COMMIT', 'NATIVE_PROGRAM_ASYNC_COMMIT')
        // The last frames of the old picture belong to the old picture.
        frames.catchUp()
        isCommitted = true
        active = entry
        entry.status = 'active'
        if (previous) previous.status = 'retired'
        if (!isTimed || !core.acceptTransition(token, pixels)) core.accept(token, pixels)
        core.releaseReservation(pixels)
        delete entry.ready
        frames.catchUp()
        entry.published.give()
        onTaken(entry)
        return { token: String(entry.id), result }
      },
      async finalize() {
        if (!isCommitted) throw codedError('NATIVE_PROGRAM_UNCOMMITTED', 'NATIVE_PROGRAM_UNCOMMITTED')
        return (ending ??= finish())
      },
      async rollback() {
        return (ending ??= isCommitted ? finish() : takeBack())
      },
    })
    return commit
  }

  async function stage(entry: ProgramEntry | undefined, transition: SceneTransition): Promise<StagedFrameCommit> {
    if (isClosed() || entry?.status !== 'prepared')
      throw codedError('NATIVE_PROGRAM_CANDIDATE_STALE', 'NATIVE_PROGRAM_CANDIDATE_STALE')
    if (!entry.intent.isWanted()) closeLater(entry, 'stale-entry-release')
    entry.intent.assertWanted()
    entry.status = 'committing'
    entry.transition = transition
    entry.published = createSignal()
    const commit = createCommit(entry, transition)
    open.add(commit)
    try {
      await awaitFrame(entry)
      return commit
    } catch (error) {
      const cleared = commit.rollback().catch((problem: unknown) => report(problem, { operation: 'cancelled-frame-release' }))
      // Whoever was superseded has been replaced already: nobody waits for what he leaves behind.
      if (entry.intent.isWanted()) await cleared
      throw error
    }
  }

  return Object.freeze({
    active: () => active,
    /** Waits until the stage before it has ended. */
    stage(find: () => ProgramEntry | undefined, transition: SceneTransition): Promise<StagedFrameCommit> {
      const staged = last.then(() => stage(find(), transition))
      last = staged.then(
        ({ done }) => done,
        () => undefined,
      )
      return staged
    },
    async rollbackAll(): Promise<void> {
      await Promise.allSettled([...open].map((commit) => commit.rollback()))
    },
  })
}

export type ProgramStaging = ReturnType<typeof createProgramStaging>
