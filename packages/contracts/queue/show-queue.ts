import { codedError } from '../core/coded-error.ts'
import { isColour } from '../core/colour.ts'
import {
  accept,
  areDistinct,
  isBoolean,
  isListOf,
  isOneOf,
  isText,
  isWholeNumberFrom,
  optional,
  ownField,
  shape,
  type Read,
  type ShapeOf,
} from '../core/shape.ts'
import { isTakeTransition, type TakeTransition } from '../scene/take-transition.ts'

export const MAX_SHOW_QUEUES = 100
export const MAX_SHOW_QUEUE_STEPS = 100
export const MAX_SHOW_QUEUE_TITLE_LENGTH = 100
/** What the pane gives a new step. */
export const SHOW_QUEUE_DEFAULT_DURATION_MS = 3000
export const SHOW_QUEUE_DEFAULT_TRANSITION: TakeTransition = Object.freeze({ type: 'cut', durationMs: 0 })

const FIRST_QUEUE_ID = 'queue-1'

const refuse = () => codedError('SHOW_QUEUE_INVALID', 'Не удалось прочитать шаги очереди.')

const isSlot = isWholeNumberFrom(1, 8)
const isSlotList = (value: unknown): value is readonly number[] => isListOf(isSlot)(value) && areDistinct(value)
const isShortText = (value: unknown): value is string => isText(value) && value.length <= MAX_SHOW_QUEUE_TITLE_LENGTH
const isId = (value: unknown): value is string => isText(value) && value.length >= 1 && value.length <= 256

const id = accept(isId, refuse)
/** Null says "none"; a missing value says nothing and is refused. */
const idOrNull = accept((value) => value === null || isId(value), refuse)

const transition: Read<TakeTransition> = (value = SHOW_QUEUE_DEFAULT_TRANSITION) => {
  if (!isTakeTransition(value)) throw refuse()
  const { type, durationMs } = value
  return { type, durationMs }
}

/** Empty, or more than blanks. */
const queueTitle: Read<string> = (value) => {
  const title = isText(value) ? value.trim() : value
  if (!isShortText(title) || (title === '' && value !== '')) throw refuse()
  return title
}

const colour: Read<string | undefined> = (value) =>
  value === undefined || value === null ? undefined : accept(isColour, refuse)(value).toLowerCase()

/** Reads a list of bounded length whose entries all have ids of their own. */
function listOf<Entry extends { readonly id: string }>(read: Read<Entry>, maxLength: number): Read<readonly Entry[]> {
  return (value) => {
    if (!Array.isArray(value) || value.length > maxLength) throw refuse()
    const entries = Array.from(value, (entry: unknown) => read(entry))
    if (!areDistinct(entries.map((entry) => entry.id))) throw refuse()
    return entries
  }
}

const readStep = shape({
  id,
  title: accept(isShortText, refuse),
  /** What the step takes to Program, if anything. */
  materialId: idOrNull,
  /** The studio overlays that the step shows. */
  overlaySlots: (value) => [...accept(isSlotList, refuse)(value)],
  transition,
  /** What the next step waits for: the operator, the duration, or the end of the material. */
  advance: accept(isOneOf(['manual', 'timed', 'ended']), refuse),
  durationMs: accept(isWholeNumberFrom(100, 3_600_000), refuse),
  /** Whether a video runs again and again while a timed step lasts; it does unless this is false. */
  loopMaterial: optional(accept(isBoolean, refuse)),
})
const readSteps = listOf(readStep, MAX_SHOW_QUEUE_STEPS)

const readQueue = shape({
  id,
  /** Empty for a queue that is called by its number. */
  title: queueTitle,
  steps: readSteps,
  /** The queue that takes over when this one has ended. */
  nextQueueId: idOrNull,
  color: colour,
  /** The number in the name of an untitled queue; its place in the list when there is none. */
  defaultNumber: optional(accept(isWholeNumberFrom(1, MAX_SHOW_QUEUES), refuse)),
})
const readQueues = listOf(readQueue, MAX_SHOW_QUEUES)

export type ShowQueueStep = ShapeOf<typeof readStep>
export type ShowQueue = ShapeOf<typeof readQueue>

/** The single queue of older projects. */
export interface ShowQueueDocument {
  readonly version: 1
  readonly steps: readonly ShowQueueStep[]
}

export interface ShowQueueCollection {
  readonly version: 2
  readonly queues: readonly ShowQueue[]
  readonly selectedQueueId: string
}

export function normalizeShowQueue(value: unknown = { version: 1, steps: [] }): ShowQueueDocument {
  if (ownField(value, 'version') !== 1) throw refuse()
  return { version: 1, steps: readSteps(ownField(value, 'steps')) }
}

/** Older documents become the first queue of a collection. */
export function normalizeShowQueueCollection(value?: unknown): ShowQueueCollection {
  if (ownField(value, 'version') !== 2) {
    const { steps } = normalizeShowQueue(value)
    return { version: 2, queues: [{ id: FIRST_QUEUE_ID, title: '', steps, nextQueueId: null }], selectedQueueId: FIRST_QUEUE_ID }
  }
  const queues = readQueues(ownField(value, 'queues'))
  const selectedQueueId = id(ownField(value, 'selectedQueueId'))
  if (!queues.some((queue) => queue.id === selectedQueueId)) throw refuse()
  const collection: ShowQueueCollection = { version: 2, queues, selectedQueueId }
  if (!queues.every((queue) => canLinkShowQueues(collection, queue.id, queue.nextQueueId))) throw refuse()
  return collection
}

/** Keeps the version in which a project stores its queues. */
export function normalizeStoredShowQueue(value?: unknown): ShowQueueDocument | ShowQueueCollection {
  return ownField(value, 'version') === 2 ? normalizeShowQueueCollection(value) : normalizeShowQueue(value)
}

/** Whether a queue may be followed by another, or by none: never by itself, however many queues lie between. */
export function canLinkShowQueues({ queues }: ShowQueueCollection, from: string, to: string | null): boolean {
  const following = new Map(queues.map((queue) => [queue.id, queue.nextQueueId]))
  if (!following.has(from)) return false
  const visited = new Set([from])
  for (let next = to; next !== null; next = following.get(next) ?? null) {
    if (!following.has(next) || visited.has(next)) return false
    visited.add(next)
  }
  return true
}
