import { codedError } from '#contracts/core/coded-error.ts'
import { isRecord } from '#contracts/core/shape.ts'
import { PAGE_FRAME_MESSAGE, type FinalFrameMessage } from '#contracts/frame/page-frame-message.ts'
import { releaseFrame } from './received-frame.ts'

export const STUDIO_PROGRAM_VIEW = 'studio-program'

export interface FinalFrameSubscription {
  readonly window: Window
  /** Which of the page's program views the frames are for. */
  readonly consumerView?: string
  /** From now on the frame is the receiver's: he has to release it. */
  readonly receive: (message: FinalFrameMessage) => void
}

type Receive = FinalFrameSubscription['receive']

const MOST_VIEWS = 8
const views = new WeakMap<Window, Map<string, Receive>>()
const refuse = (code: string) => codedError(code, code)

function route({ currentTarget, source, data }: MessageEvent<unknown>): void {
  const window = currentTarget as Window
  if (source !== window || !isRecord(data) || data['type'] !== PAGE_FRAME_MESSAGE.final || !data['frame']) return
  const message = data as unknown as FinalFrameMessage
  const receive = views.get(window)?.get(message.meta.consumerView ?? STUDIO_PROGRAM_VIEW)
  if (receive) receive(message)
  else releaseFrame(window, message)
}

/** Brings the program frames of a page to the view that they are for. Frames that nobody wants go back at once. */
export function subscribeFinalFrames({
  window,
  consumerView = STUDIO_PROGRAM_VIEW,
  receive,
}: FinalFrameSubscription): () => void {
  if (consumerView === '') throw new TypeError('FINAL_FRAME_VIEW_REQUIRED')
  const routes = views.get(window) ?? new Map<string, Receive>()
  if (routes.has(consumerView)) throw refuse('FINAL_FRAME_VIEW_ALREADY_ATTACHED')
  if (routes.size >= MOST_VIEWS) throw refuse('FINAL_FRAME_VIEW_LIMIT')
  // For good: frames may still be on their way when the last view has gone.
  window.addEventListener('message', route)
  views.set(window, routes.set(consumerView, receive))
  return () => {
    if (routes.get(consumerView) === receive) routes.delete(consumerView)
  }
}
