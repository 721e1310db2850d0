import { ownField } from '#contracts/core/shape.ts'
import type { RecordConfiguration, RecordOutputSnapshot } from '#contracts/record/record-output-snapshot.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import type { RecordOutputPort } from '#ports/record/record-output.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { RecordOutputCoordinator } from './record-output-coordinator.ts'

export interface RecordCommandRouterOptions {
  readonly coordinator: Pick<RecordOutputCoordinator, 'handle' | 'snapshot'>
  readonly adapter: Pick<RecordOutputPort, 'cancelPending'>
  readonly settingsStore: { read(): Promise<RecordConfiguration> }
  /** What the stream's Live stage shows. */
  readonly getScene: () => OutputScene
  /** What has to be ready before a recording may begin. */
  readonly beforeStart?: (() => Promise<unknown>) | undefined
}

/** Completes a bare start with what is set and shown. A stop ends a start at once that is still being prepared. */
export function createRecordCommandRouter({
  coordinator,
  adapter,
  settingsStore,
  getScene,
  beforeStart,
}: RecordCommandRouterOptions) {
  const commands = createSerialQueue()
  let starting: Promise<RecordOutputSnapshot> | undefined
  let stops = 0

  async function begin(isStopped: () => boolean): Promise<RecordOutputSnapshot> {
    if (isStopped() || coordinator.snapshot().state === 'recording') return coordinator.snapshot()
    try {
      await beforeStart?.()
    } catch (error) {
      if (!isStopped()) throw error
    }
    if (isStopped()) return coordinator.snapshot()
    const settings = await settingsStore.read()
    const { frameReference, programPresentation, programRevision } = getScene()
    if (isStopped()) return coordinator.snapshot()
    await coordinator.handle({ type: 'record.configure.v1', ...settings })
    if (isStopped()) return coordinator.snapshot()
    return coordinator.handle({
      type: 'record.start.v1',
      programRevision: frameReference?.revision ?? programRevision,
      programPresentation,
      frameReference,
    })
  }

  function start(): Promise<RecordOutputSnapshot> {
    if (starting) return starting
    const before = stops
    const own = commands.run(() => begin(() => stops !== before))
    starting = own
    const forget = () => {
      if (starting === own) starting = undefined
    }
    own.then(forget, forget)
    return own
  }

  function stop(command: unknown): Promise<RecordOutputSnapshot> {
    stops += 1
    starting = undefined
    // Whatever becomes of the start that it ends, a stop is carried out.
    const cancelled = Promise.allSettled([adapter.cancelPending()])
    return commands.run(async () => {
      await cancelled
      return coordinator.handle(command)
    })
  }

  return function routeRecordCommand(command: unknown): Promise<RecordOutputSnapshot> {
    const type = ownField(command, 'type')
    if (type === 'record.start.v1') return start()
    if (type === 'record.stop.v1') return stop(command)
    return commands.run(() => coordinator.handle(command))
  }
}

export type RecordCommandRouter = ReturnType<typeof createRecordCommandRouter>
