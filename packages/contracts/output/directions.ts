import { codedError } from '../core/coded-error.ts'
import { isOneOf } from '../core/shape.ts'

export const MAIN_DIRECTION_ID = 'main'
export const ADDITIONAL_DIRECTION_IDS = Object.freeze(['physical-1', 'physical-2'] as const)
export const DIRECTION_IDS = Object.freeze([MAIN_DIRECTION_ID, ...ADDITIONAL_DIRECTION_IDS] as const)
/** Directions of older projects. They are never valid; they are known only to be folded into the live ones. */
export const RETIRED_DIRECTION_IDS = Object.freeze(['physical-3', 'physical-4'] as const)

export const DIRECTION_STAGES = Object.freeze(['preview', 'program'] as const)
/** What an output shows: the program of its own direction, or that of the main one. */
export const OUTPUT_SOURCE_MODES = Object.freeze(['independent', 'main'] as const)

/** One independent program line of the studio, with its own Preview and Program. */
export type DirectionId = (typeof DIRECTION_IDS)[number]
export type AdditionalDirectionId = (typeof ADDITIONAL_DIRECTION_IDS)[number]
export type DirectionStage = (typeof DIRECTION_STAGES)[number]
export type OutputSourceMode = (typeof OUTPUT_SOURCE_MODES)[number]

const DIRECTIONS = {
  main: { name: 'Основной выход', preview: 'preview', program: 'program', audio: 'air' },
  'physical-1': { name: 'Физический выход 1', preview: 'physical-1-preview', program: 'physical-1', audio: 'custom-1' },
  'physical-2': { name: 'Физический выход 2', preview: 'physical-2-preview', program: 'physical-2', audio: 'custom-2' },
} as const satisfies Record<DirectionId, object>

export type DirectionSurface = (typeof DIRECTIONS)[DirectionId][DirectionStage]
export type DirectionAudioDestination = (typeof DIRECTIONS)[DirectionId]['audio']

export const isDirection = isOneOf(DIRECTION_IDS)
export const isAdditionalDirection = isOneOf(ADDITIONAL_DIRECTION_IDS)
export const isDirectionStage = isOneOf(DIRECTION_STAGES)
const isSourceMode = isOneOf(OUTPUT_SOURCE_MODES)

export function directionName(directionId: DirectionId): string {
  return DIRECTIONS[directionId].name
}

export function assertDirection(directionId: unknown): DirectionId {
  if (isDirection(directionId)) return directionId
  throw new Error('Неизвестное направление показа.')
}

/** The surface on which a stage of a direction shows its material. */
export function directionSurface(directionId: unknown, stage: unknown): DirectionSurface {
  const direction = DIRECTIONS[assertDirection(directionId)]
  if (!isDirectionStage(stage)) throw new Error('Неизвестная область направления.')
  return direction[stage]
}

/** The direction that owns a surface; null for the stream's and for those of retired directions. */
export function surfaceDirection(surface: unknown): DirectionId | null {
  return DIRECTION_IDS.find((id) => DIRECTION_STAGES.some((stage) => DIRECTIONS[id][stage] === surface)) ?? null
}

export function outputAudioDestination<Id extends DirectionId>(directionId: Id): (typeof DIRECTIONS)[Id]['audio']
export function outputAudioDestination(directionId: unknown): DirectionAudioDestination
export function outputAudioDestination(directionId: unknown): DirectionAudioDestination {
  return DIRECTIONS[assertDirection(directionId)].audio
}

/** The direction whose program an output shows. */
export function outputSourceDirection(directionId: unknown, sourceMode: unknown = 'independent'): DirectionId {
  const direction = assertDirection(directionId)
  if (!isSourceMode(sourceMode) || (sourceMode === 'main' && direction === MAIN_DIRECTION_ID))
    throw codedError('OUTPUT_SOURCE_MODE_INVALID', 'Неверный источник изображения выхода.')
  return sourceMode === 'main' ? MAIN_DIRECTION_ID : direction
}

export interface PhysicalOutputDisplay {
  /** True for a built-in panel, false for a known external display, absent when nobody can tell. */
  readonly internal?: boolean | undefined
  readonly primary?: boolean | undefined
}

/**
 * Whether a display may carry a physical output. A built-in panel never does. The primary display, where the operator
 * works, does so only when he chose it himself (`allowPrimary`) and it is known to be external.
 */
export function isPhysicalOutputDisplay(
  { internal, primary }: PhysicalOutputDisplay,
  { allowPrimary = false }: { readonly allowPrimary?: boolean } = {},
): boolean {
  if (internal === true) return false
  return primary !== true || (allowPrimary && internal === false)
}
