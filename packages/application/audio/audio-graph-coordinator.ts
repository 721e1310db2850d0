import { validateAudioCommand, type AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { changeAudioGraph } from '#domain/audio/audio-graph-change.ts'
import { namedOutput } from '#domain/audio/named-output.ts'
import { restoreAudioProfile } from '#domain/audio/audio-profile.ts'
import { initialAudioGraph } from '#domain/audio/initial-audio-graph.ts'
import type { AudioGraphRuntimePort } from '#ports/audio/audio-graph-runtime.ts'
import { assertAudioRuntimePort } from '#ports/core/port-checks.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export type AudioGraphCommitted = {
  readonly type: 'audio.graph.committed.v1'
  readonly commandId: string
  readonly commandType: AudioCommand['type']
  readonly state: AudioGraphState
}

export type AudioGraphEvent =
  | AudioGraphCommitted
  | {
      readonly type: 'audio.graph.failed.v1'
      readonly message: string
      readonly rollbackMessage: string
      readonly state: AudioGraphState
    }
  | {
      readonly type: 'audio.device.lost.v1' | 'audio.device.recovered.v1'
      readonly deviceId: string
      readonly state: AudioGraphState
    }

export interface AudioGraphCoordinatorOptions {
  readonly runtime: AudioGraphRuntimePort
  /** A saved profile. */
  readonly initialState?: unknown
}

/** The one place that changes the mixer: a change is kept when it sounds, and otherwise taken back. */
export function createAudioGraphCoordinator({ runtime, initialState }: AudioGraphCoordinatorOptions) {
  assertAudioRuntimePort(runtime)
  const executor = createCommandExecutor({ maxRemembered: 256 })
  const queue = createSerialQueue()
  /** Choices of devices wait for each other, and nothing else for them. */
  const choices = createSerialQueue()
  const events = createPublisher<AudioGraphEvent>()
  let state = restoreAudioProfile(initialAudioGraph(), initialState)
  let disposed = false

  async function transact(candidate: AudioGraphState, command?: AudioCommand): Promise<void> {
    const previous = deepCopy(state)
    let prepared: unknown
    try {
      prepared = await runtime.prepare({
        previous,
        candidate: deepCopy(candidate),
        ...(command && { command: deepCopy(command) }),
      })
      await runtime.commit(prepared)
    } catch (failure) {
      await takeBack(prepared, failure, previous, command !== undefined)
      throw failure
    }
    state = candidate
  }

  async function takeBack(prepared: unknown, failure: unknown, previous: AudioGraphState, isCommand: boolean): Promise<void> {
    try {
      await runtime.rollback(prepared, failure)
    } catch (second) {
      state = { ...previous, status: 'error' }
      const messages = { message: errorMessage(failure), rollbackMessage: errorMessage(second) }
      if (isCommand) events.publish({ type: 'audio.graph.failed.v1', ...messages, state })
      throw new AggregateError([failure, second], 'Не удалось восстановить прежний аудиомаршрут.')
    }
  }

  async function execute(command: AudioCommand): Promise<AudioGraphCommitted> {
    validateAudioCommand(command)
    if (disposed) throw codedError('AUDIO_GRAPH_DISPOSED', 'AudioGraph закрыт.')
    await transact(changeAudioGraph(state, command), command)
    const { commandId, type: commandType } = command
    const event = { type: 'audio.graph.committed.v1', commandId, commandType, state } as const
    events.publish(event)
    return event
  }

  async function choose(command: AudioCommand): Promise<AudioGraphCommitted> {
    if (!disposed) await runtime.openOutput?.(changeAudioGraph(state, command), command)
    return queue.run(() => execute(command))
  }

  return Object.freeze({
    /** Runs one audio command once per `commandId`. */
    async handle(command: unknown): Promise<AudioGraphCommitted> {
      return executor.run(deepCopy(validateAudioCommand(command)), (given) =>
        namedOutput(given) ? choices.run(() => choose(given)) : queue.run(() => execute(given)),
      )
    },
    snapshot: (): AudioGraphState => deepCopy(state),
    subscribe: events.subscribe,
    reportDeviceLost: (deviceId: string): Promise<void> =>
      queue.run(() => {
        if (disposed || deviceId !== state.deviceId) return
        state = { ...state, status: 'recovering' }
        events.publish({ type: 'audio.device.lost.v1', deviceId, state })
      }),
    recoverDevice: (deviceId: string): Promise<void> =>
      queue.run(async () => {
        if (disposed) return
        const routes = { ...state.routes, air: { ...state.routes.air, deviceId } }
        await transact({ ...state, deviceId, routes, revision: state.revision + 1, status: 'running' })
        events.publish({ type: 'audio.device.recovered.v1', deviceId, state })
      }),
    async dispose(): Promise<void> {
      disposed = true
      await queue.whenIdle()
      events.dispose()
      await runtime.dispose()
    },
  })
}

export type AudioGraphCoordinator = ReturnType<typeof createAudioGraphCoordinator>
