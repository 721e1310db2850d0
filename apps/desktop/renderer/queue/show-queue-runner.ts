import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { ShowQueue, ShowQueueStep } from '#contracts/queue/show-queue.ts'
import { hasShowQueueAction } from '#domain/queue/show-queue-step.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface ShowQueueRunnerSnapshot {
  readonly state: 'idle' | 'preparing' | 'running' | 'complete' | 'error'
  readonly queueId: string | null
  /** All queues that this run has been in: one may begin the next. */
  readonly entered: readonly string[]
  readonly activeId: string | null
  readonly message: string
  /** A step is being carried out. */
  readonly busy: boolean
  /** There is a next step, or one to try again. */
  readonly canGoOn: boolean
}

type Release = () => unknown

export interface StepRun {
  readonly isCurrent: () => boolean
  /** False for a step that is carried out alone. */
  readonly continueQueue: boolean
  /** The step's material is on Program, or the one that was there stays. */
  readonly programCommitted: (materialId: string | null) => void
  /** Kept until the next material is on air. */
  readonly retainStepResource: (release: Release) => void
}

export interface ShowQueueRunnerOptions {
  /** Carries one step out and answers what is on Program then; null when it was no longer wanted. */
  readonly execute: (step: ShowQueueStep, run: StepRun) => Promise<string | null>
  /** Settles when the operator isn't just taking something else: a queue that goes on by itself must not come between. */
  readonly operatorHasTaken?: () => Promise<unknown>
  readonly onChange?: (snapshot: ShowQueueRunnerSnapshot) => void
  readonly onError?: (error: unknown) => void
  readonly now?: () => number
}

const NO_FOLLOW_UP = 'Не удалось запустить следующую очередь.'
const EMPTY_FOLLOW_UP = 'Следующая очередь пуста. Показ завершён.'
const OTHER_MATERIAL = 'Очередь остановлена после смены материала на основном экране.'

const hasAction = (queue: ShowQueue | undefined): queue is ShowQueue => queue?.steps.some(hasShowQueueAction) === true

