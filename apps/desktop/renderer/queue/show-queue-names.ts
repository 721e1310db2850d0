import type { Material } from '#contracts/project/project-document.ts'
import type { ShowQueue, ShowQueueCollection, ShowQueueStep } from '#contracts/queue/show-queue.ts'

export const queueName = ({ queues }: Pick<ShowQueueCollection, 'queues'>, queue: ShowQueue): string =>
  queue.title || `Очередь ${queue.defaultNumber ?? queues.indexOf(queue) + 1}`

/** Empty for a step that neither has a title nor shows a material. */
export const stepName = ({ title, materialId }: ShowQueueStep, materials: ReadonlyMap<string, Material>): string =>
  title || (materialId !== null && materials.get(materialId)?.name) || ''

/** For a new queue: the lowest number that no other is known by. */
export function freeQueueNumber({ queues }: Pick<ShowQueueCollection, 'queues'>): number {
  const used = new Set(queues.map(({ defaultNumber }, index) => defaultNumber ?? index + 1))
  let number = 1
  while (used.has(number)) number++
  return number
}
