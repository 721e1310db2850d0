import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { SceneActivationContext, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import { SCENE_AUDIO_CHANNELS, type SceneAudioTransaction } from '#contracts/scene/scene-audio-transaction.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { Channels, Sender, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'

export interface RendererSceneAudioBridgeOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly getWindow: () => StudioWindow | undefined
  readonly timeoutMs?: number
}

const DISPOSED = 'SCENE_AUDIO_BRIDGE_DISPOSED'
const NO_PAGE = 'Окно звуковой сцены недоступно.'

/** Lets the operator page's mixer take part in scene changes: each phase goes there and is acknowledged. */
export function createRendererSceneAudioBridge({ channels, getWindow, timeoutMs = 10_000 }: RendererSceneAudioBridgeOptions) {
  interface Request {
    readonly token: string
    settle(failure?: Error): void
  }
  const requests = new Map<string, Request>()
  /** Token to whether the plan was committed. */
  const plans = new Map<string, () => boolean>()
  let closing: Promise<void> | undefined
  let closed = false

  function request(token: string, phase: SceneAudioTransaction['phase'], fields: Partial<SceneAudioTransaction> = {}) {
    return new Promise<void>((resolve, reject) => {
      if (closed) throw new Error(DISPOSED)
      const window = getWindow()
      if (!window || window.isDestroyed()) throw new Error(NO_PAGE)
      const requestId = crypto.randomUUID()
      const settle = (failure?: Error) => {
        clearTimeout(timer)
        requests.delete(requestId)
        if (failure) reject(failure)
        else resolve()
      }
      const timer = setTimeout(
        () => settle(codedError('SCENE_AUDIO_ACTIVATION_TIMEOUT', 'Истекло время подтверждения звуковой сцены.')),
        timeoutMs,
      )
      requests.set(requestId, { token, settle })
      try {
        window.page.send(SCENE_AUDIO_CHANNELS.transaction, { token, requestId, phase, ...fields } satisfies SceneAudioTransaction)
      } catch (error) {
        settle(error as Error)
      }
    })
  }

  function acknowledge(sender: Sender, answer: unknown): void {
    if (!isPageMainFrame(sender, getWindow())) return
    const pending = requests.get(String(ownField(answer, 'requestId')))
    if (!pending || pending.token !== ownField(answer, 'token')) return
    if (ownField(answer, 'ok') === true) return pending.settle()
    const code = ownField(answer, 'code')
    const message = ownField(answer, 'message')
    pending.settle(
      codedError(
        isFilledText(code) ? code : 'SCENE_AUDIO_ACTIVATION_FAILED',
        isFilledText(message) ? message : 'Звук подготовленной сцены не подтвердился.',
      ),
    )
  }

  const stopListening = channels.on(SCENE_AUDIO_CHANNELS.acknowledge, acknowledge)

  function prepareSceneActivation(changes: PresentationChanges, context: SceneActivationContext): SceneActivationPlan {
    if (closing) throw new Error(DISPOSED)
    const token = crypto.randomUUID()
    const scene = structuredClone({ changes, context })
    let phase: 'made' | 'activating' | 'acknowledged' | 'committed' = 'made'

    async function end(last: 'rollback' | 'finalize'): Promise<void> {
      try {
        await request(token, last)
      } finally {
        plans.delete(token)
      }
    }

    return Object.freeze({
      async activate() {
        if (phase !== 'made') throw new Error('SCENE_AUDIO_ALREADY_ACTIVATED')
        phase = 'activating'
        plans.set(token, () => phase === 'committed')
        await request(token, 'activate', scene)
        phase = 'acknowledged'
      },
      /** Nothing is sent: the page switches when it is told to finish. */
      commit<Result>(commitState: () => Result): Result {
        if (phase !== 'acknowledged') throw new Error('SCENE_AUDIO_NOT_ACTIVATED')
        const result = commitState()
        if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function')
          throw new TypeError('SCENE_AUDIO_COMMIT_MUST_BE_SYNCHRONOUS')
        phase = 'committed'
        return result
      },
      async rollback() {
        if (phase === 'committed') throw new Error('SCENE_AUDIO_ALREADY_COMMITTED')
        if (phase !== 'made') await end('rollback')
      },
      async finalize() {
        if (phase === 'made') return
        if (phase !== 'committed') throw new Error('SCENE_AUDIO_NOT_COMMITTED')
        await end('finalize')
      },
    })
  }

  function endRequests(reason: string): void {
    for (const { settle } of [...requests.values()]) settle(new Error(reason))
  }

  async function close(): Promise<void> {
    try {
      await settleOwners(
        [...plans].map(
          ([token, isCommitted]) =>
            () =>
              request(token, 'dispose', { committed: isCommitted() }),
        ),
        'Не все звуковые сцены окна завершились штатно.',
      )
    } finally {
      closed = true
      stopListening()
      endRequests(DISPOSED)
      plans.clear()
    }
  }

  return Object.freeze({
    prepareSceneActivation,
    /** The page that was asked is gone: nobody waits for its answers, as every other scene change would with him. */
    forgetPage: () => endRequests(NO_PAGE),
    dispose: () => (closing ??= close()),
    diagnostics: () => ({ requests: requests.size, plans: plans.size, closed }),
  })
}

export type RendererSceneAudioBridge = ReturnType<typeof createRendererSceneAudioBridge>
