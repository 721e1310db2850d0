import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import type { ProcessAudioAcknowledgement, ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord } from '#contracts/core/shape.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { audioCommandSender } from './audio-command-sender.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import type { SoundReceiver } from './sound-receivers.ts'

export interface ProcessAudioControllerOptions {
  readonly window: Window
  readonly bridge: { readonly ack: (message: ProcessAudioAcknowledgement) => void }
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly runtime: Pick<
    AudioGraphRuntime,
    'bindAudioNode' | 'unbindMediaElement' | 'registerProcessAudioNode' | 'activateProcessing' | 'airDelay'
  >
  /** Makes the node in which the sound of a program arrives. */
  readonly openReceiver: () => Promise<SoundReceiver>
  readonly onError: (error: unknown) => void
}

interface Source {
  readonly receiver: SoundReceiver
  readonly endTap: () => void
  bound: boolean
  failed: boolean
  /** Another program is heard here, which plays by itself again as soon as it has left the mixer. */
  isHeardProgram: boolean
}

/** Films are called as their files are. */
const LONGEST_NAME = 256

const routeKeyOf = ({ materialId, independent, originSurface, name, sourceId }: ProcessAudioState): string =>
  materialId && independent ? `material:${materialId}:${originSurface || 'program'}` : `application:${name || sourceId}`

/** Makes sources of the mixer out of the sound of films and applications, as the main process says. */
export function createProcessAudioController(options: ProcessAudioControllerOptions) {
  const { window, bridge, graph, runtime, openReceiver, onError } = options
  const sources = new Map<string, Source>()
  const reported = new Map<string, string>()
  const states = createSerialQueue()
  let disposed = false

  const send = audioCommandSender(graph)

  async function detach(sourceId: string, source: Source): Promise<void> {
    if (!source.bound) return
    source.bound = false
    await send(TYPES.detach, sourceId)
    runtime.unbindMediaElement(sourceId, { node: source.receiver.node })
  }

  async function release(sourceId: string): Promise<void> {
    const source = sources.get(sourceId)
    if (!source) return
    sources.delete(sourceId)
    try {
      await detach(sourceId, source)
    } finally {
      runtime.unbindMediaElement(sourceId, { node: source.receiver.node })
      source.endTap()
      source.receiver.dispose()
    }
  }

  /** What the hall still has in store of a program must not be heard beside the program itself. */
  async function hearOut(sourceId: string): Promise<void> {
    if (!sources.get(sourceId)?.isHeardProgram) return
    await send(TYPES.mute, sourceId, { muted: true })
    await new Promise((resolve) => setTimeout(resolve, runtime.airDelay()))
  }

  /** It enters silent: level and routes come first. */
  async function attach(state: ProcessAudioState, source: Source): Promise<void> {
    const { sourceId, bus, materialId, name } = state
    const title = (name || 'Звук приложения').slice(0, LONGEST_NAME)
    const about = { sourceKind: 'process-audio', bus, ...(materialId && { materialId }), name: title }
    await send(TYPES.attach, sourceId, { ...about, routeKey: routeKeyOf(state).slice(0, LONGEST_NAME) })
    source.bound = true
    try {
      await send(TYPES.mute, sourceId, { muted: true })
      runtime.bindAudioNode(sourceId, source.receiver.node, source.receiver)
    } catch (error) {
      await detach(sourceId, source)
      throw error
    }
  }

  function reportFailure({ sourceId, error, suppressionHeld }: ProcessAudioState): void {
    if (!error) return void reported.delete(sourceId)
    if (reported.get(sourceId) === error) return
    reported.set(sourceId, error)
    onError(new Error(error))
    const message = suppressionHeld ? `${error} Прямой звук LibreOffice Impress остаётся подавленным.` : error
    reportRuntimeError(window.document, { source: 'audioGraph', code: 'PROCESS_AUDIO_RECEIVER_LOST', message })
  }

  /** Nothing when the page has begun to close meanwhile. */
  async function open(sourceId: string): Promise<Source | undefined> {
    const receiver = await openReceiver()
    if (disposed) {
      receiver.dispose()
      return undefined
    }
    const endTap = runtime.registerProcessAudioNode(sourceId, receiver.node)
    const source = { receiver, endTap, bound: false, failed: false, isHeardProgram: false }
    sources.set(sourceId, source)
    return source
  }

  async function connect(state: ProcessAudioState, source: Source, port: MessagePort | undefined): Promise<void> {
    const { sourceId, bus } = state
    if (state.observeOnly) await detach(sourceId, source)
    else if (source.bound) await send(TYPES.routing, sourceId, { bus })
    else await attach(state, source)
    if (port) source.receiver.connect(port)
  }

  async function apply(state: ProcessAudioState, port: MessagePort | undefined): Promise<void> {
    const { sourceId, remove, error, level, routes, routeMix, enabled } = state
    if (disposed) return port?.close()
    if (remove) {
      reported.delete(sourceId)
      port?.close()
      await hearOut(sourceId).catch(onError)
      return release(sourceId)
    }
    reportFailure(state)
    const known = sources.get(sourceId)
    if (known && error) known.failed = true
    // A new connection never goes to a receiver that has failed.
    if (known?.failed && port) await release(sourceId)
    let source = sources.get(sourceId)
    if (!source && !port && error) return
    if (!source && !port) throw new Error('Не получен звуковой канал приложения.')
    const isNew = !source
    source ??= await open(sourceId)
    if (!source) return port?.close()
    // The next film is heard already, and on a busy machine all the rest takes its time.
    const endsNow = source.bound && !enabled && !state.observeOnly
    if (endsNow) await send(TYPES.mute, sourceId, { muted: true })
    try {
      await connect(state, source, port)
    } catch (failure) {
      if (isNew) {
        port?.close()
        await release(sourceId)
      }
      throw failure
    }
    if (!state.observeOnly) {
      await send(TYPES.level, sourceId, { level: Math.min(1, Math.max(0, level)) })
      await send(TYPES.sourceRoutes, sourceId, { routes, ...(routeMix && { routeMix }) })
      if (!endsNow) await send(TYPES.mute, sourceId, { muted: !enabled })
    }
    source.isHeardProgram = enabled && (state.externalApplication === true || state.screenCapture === true)
    await runtime.activateProcessing()
  }

  async function receive(state: ProcessAudioState, port: MessagePort | undefined): Promise<void> {
    const { token } = state
    try {
      await apply(state, port)
      bridge.ack({ token, ok: true })
    } catch (error) {
      bridge.ack({ token, ok: false, message: errorMessage(error) })
      onError(error)
    }
  }

  function listen({ source, data, ports }: MessageEvent<unknown>): void {
    if (source !== window || !isRecord(data) || data['type'] !== 'lyr2-process-audio-state') return
    void states.run(() => receive(data as unknown as ProcessAudioState, ports[0]))
  }
  window.addEventListener('message', listen)

  return Object.freeze({
    async dispose(): Promise<void> {
      disposed = true
      window.removeEventListener('message', listen)
      await states.whenIdle()
      await settleOwners(
        [...sources.keys()].map((sourceId) => () => release(sourceId)),
        'Не все звуковые источники отключились.',
      )
    },
    snapshot: () => ({ sources: sources.size }),
  })
}

export type ProcessAudioController = ReturnType<typeof createProcessAudioController>
