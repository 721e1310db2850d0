import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** Names the receiver in messages to other processes. Only who knows it can publish to it. */
export type FrameReceiver = string

export interface ReceivedFrame extends FrameTexture {
  readonly sourceId: string
  /** Counts the frames of this source that arrived here. */
  readonly sequence: number
}

interface Component {
  /** Makes a provider of this process known to a receiver in another one, under `sourceId`. One at a time. */
  startPublisher(provider: FrameProviderHandle, receiver: FrameReceiver, sourceId: string): void
  stopPublisher(): void
  /** `nativeStatus` says why frames can't be delivered. */
  publisherState(): { readonly nativeStatus?: string }

  /** Brings every new picture of a provider, each to be released, until the answered function is called. */
  follow(provider: FrameProviderHandle, callback: (frame: FrameTexture) => void): () => void

  /**
   * The callback releases every frame it gets. A busy thread gets the newest ones. Without a callback the sources can be shown
   * and mixed all the same, and no frame wakes this thread.
   */
  createReceiver(callback?: (frame: ReceivedFrame) => void): FrameReceiver
  /** To be called before the other process publishes; the handle can be mixed from then on. */
  openNativeSource(receiver: FrameReceiver, sourceId: string, pid?: number): FrameProviderHandle
  /** Has such a handle lead to a provider of this process from now on. Readers keep what they have until it shows a picture. */
  showAt(place: FrameProviderHandle, provider: FrameProviderHandle): void
  closeNativeSource(receiver: FrameReceiver, sourceId: string): void
  closeReceiver(receiver: FrameReceiver): void
}

export interface FrameTransport extends Component {
  /** With process id 0: this source may publish no more. */
  allowSource(receiver: FrameReceiver, sourceId: string, pid: 0): void
}

/** Throws when the component is not there. */
export function loadFrameTransport(): FrameTransport {
  const component = loadComponent<Component>('lyr_frame_transport')
  return { ...component, allowSource: (receiver, sourceId) => component.closeNativeSource(receiver, sourceId) }
}
