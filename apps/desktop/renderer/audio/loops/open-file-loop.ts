import type { LoopPcm, LoopPcmRequest, LoopPcmSource } from '#contracts/audio/loop-pcm.ts'
import { createPhysicalFileAudioLoop, type PhysicalFileAudioLoopOptions } from './physical-file-audio-loop.ts'

export interface FileLoopOptions extends Pick<PhysicalFileAudioLoopOptions, 'context' | 'window' | 'onError'> {
  /** Asks the studio, which decodes the file. */
  readonly request: <Answer>(request: LoopPcmRequest) => Promise<Answer>
  readonly source: LoopPcmSource
  /** Gives the samples back, also while they are still being made. */
  readonly signal: AbortSignal
}

/** The sound of a repeating file as samples. */
export async function openFileLoop({ context, window, onError, request, source, signal }: FileLoopOptions) {
  const requestId = crypto.randomUUID()
  signal.addEventListener('abort', () => void request({ action: 'close', id: requestId }).catch(() => undefined), { once: true })
  const descriptor = await request<LoopPcm>({ action: 'open', ...source, requestId })
  signal.throwIfAborted()
  const loop = createPhysicalFileAudioLoop({
    context,
    window,
    descriptor,
    read: (id, start, frames) => request<Uint8Array>({ action: 'read', id, start, frames }),
    onError,
  })
  /** `length`: in seconds. */
  return Object.freeze({ ...loop, length: descriptor.frames / descriptor.sampleRate })
}

export type FileLoop = Awaited<ReturnType<typeof openFileLoop>>
