import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'

export interface LeasedSource {
  readonly resourceLease?: ResourceLease | null
}

export interface PreparedSceneResourcesOptions {
  readonly onError?: (error: unknown) => void
  readonly releaseTimeoutMs?: number
}

type Leases<Destination> = Map<Destination, ResourceLease>

/**
 * Keeps what the surfaces show now apart from what the next change has prepared for them. Whatever either replaces is
 * released once, in the background and within a time limit. Generations are numbers of the owner: each change has its own,
 * and a newer one ends all before it.
 */
export function createPreparedSceneResources<Destination extends string>({
  onError = () => {},
  releaseTimeoutMs = 5_000,
}: PreparedSceneResourcesOptions = {}) {
  const boundary = createOperationBoundary({ timeoutMs: releaseTimeoutMs })
  const staged = new Map<number, Leases<Destination>>()
  const active: Leases<Destination> = new Map()
  const released = new WeakSet<ResourceLease>()
  const pending = new Set<Promise<void>>()
  const failures: unknown[] = []
  let current = 0
  /** Committed or discarded: nothing may be added to it any more. */
  let settled = 0
  let disposed = false

  const isClosed = (generation: number) => disposed || generation !== current || generation === settled
  /** A source may hand out the lease that it gave before: as long as one surface needs it, it stays. */
  const isHeld = (lease: ResourceLease) => [active, ...staged.values()].some((leases) => [...leases.values()].includes(lease))

  function release(lease: ResourceLease | null | undefined): Promise<void> {
    if (typeof lease?.release !== 'function' || released.has(lease) || isHeld(lease)) return Promise.resolve()
    released.add(lease)
    const operation = boundary.run(() => lease.release(), {
      code: 'SCENE_SOURCE_RELEASE_TIMEOUT',
      message: 'Источник сцены не освободил ресурс вовремя.',
    })
    pending.add(operation)
    const settle = () => void pending.delete(operation)
    operation.then(settle, (error: unknown) => {
      settle()
      failures.push(error)
      try {
        onError(error)
      } catch {
        // A broken report must not keep the other leases.
      }
    })
    return operation
  }

  async function releaseAll(leases: Iterable<ResourceLease>): Promise<void> {
    await Promise.allSettled([...leases].map(release))
  }

  function begin(generation: number): void {
    if (disposed) throw new Error('SCENE_RESOURCES_DISPOSED')
    current = generation
    discardStaged()
    staged.set(generation, new Map())
  }

  async function track(generation: number, destination: Destination, { resourceLease: lease }: LeasedSource): Promise<void> {
    if (typeof lease?.release !== 'function') return
    const cancelled = () => codedError('SCENE_CANDIDATE_STALE', 'Подготовка сцены уже отменена.')
    const leases = staged.get(generation)
    if (isClosed(generation) || !leases) {
      await release(lease)
      throw cancelled()
    }
    const replaced = leases.get(destination)
    leases.set(destination, lease)
    if (!replaced || replaced === lease) return
    await release(replaced)
    if (isClosed(generation)) throw cancelled()
  }

  /** Hands the prepared leases of these destinations over. A destination without one becomes empty. */
  function commit(generation: number, destinations: readonly Destination[]): void {
    if (isClosed(generation)) throw codedError('SCENE_CANDIDATE_STALE', 'Кандидат сцены устарел.')
    const leases = staged.get(generation)
    const superseded: ResourceLease[] = []
    for (const destination of destinations) {
      const before = active.get(destination)
      const next = leases?.get(destination)
      if (next) active.set(destination, next)
      else active.delete(destination)
      if (before) superseded.push(before)
    }
    settled = generation
    staged.delete(generation)
    void releaseAll([...superseded, ...(leases?.values() ?? [])])
  }

  async function discard(generation: number): Promise<void> {
    const leases = staged.get(generation)
    staged.delete(generation)
    if (generation === current) settled = generation
    await releaseAll(leases?.values() ?? [])
  }

  function discardDestination(generation: number, destination: Destination): Promise<void> {
    const leases = staged.get(generation)
    const lease = leases?.get(destination)
    leases?.delete(destination)
    return release(lease)
  }

  function discardStaged(): void {
    for (const generation of [...staged.keys()]) void discard(generation)
  }

  async function whenIdle(): Promise<void> {
    while (pending.size > 0) await Promise.allSettled(pending)
    if (failures.length > 0) throw new AggregateError(failures, 'Не все источники сцены освободились штатно.')
  }

  function dispose(): Promise<void> {
    if (!disposed) {
      disposed = true
      discardStaged()
      const leases = [...active.values()]
      active.clear()
      void releaseAll(leases)
    }
    return whenIdle()
  }

  return Object.freeze({
    begin,
    track,
    commit,
    discard,
    discardDestination,
    discardStaged,
    /** For a source that never got as far as being tracked. */
    release: ({ resourceLease }: LeasedSource) => release(resourceLease),
    whenIdle,
    dispose,
    diagnostics: () => ({ staged: staged.size, active: active.size, pending: pending.size, failures: failures.length }),
  })
}

export type PreparedSceneResources<Destination extends string> = ReturnType<typeof createPreparedSceneResources<Destination>>
