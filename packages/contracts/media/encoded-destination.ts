import { isOneOf } from '../core/shape.ts'

/** The outputs that get picture and sound encoded. Each has a mix of its own. */
export const ENCODED_DESTINATIONS = ['stream', 'record'] as const
export type EncodedDestination = (typeof ENCODED_DESTINATIONS)[number]
export const isEncodedDestination = isOneOf(ENCODED_DESTINATIONS)
