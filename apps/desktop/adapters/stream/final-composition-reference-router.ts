import type { DirectionId } from '#contracts/output/directions.ts'
import type { CompositionSourceRouter } from '../compositor/composition-source-router.ts'
import type { ExternalSourceRequest } from '../compositor/gpu-program-compositor.ts'
import type { Detach } from '../frame/frame-distribution.ts'
import type { DirectionProgram } from '../program-compositor/direction-program.ts'
import { referencedDirection } from './final-program-reference.ts'

export interface FinalCompositionReferenceRouterOptions {
  readonly getProgram: (directionId: DirectionId) => Pick<DirectionProgram, 'attach'> | undefined
  /** Brings everything that is not a program. */
  readonly otherSources: Pick<CompositionSourceRouter, 'prepare' | 'release' | 'dispose'>
  readonly consumerId?: string
}

interface Reference {
  readonly attach: () => Detach
  detach?: Detach | undefined
}

/** Brings the stream's pages the program of a direction as one of their pictures, while somebody looks at them. */
export function createFinalCompositionReferenceRouter({
  getProgram,
  otherSources,
  consumerId = 'stream-mirror',
}: FinalCompositionReferenceRouterOptions) {
  const references = new Map<string, Reference>()
  let isActive = false
  let closing: Promise<unknown> | undefined

  function leave(reference: Reference): void {
    reference.detach?.()
    reference.detach = undefined
  }

  async function prepare(request: ExternalSourceRequest): Promise<void> {
    if (closing) throw new Error('COMPOSITION_REFERENCE_DISPOSED')
    const { token, target, materialId, visualGeneration, presentation } = request
    const { nativeSourceId: sourceId } = presentation
    if (sourceId === undefined || !sourceId.startsWith('final-program')) return otherSources.prepare(request)
    const directionId = referencedDirection(sourceId)
    const program = directionId && getProgram(directionId)
    if (!program) throw new Error('Выбранный микс недоступен.')
    if (references.has(token)) throw new Error('COMPOSITION_REFERENCE_DUPLICATE')
    const destinations = [{ id: 'program', materialId, visualGeneration }]
    const reference: Reference = {
      attach: () =>
        program.attach(`${consumerId}:${token}`, target, {
          projectMetadata: (metadata) => ({
            ...metadata,
            kind: 'native-source-frame' as const,
            finalReference: true,
            sourceId,
            destinations,
          }),
        }),
    }
    references.set(token, reference)
    if (isActive) reference.detach = reference.attach()
  }

  return Object.freeze({
    prepare,
    async release(token: string): Promise<void> {
      const reference = references.get(token)
      if (!reference) return otherSources.release(token)
      references.delete(token)
      leave(reference)
    },
    /** Whether anybody needs the page's pictures now. */
    setActive(active: boolean): void {
      if (closing) return
      isActive = active
      for (const reference of references.values())
        if (!active) leave(reference)
        else reference.detach ??= reference.attach()
    },
    dispose(): Promise<unknown> {
      if (closing) return closing
      for (const reference of references.values()) leave(reference)
      references.clear()
      return (closing = otherSources.dispose())
    },
    diagnostics: () => ({ references: references.size, active: isActive, closed: closing !== undefined }),
  })
}
