import { ownField } from '#contracts/core/shape.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export interface OutputCommandRouterOptions<Snapshot> {
  /** The first word of its commands. */
  readonly output: EncodedDestination
  readonly coordinator: {
    handle(command: unknown): Promise<Snapshot>
    snapshot(): Snapshot
  }
  /** Whether a start has nothing to do. */
  readonly isRunning: (snapshot: Snapshot) => boolean
  /** Ends what is being prepared, at once. Resolves when nothing of it is left. */
  readonly interrupt: () => Promise<unknown>
  /** What the output is configured with, read anew at each start. */
  readonly readSettings: () => object | Promise<object>
  readonly getScene: () => OutputScene
  /** What has to be there before the output may begin. */
  readonly beforeStart?: (() => unknown) | undefined
}

/**
 * The only way to an output's commands. A page says no more than "start" and "stop": settings and picture are added
 * here. One start runs at a time, and a stop overtakes everything that waits.
 */
export function createOutputCommandRouter<Snapshot>({
  output,
  coordinator,
  isRunning,
  interrupt,
  readSettings,
  getScene,
  beforeStart,
}: OutputCommandRouterOptions<Snapshot>) {
  const commands = createSerialQueue()
  let stops = 0
  let starting: Promise<Snapshot> | undefined

  async function begin(stopsBefore: number): Promise<Snapshot> {
    const isStopped = () => stops !== stopsBefore
    if (isStopped() || isRunning(coordinator.snapshot())) return coordinator.snapshot()
    try {
      await beforeStart?.()
      if (isStopped()) return coordinator.snapshot()
      const settings = await readSettings()
      if (isStopped()) return coordinator.snapshot()
      await coordinator.handle({ ...settings, type: `${output}.configure.v1` })
    } catch (error) {
      if (isStopped()) return coordinator.snapshot()
      throw error
    }
    if (isStopped()) return coordinator.snapshot()
    const { programRevision, programPresentation, frameReference } = getScene()
    return coordinator.handle({
      type: `${output}.start.v1`,
      programRevision: frameReference?.revision ?? programRevision,
      programPresentation,
      frameReference,
    })
  }

  function start(): Promise<Snapshot> {
    if (starting) return starting
    const stopsBefore = stops
    const run = commands.run(() => begin(stopsBefore))
    const forget = () => {
      if (starting === run) starting = undefined
    }
    run.then(forget, forget)
    starting = run
    return run
  }

  function stop(command: unknown): Promise<Snapshot> {
    stops += 1
    starting = undefined
    // Whatever becomes of the preparation, the output itself is told to stop.
    const interrupted = Promise.allSettled([interrupt()])
    return commands.run(async () => {
      await interrupted
      return coordinator.handle(command)
    })
  }

  return function handle(command: unknown): Promise<Snapshot> {
    const type = ownField(command, 'type')
    if (type === `${output}.stop.v1`) return stop(command)
    if (type === `${output}.start.v1`) return start()
    return commands.run(() => coordinator.handle(command))
  }
}

export type OutputCommandRouter = ReturnType<typeof createOutputCommandRouter>
