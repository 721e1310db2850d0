import { ownField } from '#contracts/core/shape.ts'
import type { ShowQueueStep } from '#contracts/queue/show-queue.ts'

interface StepMaterial {
  readonly kind: string
  readonly settings?: unknown
}

/** Whether a step changes anything. A queue without such a step is not worth starting. */
export function hasShowQueueAction({ materialId, overlaySlots }: Pick<ShowQueueStep, 'materialId' | 'overlaySlots'>): boolean {
  return Boolean(materialId) || overlaySlots.length > 0
}

/** Whether a material ends by itself, so that a step can wait for it. */
export function canAdvanceOnEnd(material: StepMaterial | null | undefined): boolean {
  const isOn = (setting: string) => ownField(material?.settings, setting) === true
  return (material?.kind === 'video' || material?.kind === 'audio') && !isOn('loop') && !isOn('pingPong')
}

/** Whether a step may run its material again and again until its time is up. */
export function canLoopShowQueueMaterial(
  { advance }: Pick<ShowQueueStep, 'advance'>,
  material: StepMaterial | null | undefined,
): boolean {
  return advance === 'timed' && material?.kind === 'video'
}
