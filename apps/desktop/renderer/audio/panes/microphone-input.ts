import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { hardwareInputRoutes, inputGain, MICROPHONE_SOURCE as SOURCE } from '#domain/audio/hardware-audio-inputs.ts'
import { isStudioConferenceDevice } from '#domain/audio/output-devices.ts'
import { audioCommandSender } from '../audio-command-sender.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { createStreamSource, type StreamSource } from '../graph/stream-source.ts'

export interface MicrophoneInputOptions {
  readonly window: Window
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly runtime: Pick<
    AudioGraphRuntime,
    'getProcessingContext' | 'bindAudioNode' | 'unbindMediaElement' | 'activateProcessing'
  >
  /** The device went away by itself. */
  readonly onEnd: () => void
}

export interface MicrophoneSettings {
  readonly enabled: boolean
  readonly deviceId: string
  /** What the device is called: another studio finds it so. */
  readonly label?: string
  readonly gainDb?: number
  readonly routes?: unknown
}

const PATIENCE_MS = 15_000
const GAIN_SECONDS = 0.01
const NO_ANSWER = 'Микрофон не ответил. Проверьте разрешение на его использование.'
const FEEDBACK = 'Виртуальный вход конференции нельзя захватывать как микрофон: это создаёт обратную связь.'

const stop = (capture: MediaStream) => {
  for (const track of capture.getTracks()) track.stop()
}

/** One microphone as a source of the mixer, as it sounds: nothing of it is filtered. */
export function createMicrophoneInput({ window, graph, runtime, onEnd }: MicrophoneInputOptions) {
  const send = audioCommandSender(graph)
  let connected: { readonly capture: MediaStream; readonly source: StreamSource; readonly gain: GainNode } | undefined
  /** Rises with every wish: a device that was asked for before comes too late. */
  let attempts = 0

  async function capture(deviceId: string): Promise<MediaStream> {
    const plain = { echoCancellation: false, noiseSuppression: false, autoGainControl: false }
    const audio = deviceId === 'default' ? plain : { ...plain, deviceId: { exact: deviceId } }
    const boundary = createOperationBoundary({ timeoutMs: PATIENCE_MS })
    const asked = window.navigator.mediaDevices.getUserMedia({ audio, video: false })
    try {
      return await boundary.run(() => asked, { code: 'MICROPHONE_TIMEOUT', message: NO_ANSWER })
    } catch (error) {
      // The operator may still allow it when nobody waits any more.
      asked.then(stop, () => undefined)
      throw error
    } finally {
      boundary.dispose()
    }
  }

  async function disconnect(): Promise<void> {
    if (!connected) return
    const { capture: stream, source, gain } = connected
    connected = undefined
    stop(stream)
    runtime.unbindMediaElement(SOURCE, { node: gain })
    source.close()
    gain.disconnect()
    await send(TYPES.detach, SOURCE)
  }

  async function enter(stream: MediaStream, { gainDb, routes }: MicrophoneSettings): Promise<void> {
    const context = runtime.getProcessingContext()
    const source = createStreamSource(context, stream)
    const gain = new GainNode(context, { gain: inputGain(gainDb) })
    source.node.connect(gain)
    await disconnect()
    connected = { capture: stream, source, gain }
    await send(TYPES.attach, SOURCE, { sourceKind: 'microphone', bus: 'microphone' })
    await send(TYPES.sourceRoutes, SOURCE, { routes: hardwareInputRoutes(routes) })
    runtime.bindAudioNode(SOURCE, gain)
    await runtime.activateProcessing()
    for (const track of stream.getTracks())
      track.addEventListener('ended', () => {
        if (connected?.capture === stream) onEnd()
      })
  }

  function lastWish(): () => boolean {
    const own = attempts
    return () => own === attempts
  }

  return {
    isConnected: (): boolean => connected !== undefined,
    /** What the system calls the device in use. */
    label: (): string => connected?.capture.getAudioTracks()[0]?.label ?? '',
    /** Nothing that was asked for before comes any more. Answers whether a wish still holds. */
    wish(): () => boolean {
      attempts += 1
      return lastWish()
    },
    lastWish,
    async connect(settings: MicrophoneSettings, isWished: () => boolean): Promise<void> {
      const stream = await capture(settings.deviceId)
      if (!isWished()) return stop(stream)
      try {
        if (stream.getAudioTracks().some(isStudioConferenceDevice)) throw new Error(FEEDBACK)
        await enter(stream, settings)
      } catch (error) {
        if (connected?.capture === stream) await disconnect().catch(() => undefined)
        stop(stream)
        throw error
      }
    },
    disconnect,
    setGain(gainDb: number): void {
      const gain = connected?.gain
      gain?.gain.setTargetAtTime(inputGain(gainDb), gain.context.currentTime, GAIN_SECONDS)
    },
  }
}
