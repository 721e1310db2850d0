import { isCount, isRecord, isText } from '../core/shape.ts'

/** Names a frame of the stream's program compositor: the proof that there is a picture to encode. */
export interface CompositionFrameReference {
  readonly sourceId: 'stream-program'
  /** The stream scene revision that the frame shows, from 1. */
  readonly revision: number
  readonly materialId: string | null
}

export function isCompositionFrameReference(value: unknown): value is CompositionFrameReference {
  if (!isRecord(value)) return false
  const { sourceId, revision, materialId } = value
  return sourceId === 'stream-program' && isCount(revision) && revision > 0 && (materialId === null || isText(materialId))
}
