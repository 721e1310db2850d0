import type { EncoderPageStart } from '#contracts/media/encoder-page-protocol.ts'

/** From the encoder page to its worker. */
export type EncodeWorkerMessage =
  | (EncoderPageStart & { readonly type: 'start'; readonly port: MessagePort })
  | { readonly type: 'frame'; readonly frame: VideoFrame; readonly frameToken: string }
  | { readonly type: 'stop' }

/** From the worker to the page. */
export type EncodeWorkerNotice =
  /** Frames are encoded from now on. */
  | { readonly type: 'ready' }
  | { readonly type: 'stopped' }
  | { readonly type: 'error'; readonly code?: string; readonly message: string }
  | { readonly type: 'frame-consumed'; readonly frameToken: string; readonly ok: boolean; readonly message?: string }
