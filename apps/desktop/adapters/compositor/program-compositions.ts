import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { CompositionMetadata } from '../frame/tagged-frames.ts'

/** A picture of the page under the token that its frames carry. */
export interface Composition {
  readonly token: string
  /** Whose outer sources it shows. New overlays over the same picture get a token of their own and share the sources. */
  readonly stageToken: string
  /** "updating": the page paints new overlays over the active picture, and no frame of it has come yet. */
  status: 'prepared' | 'committing' | 'active' | 'updating'
  metadata: CompositionMetadata
  /** The newest frame of a picture that is about to be committed. */
  frame?: { readonly texture: FrameTexture; readonly metadata: FinalFrameMetadata }
  /** Hears of the first such frame. */
  frameCame(): void
}

export interface ProgramCompositionsOptions {
  /** Takes the frame over. */
  readonly publish: (frame: FrameTexture, metadata: FinalFrameMetadata) => unknown
}

/** Decides for each frame of a compositor page who gets it. */
export function createProgramCompositions({ publish }: ProgramCompositionsOptions) {
  const compositions = new Map<string, Composition>()
  let active: Composition | undefined
  let lastToken = 0

  function dropFrame(composition: Composition): void {
    composition.frame?.texture.release()
    delete composition.frame
  }

  function remove(composition: Composition): void {
    dropFrame(composition)
    compositions.delete(composition.token)
  }

  /** Frames of this composition go out from now on. Answers the one that it takes the place of. */
  function activate(next: Composition): Composition | undefined {
    const former = active
    dropFrame(next)
    next.status = 'active'
    active = next
    if (former) remove(former)
    for (const other of [...compositions.values()]) {
      const isOutdated = other.stageToken !== next.stageToken || Number(other.token) < Number(next.token)
      if (other.status === 'updating' && isOutdated) remove(other)
    }
    return former
  }

  return {
    add(status: 'prepared' | 'updating', metadata: CompositionMetadata, stageToken?: string): Composition {
      const token = String(++lastToken)
      const composition: Composition = { token, stageToken: stageToken ?? token, status, metadata, frameCame: () => {} }
      compositions.set(token, composition)
      return composition
    },
    remove,
    activate,
    get: (token: string) => compositions.get(token),
    active: () => active,
    all: () => [...compositions.values()],

    /** Takes a frame over and answers true, or refuses it. */
    take(texture: FrameTexture, metadata: FinalFrameMetadata): boolean {
      const composition = compositions.get(metadata.token)
      if (!composition || composition.status === 'prepared') return false
      if (composition.status === 'committing') {
        dropFrame(composition)
        composition.frame = { texture, metadata }
        composition.frameCame()
        return true
      }
      if (composition.status === 'updating') activate(composition)
      publish(texture, metadata)
      return true
    },
  }
}

export type ProgramCompositions = ReturnType<typeof createProgramCompositions>
