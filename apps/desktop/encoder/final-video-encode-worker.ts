import { errorMessage } from '#contracts/core/coded-error.ts'
import type { EncodeWorkerMessage, EncodeWorkerNotice } from './encode-worker-messages.ts'
import { createFinalVideoEncoding, type FinalVideoEncoding } from './final-video-encoding.ts'

let encoding: FinalVideoEncoding | undefined

const tell = (notice: EncodeWorkerNotice) => self.postMessage(notice)

function draw(frame: VideoFrame, frameToken: string): void {
  try {
    encoding?.draw(frame)
    tell({ type: 'frame-consumed', frameToken, ok: true })
  } catch (error) {
    encoding?.report(error)
    tell({ type: 'frame-consumed', frameToken, ok: false, message: errorMessage(error) })
  } finally {
    frame.close()
  }
}

self.addEventListener('message', ({ data }: MessageEvent<EncodeWorkerMessage>) => {
  if (data.type === 'frame') draw(data.frame, data.frameToken)
  else if (data.type === 'stop') void encoding?.stop()
  else if (encoding) {
    encoding.report(new Error('VIDEO_ENCODER_ALREADY_STARTED'))
    void encoding.stop()
  } else {
    encoding = createFinalVideoEncoding({
      ...data,
      onReady: () => tell({ type: 'ready' }),
      onError: (failure) => tell({ type: 'error', ...failure }),
      onStopped: () => tell({ type: 'stopped' }),
    })
    void encoding.start()
  }
})
