import type { FrameProviderHandle, TextureInfo } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'
import { loadVideoEncoder, type VideoEncoderComponent } from '../video-encoder/index.ts'

export interface FrameRelay {
  /**
   * Takes over the visible part of a picture; afterwards its producer may have it back. Fails with "FRAME_RELAY_READERS_BUSY"
   * when readers hold every slot and with "FRAME_RELAY_ADMISSION_REJECTED" while another copy runs: both mean "drop it or try
   * again", never a broken relay.
   */
  copy(frame: { readonly textureInfo: TextureInfo; readonly topDown?: boolean }): Promise<void>
  /** Where to find the newest copy. Read it again after each one. */
  readonly handle: FrameProviderHandle
  dispose(): void
}

export interface FrameRelayComponent extends VideoEncoderComponent {
  create(): FrameRelay
  /** Copies shrunk to the size of a card. */
  createThumbnail(): FrameRelay
  /** Copies nothing: its handle leads to the provider that the last picture came from. */
  createBorrowed(): FrameRelay
}

function createBorrowed(): FrameRelay {
  let handle = ''
  return {
    copy: async ({ textureInfo }) => {
      handle = textureInfo.handle.provider
    },
    get handle() {
      return handle
    },
    dispose() {},
  }
}

/** Throws when the component is not there. */
export const loadFrameRelay = (): FrameRelayComponent => ({
  ...loadComponent<Pick<FrameRelayComponent, 'create' | 'createThumbnail'>>('lyr_frame_relay'),
  ...loadVideoEncoder(),
  createBorrowed,
})
