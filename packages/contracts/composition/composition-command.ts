import type { CommandEnvelope } from '../core/envelopes.ts'
import type { Composition } from './composition.ts'

export const COMPOSITION_SAVE = 'composition.save.v1'
export const COMPOSITION_COPY = 'composition.copy.v1'
export const COMPOSITION_REMOVE = 'composition.remove.v1'

/** The composition as the editor holds it. `materialId` is null as long as it was never saved. */
export interface CompositionPayload {
  readonly projectId: string
  readonly materialId: string | null
  readonly label: string
  readonly composition: Composition
}

export type CompositionCommand =
  | CommandEnvelope<typeof COMPOSITION_SAVE | typeof COMPOSITION_COPY, CompositionPayload>
  | CommandEnvelope<typeof COMPOSITION_REMOVE, Pick<CompositionPayload, 'projectId' | 'materialId'>>
