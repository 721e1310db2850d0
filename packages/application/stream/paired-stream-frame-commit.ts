import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { StreamStageRecord, StreamSurface, StreamViewsChange } from '#contracts/stream/stream-views.ts'

/** Shows one stage of the stream. */
export interface StreamFrameOwner {
  /** Makes the stage's next picture ready beside the one that is shown. */
  stage(view: StreamStageRecord): Promise<StagedFrameCommit>
}

export interface PairedStreamFrameCommitOptions {
  readonly preview: StreamFrameOwner
  readonly live: StreamFrameOwner
  /** Takes over once every picture is ready: it switches them together with sound and state, or takes them back. */
  readonly commitPreparedFrames?: (prepared: {
    readonly frames: readonly StagedFrameCommit[]
    readonly value: StreamViewsChange
    readonly commitState: () => unknown
  }) => Promise<unknown>
}

const rollBack = (frames: readonly StagedFrameCommit[]) => Promise.allSettled(frames.map((frame) => frame.rollback()))

/** Switches both stages of the stream in one moment with its state, or neither. */
export function createPairedStreamFrameCommit({ preview, live, commitPreparedFrames }: PairedStreamFrameCommitOptions) {
  if (typeof preview?.stage !== 'function' || typeof live?.stage !== 'function')
    throw new TypeError('STREAM_FRAME_OWNERS_REQUIRED')
  const stages: Readonly<Record<StreamSurface, (change: StreamViewsChange) => Promise<StagedFrameCommit>>> = {
    'stream-preview': (change) => preview.stage(change.preview),
    'stream-program': (change) => live.stage(change.live),
  }

  async function commitTogether(frames: readonly StagedFrameCommit[], commitState: () => unknown): Promise<void> {
    try {
      for (const frame of frames) frame.assertReady()
      if (commitState() instanceof Promise) throw new TypeError('STREAM_FRAME_STATE_MUST_COMMIT_SYNCHRONOUSLY')
      for (const frame of frames) frame.commit()
    } catch (error) {
      await rollBack(frames)
      throw error
    }
    await Promise.all(frames.map((frame) => frame.finalize()))
  }

  return async function commitStreamFrames(change: StreamViewsChange, commitState: () => unknown): Promise<unknown> {
    const { targets } = change
    const isValid = targets.length > 0 && new Set(targets).size === targets.length && targets.every((name) => name in stages)
    if (!isValid) throw new Error('STREAM_FRAME_SURFACE_INVALID')
    if (typeof commitState !== 'function') throw new TypeError('STREAM_FRAME_STATE_COMMIT_REQUIRED')

    const staged = await Promise.allSettled(targets.map((surface) => stages[surface](change)))
    const frames = staged.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []))
    const failed = staged.find((result) => result.status === 'rejected')
    if (failed) {
      await rollBack(frames)
      throw failed.reason
    }
    if (commitPreparedFrames) return commitPreparedFrames({ frames, value: change, commitState })
    return commitTogether(frames, commitState)
  }
}
