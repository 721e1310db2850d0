import { isOneOf } from '../core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS, RETIRED_DIRECTION_IDS } from '../output/directions.ts'
import { refuse } from './profile-fields.ts'

export interface StreamStage {
  readonly mode: string
  readonly materialId?: string | null
  readonly mixId?: string | null
}

/** A project may still name a direction that no longer exists until it has been read completely. */
const isKnownMix = isOneOf([...ADDITIONAL_DIRECTION_IDS, ...RETIRED_DIRECTION_IDS])

/** The id under which the frames of a stream stage name their picture. */
export function streamFrameMaterialId({ mode, materialId = null, mixId = null }: StreamStage): string | null {
  if (mode === 'mirror') return 'stream-mirror'
  if (mode !== 'mix') return materialId
  if (!isKnownMix(mixId)) throw refuse('STREAM_SCENE_MIX_REQUIRED')
  return `stream-mix:${mixId}`
}
