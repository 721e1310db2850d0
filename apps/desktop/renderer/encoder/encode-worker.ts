import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { AudioSourceEnd, AudioSourceReference } from '#contracts/media/audio-source-protocol.ts'
import type { AudioWorkerMessage } from './audio-encode-worker.ts'
import type { EncoderSoundSource } from './encoder-sound-source.ts'

const STOP_LIMIT_MS = 9_000

export interface EncodeWorkerOptions extends AudioSourceReference {
  readonly createWorker: () => Worker
  readonly source: EncoderSoundSource
  /** Leads to the output. */
  readonly port: MessagePort
  readonly preparationTimeoutMs: number
  /** It has ended by itself or was told to. */
  readonly onEnded: () => void
  /** The worker itself has failed. */
  readonly onFailed: (message: string) => void
}

type LastWord = Partial<Pick<AudioSourceEnd, 'cancelled' | 'message'>> & Pick<AudioSourceEnd, 'ok'>

/** Has a worker of its own send the sound of one source to its output. */
export function startEncodeWorker({
  destination,
  sourceId,
  createWorker,
  source,
  port,
  preparationTimeoutMs,
  onEnded,
  onFailed,
}: EncodeWorkerOptions) {
  const worker = createWorker()
  const operations = createOperationBoundary({ timeoutMs: STOP_LIMIT_MS })
  let say = (_word: LastWord) => {}
  const lastWord = new Promise<LastWord>((resolve) => (say = resolve))
  let stopping: Promise<void> | undefined
  let destroyed = false

  const order = (message: AudioWorkerMessage, transfer: Transferable[] = []) => worker.postMessage(message, transfer)

  worker.onmessage = ({ data }: MessageEvent<AudioSourceEnd>) => {
    say(data)
    onEnded()
  }
  worker.onerror = ({ message }) => {
    say({ ok: false, message })
    onFailed(message)
  }
  try {
    order({ type: 'start', destination, port, preparationTimeoutMs, ...source.sound }, [port, ...source.transfer])
  } catch (error) {
    worker.terminate()
    throw error
  }
  const endClock = source.subscribeClock?.((sample) => order({ type: 'pcm-clock', ...sample }))

  function destroy(): void {
    if (destroyed) return
    destroyed = true
    endClock?.()
    source.release()
    worker.terminate()
  }

  async function finish(): Promise<void> {
    try {
      order({ type: 'stop' })
      const code = 'AUDIO_ENCODER_STOP_TIMEOUT'
      const { ok, cancelled, message } = await operations.run(() => lastWord, { code, message: code })
      if (!ok && !cancelled) throw new Error(message || 'AUDIO_ENCODER_STOP_FAILED')
    } catch (error) {
      console.error('[LYR2 AUDIO STOP FAILED]', destination, error)
      throw error
    } finally {
      destroy()
    }
  }

  return {
    destination,
    sourceId,
    destroy,
    /** Resolves when the output has everything. */
    stop: () => (stopping ??= finish()),
    /** Ends at once; a stop that waits is over too. */
    abort() {
      say({ ok: false, cancelled: true })
      destroy()
    },
  }
}

export type EncodeWorker = ReturnType<typeof startEncodeWorker>
