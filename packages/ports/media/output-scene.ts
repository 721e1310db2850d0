import type { CompositionFrameReference } from '#contracts/frame/composition-frame-reference.ts'

/** The picture that is streamed or recorded. */
export interface OutputScene {
  readonly programRevision?: unknown
  readonly programPresentation?: unknown
  readonly frameReference?: CompositionFrameReference | null | undefined
}
