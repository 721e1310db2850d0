import type { SoloObservationRequest } from '#contracts/audio/process-audio-state.ts'
import { isRecord } from '#contracts/core/shape.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'

export interface ObserveApplicationOptions {
  readonly window: Window
  readonly runtime: Pick<AudioGraphRuntime, 'readProcessAudioNode'>
  readonly observeMaterial: (request: SoloObservationRequest) => Promise<unknown>
}

/** The sound of the program behind a captured window or web page. What the mixes do with it is left as it is. */
export async function observeApplication(
  { window, runtime, observeMaterial }: ObserveApplicationOptions,
  materialId: string,
  onUnavailable: () => void,
) {
  const requestId = crypto.randomUUID()
  const watching = new AbortController()
  async function release(): Promise<void> {
    if (watching.signal.aborted) return
    watching.abort()
    await observeMaterial({ action: 'stop', requestId })
  }
  const { sourceId } = (await observeMaterial({ action: 'start', requestId, materialId })) as { readonly sourceId: string }
  const node = runtime.readProcessAudioNode(sourceId)
  if (!node) {
    await release()
    throw new Error('Звуковой процесс источника не ответил.')
  }
  function follow({ source, data }: MessageEvent<unknown>): void {
    if (source !== window || !isRecord(data) || data['type'] !== 'lyr2-process-audio-state') return
    if (data['sourceId'] === sourceId && (data['remove'] === true || data['error'])) onUnavailable()
  }
  window.addEventListener('message', follow, { signal: watching.signal })
  return { node, release }
}
