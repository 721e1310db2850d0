/** How something that plays by itself stands somewhere, in seconds. */
interface Standing {
  readonly position: number
  /** Whoever played it said so. */
  readonly ended?: boolean
}

export interface PlayableRange {
  /** Where what plays of it is over; 0 where nobody knows. */
  readonly end: number
  readonly loops: boolean
  /** How long a picture stands, if it has any. */
  readonly picture?: number
}

const USUAL_PICTURE = 1 / 30
/** Players that say nothing of the end stop about this close to it. */
const END_PICTURES = 1.5

export const isAtEnd = (position: number, { end, picture = USUAL_PICTURE }: Omit<PlayableRange, 'loops'>): boolean =>
  end > 0 && position >= end - END_PICTURES * picture

/**
 * Whether there is nothing left to play. Whatever lets it play then, a take or a button, begins at the beginning: nobody wants
 * to see a last picture stand or to hear nothing. A saved project, and a scene that left it too early, know only where it stood.
 */
export const hasRunToEnd = ({ position, ended }: Standing, range: PlayableRange): boolean =>
  ended === true || (!range.loops && isAtEnd(position, range))
