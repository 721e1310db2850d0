import { PLAIN_TRANSFORM } from '#contracts/material/picture-settings.ts'
import type { PictureSize } from '../program-compositor/direction-program.ts'
import { isDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'

export const FINAL_PROGRAM_SOURCE_ID = 'final-program'

const WHOLE_PICTURE = Object.freeze({
  fit: 'contain',
  ...PLAIN_TRANSFORM,
  cropTop: 0,
  cropRight: 0,
  cropBottom: 0,
  cropLeft: 0,
})

/** The program of a direction, to be shown like a live material. */
export function finalProgramReference({
  width = 1920,
  height = 1080,
  directionId = MAIN_DIRECTION_ID,
}: Partial<PictureSize> & { readonly directionId?: DirectionId } = {}) {
  const nativeSourceId = directionId === MAIN_DIRECTION_ID ? FINAL_PROGRAM_SOURCE_ID : `${FINAL_PROGRAM_SOURCE_ID}:${directionId}`
  return Object.freeze({ kind: 'capture', nativeSourceId, directionId, width, height, settings: WHOLE_PICTURE })
}

/** Whose program such a source is; undefined for every other source. */
export function referencedDirection(sourceId: string | undefined): DirectionId | undefined {
  if (sourceId === FINAL_PROGRAM_SOURCE_ID) return MAIN_DIRECTION_ID
  const directionId = sourceId?.startsWith(`${FINAL_PROGRAM_SOURCE_ID}:`) && sourceId.slice(FINAL_PROGRAM_SOURCE_ID.length + 1)
  return isDirection(directionId) ? directionId : undefined
}
