import type { LoopPcm, LoopPcmRequest } from '#contracts/audio/loop-pcm.ts'
import { createPhysicalFileAudioLoop, type PhysicalFileAudioLoopOptions } from './physical-file-audio-loop.ts'

export interface FileLoopOptions extends Pick<PhysicalFileAudioLoopOptions, 'context' | 'window' | 'onError'> {
  /** Asks the studio, which decodes the file. */
  readonly request: <Answer>(request: LoopPcmRequest) => Promise<Answer>
  readonly materialId: string
  /** Gives the samples back, also while they are still being made. */
  readonly signal: AbortSignal
}

/** The sound of a repeating material as samples. */
export async function openFileLoop({ context, window, onError, request, materialId, signal }: FileLoopOptions) {
  const requestId = crypto.randomUUID()
  signal.addEventListener('abort', () => void request({ action: 'close', id: requestId }).catch(() => undefined), { once: true })
  const descriptor = await request<LoopPcm>({ action: 'open', materialId, requestId })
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
