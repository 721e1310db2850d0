import type { Material } from '#contracts/project/project-document.ts'
import type { ShowQueue, ShowQueueCollection, ShowQueueStep } from '#contracts/queue/show-queue.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'

export const UNAVAILABLE = 'Материал недоступен'

/** Names that the operator gave are not translated. */
export const OWN = { translate: 'no' } as const
export const isOwnTitle = (title: string) => title !== '' && !isStudioMadeName(title)

export const queueName = ({ queues }: Pick<ShowQueueCollection, 'queues'>, queue: ShowQueue): string =>
  queue.title || `Очередь ${queue.defaultNumber ?? queues.indexOf(queue) + 1}`

/** Empty for a step that neither has a title nor shows a material. */
export const stepName = ({ title, materialId }: ShowQueueStep, materials: ReadonlyMap<string, Material>): string =>
  title || (materialId !== null && materials.get(materialId)?.name) || ''
