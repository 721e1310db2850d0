import { isOneOf, ownField } from '../core/shape.ts'

/** In the order of the choice lists. */
export const SCENE_TAKE_TRANSITION_TYPES = Object.freeze([
  'cut',
  'dissolve',
  'fade-black',
  'wipe-left',
  'wipe-right',
  'wipe-up',
  'wipe-down',
  'iris',
  'blinds',
  'zoom',
] as const)

/** In milliseconds. */
export const SCENE_TAKE_TRANSITION_DURATIONS = Object.freeze([250, 500, 750, 1000, 1500, 2000, 3000] as const)
/** What an effect takes until the operator has chosen a duration. */
export const SCENE_TAKE_DEFAULT_EFFECT_DURATION_MS = 500

/** How Preview replaces Program. */
export interface TakeTransition {
  readonly type: (typeof SCENE_TAKE_TRANSITION_TYPES)[number]
  readonly durationMs: number
}

const isTransitionType = isOneOf(SCENE_TAKE_TRANSITION_TYPES)
const isTransitionDuration = isOneOf(SCENE_TAKE_TRANSITION_DURATIONS)

/** Whether the take controls could have made it: a cut takes no time, everything else one of the durations. */
export function isTakeTransition(value: unknown): value is TakeTransition {
  const type = ownField(value, 'type')
  const durationMs = ownField(value, 'durationMs')
  return isTransitionType(type) && (type === 'cut' ? durationMs === 0 : isTransitionDuration(durationMs))
}
