import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { NativeSourceRuntime } from './native-source-frame-pump.ts'

/** Who runs the native sources of one kind: video decoders, slide shows. */
export interface NativeSourceOwner extends NativeSourceRuntime {
  readonly owns: (sourceId: string) => boolean
  /** Starts a source for a program, which holds it by a lease. Unless given as for a page, which stops it itself. */
  prepare?(sourceId: string, framesPerSecond: number): Promise<unknown>
  /** Keeps a source running for as long as the lease is held. */
  retainForComposition(sourceId: string): ResourceLease | Promise<ResourceLease>
  /** The same for a picture that only the operator sees, where that makes a difference. */
  retainForPreview?(sourceId: string): ResourceLease | Promise<ResourceLease>
  /** Only of an owner that keeps the newest picture himself. */
  acquireFrame?(sourceId: string): FrameTexture | null | undefined
  /** Calls back with a source that such an owner has a new picture of. */
  subscribeFrames?(listener: (sourceId: string) => void): () => void
}

/** All owners as one, each asked for his own sources. */
export function joinNativeSourceOwners(owners: () => readonly NativeSourceOwner[]) {
  function ownerOf(sourceId: string): NativeSourceOwner {
    const owner = owners().find(({ owns }) => owns(sourceId))
    if (owner) return owner
    throw codedError('NATIVE_FRAME_SOURCE_UNAVAILABLE', 'Нативный кадровый источник недоступен.')
  }

  return Object.freeze({
    available: () => owners().some((owner) => owner.available()),
    ensure: async (sourceId, ...wish) => ownerOf(sourceId).ensure(sourceId, ...wish),
    async prepare(sourceId, framesPerSecond) {
      const owner = ownerOf(sourceId)
      await (owner.prepare?.(sourceId, framesPerSecond) ?? owner.ensure(sourceId, framesPerSecond, 'bgra', 0))
    },
    stop: async (sourceId) => ownerOf(sourceId).stop(sourceId),
    getFrameProviderHandle: (sourceId) => ownerOf(sourceId).getFrameProviderHandle(sourceId),
    retainForComposition: async (sourceId) => ownerOf(sourceId).retainForComposition(sourceId),
    async retainForPreview(sourceId) {
      const owner = ownerOf(sourceId)
      return owner.retainForPreview?.(sourceId) ?? owner.retainForComposition(sourceId)
    },
    acquireFrame: (sourceId) => ownerOf(sourceId).acquireFrame?.(sourceId),
    subscribeFrames(listener) {
      const ends = owners().map((owner) => owner.subscribeFrames?.(listener))
      return () => {
        for (const end of ends) end?.()
      }
    },
  } satisfies Required<Omit<NativeSourceOwner, 'owns'>>)
}