/** Plays queues step by step: it knows when which step runs, and nothing of scenes. */
export function createShowQueueRunner({
  execute,
  operatorHasTaken = async () => {},
  onChange = () => {},
  onError = () => {},
  now = () => performance.now(),
}: ShowQueueRunnerOptions) {
  let queues = new Map<string, ShowQueue>()
  /** Queues that this run has been in: it never begins one twice. */
  const entered = new Set<string>()
  let queue: ShowQueue | undefined
  /** -1 for a step that runs alone, and when there is nothing to go on with. */
  let index = -1
  let generation = 0
  let status: Pick<ShowQueueRunnerSnapshot, 'state' | 'activeId' | 'message' | 'busy'> = {
    state: 'idle',
    activeId: null,
    message: '',
    busy: false,
  }
  let expected: { readonly materialId: string | null } | undefined
  let endedEarly = false
  /** The step that was tried once more last. */
  let repeated: string | null = null
  let retained: Release | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let disposed = false

  const canGoOn = () => !status.busy && index >= 0
  const snapshot = (): ShowQueueRunnerSnapshot => ({
    ...status,
    queueId: queue?.id ?? null,
    entered: [...entered],
    canGoOn: canGoOn(),
  })

  function change(next: Partial<typeof status>): void {
    status = { ...status, ...next }
    if (!disposed) onChange(snapshot())
  }

  function takeRetained(): Release | undefined {
    const release = retained
    retained = undefined
    return release
  }

  async function letGo(release: Release | undefined): Promise<void> {
    try {
      await release?.()
    } catch (error) {
      if (!disposed) onError(error)
    }
  }

  async function run(step: ShowQueueStep | undefined, continueQueue: boolean): Promise<void> {
    if (!step || status.busy || disposed) return
    clearTimeout(timer)
    const own = ++generation
    const isCurrent = () => generation === own && !disposed
    const before = takeRetained()
    let release: Release | undefined
    let succeeded = false
    expected = undefined
    endedEarly = false
    change({ state: 'preparing', activeId: step.id, message: '', busy: true })
    /** The time of the first word counts. */
    let committedAt: number | undefined
    const commit = (materialId: string | null) => {
      if (!isCurrent()) return
      committedAt ??= now()
      expected = { materialId }
    }
    try {
      const materialId = await execute(step, {
        isCurrent,
        continueQueue,
        programCommitted: commit,
        retainStepResource: (given) => (release = given),
      })
      if (isCurrent()) {
        commit(materialId)
        succeeded = true
      }
    } catch (error) {
      if (isCurrent()) fail(error)
    }
    // A film loops until another material is on air, also under overlays alone and while the operator mends a failed step.
    const isReplaced = expected !== undefined && step.materialId !== null
    const [lasting, over] = isReplaced ? [release, before] : [before, release]
    if (isCurrent()) retained = lasting
    else await letGo(lasting)
    await letGo(over)
    change(succeeded && isCurrent() ? { state: continueQueue ? 'running' : 'complete', busy: false } : { busy: false })
    if (!isCurrent() || status.state !== 'running') return
    if (endedEarly) await goOn()
    else if (step.advance === 'timed') {
      const rest = Math.ceil(step.durationMs - (now() - (committedAt ?? now())))
      timer = setTimeout(() => void (isCurrent() && goOn()), Math.max(0, rest))
    }
  }

  function fail(error: unknown): void {
    change({ state: 'error', message: userFacingError(error) })
    onError(error)
  }

  function enter(next: ShowQueue): Promise<void> {
    queue = next
    index = 0
    entered.add(next.id)
    return run(next.steps[0], true)
  }

  async function finish(state: 'complete' | 'error', message = ''): Promise<void> {
    index = -1
    const release = takeRetained()
    change({ state, message })
    if (state === 'error') onError(new Error(message))
    await letGo(release)
  }

  /** The operator may have mended the queue. What never came on air is tried once more. */
  function takeUpAgain({ id, steps }: ShowQueue): void {
    const last = steps[index]?.id ?? null
    queue = queues.get(id) ?? queue
    const place = queue?.steps.findIndex((step) => step.id === last) ?? -1
    if (place < 0) index--
    else if (expected === undefined && repeated !== last) {
      repeated = last
      index = place - 1
    } else index = place
  }

  async function next(): Promise<void> {
    if (!canGoOn() || disposed || !queue) return
    clearTimeout(timer)
    if (status.state !== 'running') takeUpAgain(queue)
    index++
    const step = queue.steps[index]
    if (step) return run(step, true)
    if (queue.nextQueueId === null) return finish('complete')
    const following = entered.has(queue.nextQueueId) ? undefined : queues.get(queue.nextQueueId)
    if (!following) return finish('error', NO_FOLLOW_UP)
    return hasAction(following) ? enter(following) : finish('complete', EMPTY_FOLLOW_UP)
  }

  /** Without the operator, who alone takes up a run that has failed. */
  async function goOn(): Promise<void> {
    const own = generation
    await operatorHasTaken()
    if (own === generation && status.state === 'running') await next()
  }

  /** Ends the run, but keeps its place: the operator may go on from there after something of his own. */
  async function interrupt(message = ''): Promise<void> {
    generation++
    clearTimeout(timer)
    endedEarly = false
    const release = takeRetained()
    change({ state: 'idle', activeId: null, message })
    await letGo(release)
  }

  async function stop(): Promise<void> {
    queue = undefined
    index = -1
    expected = undefined
    await interrupt()
  }

  function setQueues(given: readonly ShowQueue[]): void {
    queues = new Map(deepCopy(given).map((one) => [one.id, one]))
    // The step that has failed twice may be the one that was mended.
    repeated = null
  }

  return Object.freeze({
    snapshot,
    async start(queueId: string): Promise<void> {
      const first = queues.get(queueId)
      if (status.busy || disposed || status.state === 'running' || !hasAction(first)) return
      entered.clear()
      repeated = null
      await enter(first)
    },
    next,
    stop,
    async runOne(queueId: string, stepId: string): Promise<void> {
      const own = queues.get(queueId)
      const step = own?.steps.find(({ id }) => id === stepId)
      if (status.busy || disposed || status.state === 'running' || !step) return
      queue = own
      index = -1
      await run(step, false)
    },
    setQueues,
    async reset(given: readonly ShowQueue[] = []): Promise<void> {
      setQueues(given)
      await stop()
    },
    async materialEnded(materialId: string): Promise<void> {
      const step = queue?.steps[index]
      const isAwaited = step?.advance === 'ended' && step.materialId === materialId && expected?.materialId === materialId
      if (!isAwaited) return
      if (status.state === 'preparing') endedEarly = true
      else await goOn()
    },
    async observeProgram(materialId: string | null): Promise<void> {
      const isOnAir = status.state === 'running' || (status.state === 'preparing' && expected !== undefined)
      if (isOnAir && materialId !== expected?.materialId) await interrupt(OTHER_MATERIAL)
    },
    async dispose(): Promise<void> {
      disposed = true
      await stop()
    },
  })
}

export type ShowQueueRunner = ReturnType<typeof createShowQueueRunner>
