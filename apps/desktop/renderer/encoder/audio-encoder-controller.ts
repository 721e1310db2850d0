import { errorMessage } from '#contracts/core/coded-error.ts'
import type {
  AudioPortRequest,
  AudioSourceFailure,
  AudioSourceMessage,
  AudioSourceReference,
} from '#contracts/media/audio-source-protocol.ts'
import { isEncodedDestination, type EncodedDestination } from '#contracts/media/encoded-destination.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { startEncodeWorker, type EncodeWorker } from './encode-worker.ts'
import { openSoundSource, type EncoderSoundSource } from './encoder-sound-source.ts'
import type { EncodedMixes } from './output-pcm-tap.ts'

export interface AudioEncoderControllerOptions {
  /** The bridge posts the wishes of the main process here. */
  readonly window: Window
  readonly mixes: EncodedMixes
  readonly createWorker: () => Worker
  readonly onError: (failure: AudioSourceFailure) => void
}

interface PendingStart {
  readonly sourceId: string
  readonly port: MessagePort
}

type WindowMessage =
  | (AudioPortRequest & { readonly type: 'lyr2-audio-encoder-port' })
  | (AudioSourceReference & { readonly type: 'lyr2-audio-source-abort' })

/** Gives each output the sound of its mix, as the main process asks for it. The newest wish for an output counts. */
export function createAudioEncoderController({ window, mixes, createWorker, onError }: AudioEncoderControllerOptions) {
  const pending = new Map<EncodedDestination, PendingStart>()
  const running = new Map<EncodedDestination, EncodeWorker>()
  /** Those that are still stopping included. */
  const owners = new Map<string, EncodeWorker>()
  const stops = new Set<Promise<void>>()
  let disposed = false

  function receive({ source, data, ports: [port] }: MessageEvent<WindowMessage>): void {
    if (source !== window) return
    if (data.type === 'lyr2-audio-source-abort') abort(data)
    else if (data.type === 'lyr2-audio-encoder-port' && isEncodedDestination(data.destination) && port) void start(data, port)
  }

  async function start(request: AudioPortRequest, port: MessagePort): Promise<void> {
    const { destination, sourceId, preparationTimeoutMs, clock } = request
    pending.get(destination)?.port.close()
    const mine: PendingStart = { sourceId, port }
    pending.set(destination, mine)
    const isWanted = () => !disposed && pending.get(destination) === mine
    let source: EncoderSoundSource | undefined
    try {
      // Whatever became of the last source, this one may begin.
      await release(running.get(destination)).catch(() => {})
      if (isWanted()) await mixes.activateProcessing()
      if (isWanted()) source = await openSoundSource(mixes, destination, clock)
      if (!source || !isWanted()) {
        source?.release()
        return port.close()
      }
      const worker = startEncodeWorker({
        destination,
        sourceId,
        createWorker,
        source,
        port,
        preparationTimeoutMs,
        onEnded: () => endByItself(worker),
        onFailed(message) {
          console.error('[LYR2 AUDIO WORKER FAILED]', destination, message)
          onError({ sourceId, destination, message, code: 'AUDIO_WORKER_FAILED' })
          endByItself(worker)
        },
      })
      pending.delete(destination)
      running.set(destination, worker)
      owners.set(sourceId, worker)
    } catch (error) {
      if (pending.get(destination) === mine) pending.delete(destination)
      source?.release()
      const message = errorMessage(error)
      port.postMessage({ type: 'audio-error', destination, message } satisfies AudioSourceMessage)
      onError({ sourceId, destination, message, code: 'AUDIO_SOURCE_START_FAILED' })
      port.close()
    }
  }

  function forget(worker: EncodeWorker): void {
    if (running.get(worker.destination) === worker) running.delete(worker.destination)
    owners.delete(worker.sourceId)
  }

  /** A worker that is being stopped is ended by whoever stops it. */
  function endByItself(worker: EncodeWorker): void {
    if (running.get(worker.destination) !== worker) return
    forget(worker)
    worker.destroy()
  }

  async function release(worker: EncodeWorker | undefined): Promise<void> {
    if (!worker) return
    running.delete(worker.destination)
    const stop = worker.stop().finally(() => {
      stops.delete(stop)
      forget(worker)
    })
    stops.add(stop)
    return stop
  }

  function abort({ destination, sourceId }: AudioSourceReference): void {
    const start = pending.get(destination)
    if (start?.sourceId === sourceId) {
      pending.delete(destination)
      start.port.close()
    }
    const worker = owners.get(sourceId)
    if (!worker) return
    forget(worker)
    worker.abort()
  }

  window.addEventListener('message', receive)

  return Object.freeze({
    async dispose(): Promise<void> {
      disposed = true
      window.removeEventListener('message', receive)
      for (const { port } of pending.values()) port.close()
      pending.clear()
      for (const worker of running.values()) void release(worker).catch(() => {})
      await settleOwners(
        [...stops].map((stop) => () => stop),
        'Не все кодировщики звука завершились.',
      )
    },
    diagnostics: () => ({
      activeDestinations: [...running.keys()],
      ownedSources: owners.size,
      pendingStarts: pending.size,
      closing: stops.size,
    }),
  })
}

export type AudioEncoderController = ReturnType<typeof createAudioEncoderController>
