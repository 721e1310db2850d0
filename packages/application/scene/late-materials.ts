import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'
import { createPublisher } from '../core/publisher.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { whileLate } from './while-late.ts'

export interface LateMaterialsOptions {
  readonly project: Pick<ProjectStateCoordinator, 'read'>
  /** Every scene that may have left a stage empty. */
  readonly scenes: () => readonly { recoverSource(materialId: string): Promise<unknown> }[]
}

interface LateMaterialEvent extends DomainEvent<'material.late.v1'> {
  readonly materialId: string
}

/** Materials that were away when somebody wanted to show them, and are ready now. */
export function createLateMaterials({ project, scenes }: LateMaterialsOptions) {
  const events = createPublisher<LateMaterialEvent>()

  return Object.freeze({
    /** Brings one to all stages that were left empty for it, also within compositions. */
    bringBack(materialId: string): void {
      const waiting = [materialId, ...project.read((opened) => compositionsUsing(opened, [materialId]))]
      for (const id of waiting)
        for (const scene of scenes()) {
          // What still can't be shown goes on waiting.
          whileLate(() => scene.recoverSource(id)).catch(() => undefined)
        }
      events.publish({ type: 'material.late.v1', materialId })
    },
    subscribe: events.subscribe,
  })
}

export type LateMaterials = ReturnType<typeof createLateMaterials>
