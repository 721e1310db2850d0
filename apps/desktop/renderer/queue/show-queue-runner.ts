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

/** A step that is being carried out, or was last. */
interface Turn {
  readonly step: ShowQueueStep
  readonly isAlone: boolean
  isSecondTry: boolean
  /** What is on Program by it, and since when. */
  onAir?: { readonly materialId: string | null; readonly since: number }
  /** Its material has ended while other parts of the step were still on their way. */
  hasEnded?: boolean
}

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
  /** None once there is nothing to go on with. */
  let turn: Turn | undefined
  let status: Pick<ShowQueueRunnerSnapshot, 'state' | 'activeId' | 'message' | 'busy'> = {
    state: 'idle',
    activeId: null,
    message: '',
    busy: false,
  }
  let retained: Release | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let disposed = false

  const canGoOn = () => !status.busy && turn?.isAlone === false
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

  async function run(own: Turn): Promise<void> {
    const { step, isAlone } = own
    turn = own
    const isCurrent = () => turn === own && status.state !== 'idle'
    const before = takeRetained()
    let release: Release | undefined
    let succeeded = false
    change({ state: 'preparing', activeId: step.id, message: '', busy: true })
    const commit = (materialId: string | null) => {
      // The time of the first word counts.
      if (isCurrent()) own.onAir = { materialId, since: own.onAir?.since ?? now() }
    }
    try {
      const materialId = await execute(step, {
        isCurrent,
        continueQueue: !isAlone,
        programCommitted: commit,
        retainStepResource: (given) => (release = given),
      })
      commit(materialId)
      succeeded = true
    } catch (error) {
      if (isCurrent()) {
        change({ state: 'error', message: userFacingError(error) })
        onError(error)
      }
    }
    // A film loops until another material is on air, also under overlays alone and while the operator mends a failed step.
    const isReplaced = own.onAir !== undefined && step.materialId !== null
    const [lasting, over] = isReplaced ? [release, before] : [before, release]
    if (isCurrent()) retained = lasting
    else await letGo(lasting)
    await letGo(over)
    change(succeeded && isCurrent() ? { state: isAlone ? 'complete' : 'running', busy: false } : { busy: false })
    if (!isCurrent() || status.state !== 'running') return
    if (own.hasEnded) await goOn()
    else if (step.advance === 'timed') {
      const rest = Math.ceil(step.durationMs - (now() - (own.onAir?.since ?? now())))
      timer = setTimeout(() => void goOn(), Math.max(0, rest))
    }
  }

  function enter(next: ShowQueue): Promise<void> {
    queue = next
    entered.add(next.id)
    return goTo(next, 0)
  }

  async function finish(state: 'complete' | 'error', message = ''): Promise<void> {
    turn = undefined
    const release = takeRetained()
    change({ state, message })
    if (state === 'error') onError(new Error(message))
    await letGo(release)
  }

  async function goTo({ steps, nextQueueId }: ShowQueue, place: number, isSecondTry = false): Promise<void> {
    const step = steps[place]
    if (step) return run({ step, isAlone: false, isSecondTry })
    if (nextQueueId === null) return finish('complete')
    const following = entered.has(nextQueueId) ? undefined : queues.get(nextQueueId)
    if (!following) return finish('error', NO_FOLLOW_UP)
    return hasAction(following) ? enter(following) : finish('complete', EMPTY_FOLLOW_UP)
  }

  async function next(): Promise<void> {
    if (!canGoOn() || disposed || !queue || !turn) return
    clearTimeout(timer)
    const { step, onAir, isSecondTry } = turn
    const place = queue.steps.indexOf(step)
    if (status.state === 'running') return goTo(queue, place + 1)
    // The operator may have mended the queue. What never came on air is tried once more.
    queue = queues.get(queue.id) ?? queue
    const mended = queue.steps.findIndex(({ id }) => id === step.id)
    if (mended < 0) return goTo(queue, place)
    return onAir || isSecondTry ? goTo(queue, mended + 1) : goTo(queue, mended, true)
  }

  /** Without the operator, who alone takes up a run that has failed. */
  async function goOn(): Promise<void> {
    const own = turn
    await operatorHasTaken()
    if (own === turn && status.state === 'running') await next()
  }

  /** Ends the run, but keeps its place: the operator may go on from there after something of his own. */
  async function interrupt(message = ''): Promise<void> {
    clearTimeout(timer)
    const release = takeRetained()
    change({ state: 'idle', activeId: null, message })
    await letGo(release)
  }

  async function stop(): Promise<void> {
    queue = undefined
    turn = undefined
    await interrupt()
  }

  function setQueues(given: readonly ShowQueue[]): void {
    queues = new Map(deepCopy(given).map((one) => [one.id, one]))
    // The step that has failed twice may be the one that was mended.
    if (turn) turn.isSecondTry = false
  }

  return Object.freeze({
    snapshot,
    async start(queueId: string): Promise<void> {
      const first = queues.get(queueId)
      if (status.busy || disposed || status.state === 'running' || !hasAction(first)) return
      entered.clear()
      await enter(first)
    },
    next,
    stop,
    async runOne(queueId: string, stepId: string): Promise<void> {
      const own = queues.get(queueId)
      const step = own?.steps.find(({ id }) => id === stepId)
      if (status.busy || disposed || status.state === 'running' || !step) return
      queue = own
      await run({ step, isAlone: true, isSecondTry: false })
    },
    setQueues,
    async reset(given: readonly ShowQueue[] = []): Promise<void> {
      setQueues(given)
      await stop()
    },
    async materialEnded(materialId: string): Promise<void> {
      if (!turn || turn.isAlone || turn.step.advance !== 'ended') return
      if (turn.step.materialId !== materialId || turn.onAir?.materialId !== materialId) return
      if (status.state === 'preparing') turn.hasEnded = true
      else await goOn()
    },
    async observeProgram(materialId: string | null): Promise<void> {
      const isRunning = status.state === 'running' || status.state === 'preparing'
      if (isRunning && turn?.onAir && materialId !== turn.onAir.materialId) await interrupt(OTHER_MATERIAL)
    },
    async dispose(): Promise<void> {
      disposed = true
      await stop()
    },
  })
}

export type ShowQueueRunner = ReturnType<typeof createShowQueueRunner>
