/*
 * Carries out the sound side of scene transactions that arrive over a bridge. Messages pass
 * through a serial queue, so a phase starts after the one before it has been answered. Activation
 * merges the plans of the owners into one and keeps it under the token of the transaction; a later
 * message finds it there and finishes it or rolls it back.
 */
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { SceneActivationContext, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { SceneAudioTransaction } from '#contracts/scene/scene-audio-transaction.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { combineSceneActivations } from '#application/scene/combine-scene-activations.ts'

export interface SceneAudioActivationOptions {
  readonly bridge: {
    subscribe(listener: (message: SceneAudioTransaction) => void): () => void
    acknowledge(answer: object): void
  }
  /** The mixer first: it stays around everything else. */
  readonly owners: readonly {
    prepareSceneActivation(changes: PresentationChanges, context: SceneActivationContext): SceneActivationPlan
  }[]
  readonly onError: (error: unknown) => void
}

interface Transaction {
  readonly plan: SceneActivationPlan
  committed: boolean
}

/** The page's part in a take: its sound gets ready, switches and lets go when the studio says so. */
export function createSceneAudioActivationController(options: SceneAudioActivationOptions) {
  const { bridge, owners, onError } = options
  const open = new Map<string, Transaction>()
  const queue = createSerialQueue()
  let disposed = false

  async function finish(transaction: Transaction): Promise<void> {
    const { plan } = transaction
    if (!transaction.committed) plan.commit(() => undefined)
    transaction.committed = true
    await plan.finalize?.()
  }

  async function activate(token: string, { changes = {}, context = {} }: SceneAudioTransaction): Promise<void> {
    if (open.has(token)) throw new Error('SCENE_AUDIO_TRANSACTION_EXISTS')
    const plan = combineSceneActivations(owners.map((owner) => owner.prepareSceneActivation(changes, context)))
    // Stored before it is activated: if `activate` rejects, a later rollback still finds the plan
    // by its token.
    open.set(token, { plan, committed: false })
    await plan.activate()
  }

  async function run(message: SceneAudioTransaction): Promise<void> {
    const { token, phase, committed } = message
    if (disposed) throw new Error('SCENE_AUDIO_CONTROLLER_DISPOSED')
    if (phase === 'activate') return activate(token, message)
    const transaction = open.get(token)
    if (!transaction) {
      // Nothing is left to undo, for instance when an owner threw while preparing and no plan was
      // stored. This counts as success.
      if (phase === 'rollback' || phase === 'dispose') return
      throw new Error('SCENE_AUDIO_TRANSACTION_MISSING')
    }
    try {
      if (phase === 'finalize' || (phase === 'dispose' && committed)) await finish(transaction)
      else if (phase === 'rollback' || phase === 'dispose') await transaction.plan.rollback()
      else throw new Error('SCENE_AUDIO_PHASE_INVALID')
    } finally {
      // The token goes even when the phase failed. A second finalize is then refused as missing,
      // while a second rollback passes quietly.
      open.delete(token)
    }
  }

  // A failure is both sent back to the studio and reported here. It is caught, so that a failed
  // phase does not reject the queued task.
  async function answer(message: SceneAudioTransaction): Promise<void> {
    const { requestId, token } = message
    try {
      await run(message)
      bridge.acknowledge({ requestId, token, ok: true })
    } catch (error) {
      const code = errorCode(error) ?? 'SCENE_AUDIO_ACTIVATION_FAILED'
      bridge.acknowledge({ requestId, token, ok: false, code, message: errorMessage(error) })
      onError(error)
    }
  }

  const unsubscribe = bridge.subscribe((message) => void queue.run(() => answer(message)))

  return Object.freeze({
    diagnostics: () => ({ plans: open.size, closed: disposed }),
    async dispose(): Promise<void> {
      unsubscribe()
      // Messages already queued still run in full; setting `disposed` before this wait would make
      // them fail.
      await queue.whenIdle()
      disposed = true
      const plans = [...open.values()]
      open.clear()
      await settleOwners(
        plans.map((one) => () => (one.committed ? finish(one) : one.plan.rollback())),
        'Не все звуковые сцены окна освободились.',
      )
    },
  })
}
