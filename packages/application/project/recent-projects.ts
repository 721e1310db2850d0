import { toText } from '#contracts/core/to-text.ts'
import { assertRecentProjectsRepository } from '#ports/core/port-checks.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export interface RecentProjectEntry {
  readonly location: string
  readonly title: string
  readonly openedAt: string
}

export interface RecentProjectsOptions {
  /** Where the list survives a restart. */
  readonly repository: { load(): Promise<unknown>; save(list: readonly RecentProjectEntry[]): Promise<unknown> }
  readonly now: () => string
  readonly limit?: number
}

const isLocation = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The projects opened last, newest first, one entry for each place. */
export function createRecentProjectsService({ repository, now, limit = 7 }: RecentProjectsOptions) {
  assertRecentProjectsRepository(repository)
  if (typeof now !== 'function') throw new TypeError('Нужен now().')

  let entries: readonly RecentProjectEntry[] = []
  const listeners = new Set<(list: RecentProjectEntry[]) => void>()
  // Two quick openings must reach the file in their order.
  const saves = createSerialQueue()

  const snapshot = () => structuredClone(entries) as RecentProjectEntry[]
  const tell = () => {
    for (const listener of [...listeners]) listener(snapshot())
  }

  async function load(): Promise<RecentProjectEntry[]> {
    const stored = await repository.load()
    const known = new Map<string, RecentProjectEntry>()
    for (const entry of Array.isArray(stored) ? (stored as unknown[]) : []) {
      const { location, title, openedAt } = (entry ?? {}) as Record<string, unknown>
      if (isLocation(location) && !known.has(location))
        known.set(location, { location, title: toText(title), openedAt: toText(openedAt) })
    }
    entries = [...known.values()].slice(0, limit)
    tell()
    return snapshot()
  }

  async function remember({ location, title = '' }: { readonly location: string; readonly title?: string }) {
    if (!isLocation(location)) return snapshot()
    const entry = { location, title: toText(title), openedAt: now() }
    entries = [entry, ...entries.filter((other) => other.location !== location)].slice(0, limit)
    const list = entries
    await saves.run(() => repository.save(list))
    tell()
    return snapshot()
  }

  return Object.freeze({
    load,
    remember,
    snapshot,
    subscribe(listener: (list: RecentProjectEntry[]) => void) {
      listeners.add(listener)
      listener(snapshot())
      return () => void listeners.delete(listener)
    },
  })
}

export type RecentProjectsService = ReturnType<typeof createRecentProjectsService>
