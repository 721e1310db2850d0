import type { FrameTransport } from '#native/frame-transport/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { DecoderFrames } from '#ports/video/decoder-process.ts'

export interface DecoderFramesOptions {
  readonly transport: Pick<FrameTransport, 'createReceiver' | 'openNativeSource' | 'closeNativeSource' | 'closeReceiver'>
  readonly view: Pick<OutputView, 'getFrameProviderIOSurfaceFrame'>
}

/** Pictures of decoders are read where they are shown; here only their names are kept. */
export function createDecoderFrames({ transport, view }: DecoderFramesOptions): DecoderFrames {
  const receiver = transport.createReceiver()
  return Object.freeze({
    receiver,
    open: (sourceId, pid) => transport.openNativeSource(receiver, sourceId, pid),
    hasPicture: (provider) => view.getFrameProviderIOSurfaceFrame(provider).ok,
    close: (sourceId) => transport.closeNativeSource(receiver, sourceId),
    dispose: () => transport.closeReceiver(receiver),
  } satisfies DecoderFrames)
}
