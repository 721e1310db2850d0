import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { ConsumeFrame, Detach, NativeConsumerOptions } from '../frame/frame-distribution.ts'

/** Whose frames are encoded, and since which change of the overlays they are right. */
export interface EncodedPicture {
  readonly compositor: {
    attachNative(consumerId: string, consume: ConsumeFrame<FinalFrameMetadata>, options: NativeConsumerOptions): Detach
  }
  readonly overlayRevision: number | undefined
}

interface Source extends EncodedPicture {
  detach: Detach
}

export interface EncoderRouteOptions {
  readonly encoderId: string
  readonly consume: ConsumeFrame<FinalFrameMetadata>
  /** Numbers the sources of all routes. */
  readonly nextNumber: () => number
}

/** Leads frames to one encoder. When their origin changes, the old one goes on until the new one delivers. */
export function createEncoderRoute({ encoderId, consume, nextNumber }: EncoderRouteOptions) {
  let active: Source | undefined
  let pending: Source | undefined
  let sequence = 0
  let ended = false

  const isSame = (source: Source | undefined, { compositor, overlayRevision }: EncodedPicture) =>
    source?.compositor === compositor && source.overlayRevision === overlayRevision

  function dropPending(): void {
    const dropped = pending
    pending = undefined
    dropped?.detach()
  }

  function follow(picture: EncodedPicture): void {
    if (ended || isSame(pending, picture)) return
    dropPending()
    if (active?.compositor === picture.compositor) return
    const source: Source = { ...picture, detach: () => {} }
    pending = source
    const deliver: ConsumeFrame<FinalFrameMetadata> = ({ textureInfo, metadata }) => {
      if (source === pending) {
        const { overlayRevision } = picture
        if (overlayRevision !== undefined && !(metadata.overlayRevision >= overlayRevision)) return undefined
        pending = undefined
        const former = active
        active = source
        former?.detach()
      }
      if (source !== active) return undefined
      return consume({ textureInfo, metadata: { ...metadata, frameSequence: ++sequence } })
    }
    source.detach = picture.compositor.attachNative(`encoder:${encoderId}:${nextNumber()}`, deliver, { ordered: true })
    if (source !== pending && source !== active) source.detach()
  }

  return {
    follow,
    /** Whether frames of this compositor are used or awaited. */
    uses: (compositor: EncodedPicture['compositor']) => active?.compositor === compositor || pending?.compositor === compositor,
    /** That compositor delivers nothing any more. */
    forget(compositor: EncodedPicture['compositor']): void {
      if (pending?.compositor === compositor) dropPending()
      if (active?.compositor !== compositor) return
      active.detach()
      active = undefined
    },
    end(): void {
      ended = true
      dropPending()
      active?.detach()
      active = undefined
    },
  }
}

export type EncoderRoute = ReturnType<typeof createEncoderRoute>
