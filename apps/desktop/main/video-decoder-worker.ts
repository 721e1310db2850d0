import { createDecoderWorker } from '#application/video/decoder-worker.ts'
import type { DecoderOrder } from '#contracts/video/decoder-protocol.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadVideoSource } from '#native/video-source/index.ts'
import { parentPort } from '#platform/processes/parent-port.ts'
import { raiseFilms } from '#platform/processes/thread-priority.ts'

raiseFilms()
const view = loadOutputView()

const worker = createDecoderWorker({
  decoder: loadVideoSource(),
  publisher: loadFrameTransport(),
  hasPicture: (provider) => view.getFrameProviderIOSurfaceFrame(provider).ok,
  send: parentPort.postMessage,
  // What was sent before goes out first.
  exit: () => process.disconnect(),
})
parentPort.on('message', (order) => worker.receive(order as DecoderOrder))
worker.begin()
