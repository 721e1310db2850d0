import { errorMessage } from '#contracts/core/coded-error.ts'
import type { EncoderPageStart } from '#contracts/media/encoder-page-protocol.ts'
import { PAGE_FRAME_MESSAGE, type FinalFrameMessage, type FrameConsumedMessage } from '#contracts/frame/page-frame-message.ts'
import type { EncodeWorkerMessage, EncodeWorkerNotice } from './encode-worker-messages.ts'

const START = 'lyr2-video-encoder-start'

type PageMessage = FinalFrameMessage | (EncoderPageStart & { readonly type: typeof START })

const bridge = window.lyrVideoEncoder
const worker = new Worker(new URL('./final-video-encode-worker.js', import.meta.url), { type: 'module', name: 'video encoder' })
let isEncoding = false

const order = (message: EncodeWorkerMessage, transfer: Transferable[] = []) => worker.postMessage(message, transfer)

function answer(frameToken: string, ok: boolean, message?: string): void {
  const consumed: FrameConsumedMessage = {
    type: PAGE_FRAME_MESSAGE.consumed,
    frameToken,
    ok,
    ...(message !== undefined && { message }),
  }
  window.postMessage(consumed)
}

function encode({ frame, frameToken }: FinalFrameMessage): void {
  if (!isEncoding) {
    frame.close()
    answer(frameToken, false, 'Кодировщик не готов.')
    return
  }
  try {
    order({ type: 'frame', frame, frameToken }, [frame])
  } catch (error) {
    frame.close()
    answer(frameToken, false, errorMessage(error))
    bridge.failed({ message: errorMessage(error) })
  }
}

worker.onmessage = ({ data }: MessageEvent<EncodeWorkerNotice>) => {
  if (data.type === 'frame-consumed') answer(data.frameToken, data.ok, data.message)
  else if (data.type === 'error') bridge.failed({ code: data.code, message: data.message })
  else if (data.type === 'ready') {
    isEncoding = true
    bridge.workerReady()
  } else {
    isEncoding = false
    bridge.workerStopped()
  }
}
worker.onerror = ({ message }) => bridge.failed({ code: 'VIDEO_ENCODER_WORKER_FAILED', message })

window.addEventListener('message', ({ source, data, ports: [port] }: MessageEvent<PageMessage>) => {
  if (source !== window) return
  if (data.type === PAGE_FRAME_MESSAGE.final) encode(data)
  else if (data.type === START && port) order({ ...data, type: 'start', port }, [port])
})
bridge.subscribeStop(() => order({ type: 'stop' }))
bridge.ready()
