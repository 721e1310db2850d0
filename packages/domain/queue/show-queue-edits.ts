import {
  MAX_SHOW_QUEUES,
  normalizeShowQueueCollection,
  type ShowQueue,
  type ShowQueueCollection,
} from '#contracts/queue/show-queue.ts'

const COPY_SUFFIX = ' — копия'
/** Leaves room for the suffix in a title of full length. */
const COPIED_TITLE_LENGTH = 92

/** Untitled queues keep the number they are known by, wherever they stand afterwards. */
function withNumbers(queues: readonly ShowQueue[]) {
  return queues.map((queue, index) => ({ ...queue, defaultNumber: queue.defaultNumber ?? index + 1 }))
}

/** The lowest number that no queue is known by. */
function freeNumber(queues: readonly ShowQueue[]): number {
  const used = new Set(queues.map(({ defaultNumber }, index) => defaultNumber ?? index + 1))
  let number = 1
  while (used.has(number)) number += 1
  return number
}

/** The same entries, with one of them at another place. */
export function withMoved<Entry>(entries: readonly Entry[], from: number, to: number): readonly Entry[] {
  const entry = entries[from]
  return entry === undefined ? entries : entries.toSpliced(from, 1).toSpliced(to, 0, entry)
}

export function moveShowQueue(collection: ShowQueueCollection, from: number, to: number): ShowQueueCollection {
  return { ...collection, queues: withMoved(withNumbers(collection.queues), from, to) }
}

export function changeShowQueue(
  collection: ShowQueueCollection,
  queueId: string,
  change: Partial<ShowQueue>,
): ShowQueueCollection {
  return { ...collection, queues: collection.queues.map((queue) => (queue.id === queueId ? { ...queue, ...change } : queue)) }
}

/** Puts an empty queue at the end and selects it. */
export function addShowQueue(collection: ShowQueueCollection, id: string): ShowQueueCollection {
  const { queues } = collection
  const added = { id, title: '', steps: [], nextQueueId: null, defaultNumber: freeNumber(queues) }
  return { ...collection, queues: [...queues, added], selectedQueueId: id }
}

/** Takes a queue out. An empty one takes the place of the last. */
export function removeShowQueue(collection: ShowQueueCollection, queueId: string, newId: () => string): ShowQueueCollection {
  const place = collection.queues.findIndex(({ id }) => id === queueId)
  if (place === -1) return collection
  const others = withNumbers(collection.queues)
    .filter(({ id }) => id !== queueId)
    .map((queue) => (queue.nextQueueId === queueId ? { ...queue, nextQueueId: null } : queue))
  const queues: readonly ShowQueue[] = others.length > 0 ? others : [{ id: newId(), title: '', steps: [], nextQueueId: null }]
  const isSelected = collection.selectedQueueId === queueId
  const neighbour = queues[Math.min(place, queues.length - 1)]
  return { ...collection, queues, selectedQueueId: (isSelected && neighbour?.id) || collection.selectedQueueId }
}

/** Puts a copy right behind a queue and selects it. */
export function copyShowQueue(collection: ShowQueueCollection, queueId: string, newId: () => string): ShowQueueCollection {
  const queues = withNumbers(collection.queues)
  const place = queues.findIndex(({ id }) => id === queueId)
  const source = queues[place]
  if (!source || queues.length >= MAX_SHOW_QUEUES) return collection
  const name = source.title || `Очередь ${source.defaultNumber}`
  const copy = {
    ...source,
    id: newId(),
    title: name.slice(0, COPIED_TITLE_LENGTH).trimEnd() + COPY_SUFFIX,
    defaultNumber: freeNumber(queues),
    steps: source.steps.map((step) => ({ ...step, id: newId() })),
  }
  return normalizeShowQueueCollection({ ...collection, queues: queues.toSpliced(place + 1, 0, copy), selectedQueueId: copy.id })
}
