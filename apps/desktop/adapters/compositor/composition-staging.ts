import { codedError } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { SharedGpuFrameDistributor, StagedFrame } from '../frame/frame-distribution.ts'
import type { CompositorPage } from './compositor-page.ts'
import type { Composition, ProgramCompositions } from './program-compositions.ts'
import { createSignal } from './signal.ts'

export interface CompositionStagingOptions {
  readonly page: Pick<CompositorPage, 'command' | 'expect'>
  readonly compositions: ProgramCompositions
  readonly distributor: Pick<SharedGpuFrameDistributor<FinalFrameMetadata>, 'prepare'>
  readonly overlays: { revision(): number; replay(): Promise<void> }
  readonly isClosed: () => boolean
  /** Gives the outer sources of a picture back. */
  readonly releaseStage: (token: string) => Promise<void>
  /** Another stage has ended. */
  readonly onEnded: () => void
  readonly onFailure: (error: unknown, operation: string) => void
}

const isPromise = (value: unknown) => typeof (value as { then?: unknown } | null | undefined)?.then === 'function'

/** Makes prepared pictures ready for the moment of the take, one after another. */
export function createCompositionStaging(options: CompositionStagingOptions) {
  const { page, compositions, distributor, overlays, isClosed, releaseStage, onEnded, onFailure } = options
  const open = new Set<StagedFrameCommit>()
  let last: Promise<unknown> = Promise.resolve()

  const failure = (operation: string) => (error: unknown) => {
    if (!isClosed()) onFailure(error, operation)
  }
  const replayOverlays = () => void overlays.replay().catch(failure('replay-prepared-overlays'))

  /** Says which overlays its frames show: they may have changed while it waited. */
  function stampOverlays(composition: Composition): void {
    composition.metadata = { ...composition.metadata, overlayRevision: overlays.revision() }
  }

  async function firstFrame(composition: Composition, transition: SceneTransition): Promise<StagedFrame> {
    const { token } = composition
    const came = createSignal()
    composition.frameCame = came.give
    await Promise.all([
      page.expect(came.given, 'COMPOSITION_FRAME_TIMEOUT', 'Не получен готовый GPU-кадр композиции.'),
      page.command('commit', { token, transition }),
    ])
    const { frame } = composition
    if (!frame) throw new Error('Подготовленный кадр потерян.')
    delete composition.frame
    const staged = distributor.prepare(frame.texture, frame.metadata)
    if (!staged) throw codedError('COMPOSITION_GPU_IMPORT_FAILED', 'Не удалось подготовить GPU-кадр к выдаче.')
    return staged
  }

  function createCommit(composition: Composition) {
    const { token } = composition
    let frame: StagedFrame | undefined
    let committed: { readonly former: Composition | undefined; readonly begun: Promise<unknown> } | undefined
    let ending: Promise<void> | undefined
    const done = createSignal()

    async function end(work: () => Promise<void>): Promise<void> {
      try {
        await work()
      } finally {
        open.delete(commit)
        onEnded()
        done.give()
      }
    }

    async function acceptNew({ former, begun }: NonNullable<typeof committed>): Promise<void> {
      await begun
      await page.command('accept', undefined).catch(failure('release-previous-composition'))
      if (former) await releaseStage(former.stageToken)
    }

    async function returnToOld(): Promise<void> {
      frame?.discard()
      compositions.remove(composition)
      await page.command('revert', { token }).catch(failure('rollback-composition'))
      replayOverlays()
      await releaseStage(token)
    }

    const commit: StagedFrameCommit = Object.freeze({
      done: done.given,
      assertReady() {
        if (isClosed() || committed || ending || !frame) throw new Error('Подготовленный кадр уже недоступен.')
      },
      commit<Result>(commitState?: () => Result) {
        commit.assertReady()
        const result = commitState?.() as Result
        if (isPromise(result)) throw new TypeError('Состояние сцены фиксируется синхронно с готовым кадром.')
        stampOverlays(composition)
        const former = compositions.activate(composition)
        frame?.commit()
        const begun = page.command('begin-transition', { token }).catch(failure('begin-transition'))
        committed = { former, begun }
        replayOverlays()
        return { token, result }
      },
      async finalize() {
        const change = committed
        if (!change) throw new Error('Кадр ещё не зафиксирован.')
        return (ending ??= end(() => acceptNew(change)))
      },
      async rollback() {
        return committed ? commit.finalize() : (ending ??= end(returnToOld))
      },
    })
    return { commit, hold: (ready: StagedFrame) => void (frame = ready) }
  }

  async function stage(token: string, transition: SceneTransition): Promise<StagedFrameCommit> {
    const composition = compositions.get(token)
    if (isClosed() || composition?.status !== 'prepared') throw new Error('Композиция уже отменена.')
    composition.status = 'committing'
    stampOverlays(composition)
    const { commit, hold } = createCommit(composition)
    open.add(commit)
    try {
      hold(await firstFrame(composition, transition))
      return commit
    } catch (error) {
      await commit.rollback()
      throw error
    }
  }

  return {
    /** Waits until the stage before it has ended. */
    stage(token: string, transition: SceneTransition): Promise<StagedFrameCommit> {
      const staged = last.then(() => stage(token, transition))
      last = staged.then(
        ({ done }) => done,
        () => undefined,
      )
      return staged
    },
    async rollbackAll(): Promise<void> {
      await Promise.allSettled([...open].map((commit) => commit.rollback()))
      await last
    },
  }
}
