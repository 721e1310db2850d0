/** The strip's page lives in a world of its own, which no visited page can reach. */
export const STRIP_ORIGIN = 'http://strip.localhost'

/** What the strip finds in its window: the way to speak to its process, and the place where it hears. */
export const STRIP_SAYS = '__studioStripSays'
export const STRIP_HEARS = '__studioStripHears'

/** One message, either way. */
export interface StripMessage {
  readonly channel: string
  readonly message: unknown
}
