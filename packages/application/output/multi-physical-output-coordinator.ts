import { deepCopy } from '#contracts/core/deep-copy.ts'
import {
  assertDirection,
  MAIN_DIRECTION_ID,
  outputSourceDirection,
  type DirectionId,
  type OutputSourceMode,
} from '#contracts/output/directions.ts'
import type { OutputEvent, OutputsChangedEvent, OutputSummary, OutputWindowEvent } from '#contracts/output/output-event.ts'
import type { OutputCover, OutputSnapshot } from '#contracts/output/output-snapshot.ts'
import { normalizeOutputTransform } from '#contracts/output/output-transform.ts'
import type { DisplayRecord, ProgramRecord } from '#ports/output/display-output.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { createDisplayClaims } from './display-claims.ts'
import { createOutputCoordinator, isOutputCover } from './output-coordinator.ts'
import {
  isLive,
  onlyWaits,
  ownFields,
  sourceOf,
  stateOf,
  summaryOf,
  type OutputAdapter,
  type OutputView,
  type PhysicalOutput,
} from './physical-output.ts'
import { cutOutputName, readStoredOutputs, type StoredOutput } from './stored-outputs.ts'

/** The program picture of a direction, as far as the outputs deal with it. */
interface StartableProgram {
  start?(): Promise<unknown>
}

export interface MultiPhysicalOutputOptions<Program extends StartableProgram> {
  readonly createAdapter: (outputId: DirectionId, program: Program, mode: 'program', ticket: number) => OutputAdapter
  /** Nothing when the direction has no program picture. */
  readonly getProgram: (directionId: DirectionId) => Promise<Program | undefined>
  readonly listDisplays: () => Promise<readonly DisplayRecord[]>
  readonly persist?: (outputs: readonly StoredOutput[]) => Promise<unknown>
  readonly initial?: unknown
  readonly initialVersion?: number
  readonly setProgramCover?: (mode: OutputCover) => unknown
  readonly onError?: (error: unknown) => void
  readonly beforeAttach?: () => Promise<unknown>
  readonly timeoutMs?: number
}

export interface OutputConfiguration {
  readonly sourceMode?: unknown
  readonly name?: unknown
  readonly transform?: unknown
  readonly displayId?: unknown
}

type AnyOutputEvent = OutputEvent | OutputsChangedEvent

/** "current" and nothing at all both mean: whichever display is free. */
const chosenDisplay = (wanted: unknown): string =>
  wanted === undefined || wanted === null || wanted === 'current' ? '' : String(wanted as string)

/**
 * The studio's outputs. Each has its own line of work, so that a display that does not answer holds up only itself, and no
 * display ever belongs to two of them.
 */
export function createMultiPhysicalOutputCoordinator<Program extends StartableProgram>({
  createAdapter,
  getProgram,
  listDisplays,
  persist = async () => {},
  initial = [],
  initialVersion = 2,
  setProgramCover = () => {},
  onError = () => {},
  beforeAttach,
  timeoutMs = 15_000,
}: MultiPhysicalOutputOptions<Program>) {
  const outputs: readonly PhysicalOutput[] = readStoredOutputs(initial, initialVersion).map((stored) => ({
    ...stored,
    work: createSerialQueue(),
    cover: 'none',
    revision: 0,
    view: undefined,
    isOpening: false,
    isLeaving: false,
  }))
  const claims = createDisplayClaims({ outputs, listDisplays })
  const programs = new Map<DirectionId, ProgramRecord>()
  const events = createPublisher<AnyOutputEvent>()
  const boundary = createOperationBoundary({ timeoutMs, onError })
  let closed = false

  const guard = <Result>(message: string, step: () => Promise<Result>): Promise<Result> =>
    boundary.run(step, { code: 'PHYSICAL_OUTPUT_TIMEOUT', message })

  function outputOf(id: unknown): PhysicalOutput {
    const direction = assertDirection(id)
    const output = outputs.find((one) => one.id === direction)
    if (!output) throw new Error('Неизвестное направление показа.')
    return output
  }

  async function onChain<Result>(output: PhysicalOutput, task: () => Promise<Result>): Promise<Result> {
    return output.work.run(() => {
      if (closed) throw new Error('Физические выходы закрыты.')
      return task()
    })
  }

  /* ------------------------------------------------------------ what others see */

  const snapshot = (): readonly OutputSummary[] => outputs.map((output) => summaryOf(output, programs.get(sourceOf(output))))

  const tellChanged = (reason?: string) =>
    events.publish({ type: 'physical.outputs.changed.v1', outputs: snapshot(), ...(reason !== undefined && { reason }) })

  const save = () =>
    persist(outputs.map(({ id, name, displayId, transform, sourceMode }) => ({ id, name, displayId, transform, sourceMode })))

  /* ------------------------------------------------------------ opening and closing */

  async function closeView({ stopRelay, window, displayId, ticket }: OutputView): Promise<void> {
    stopRelay()
    try {
      await window.detach()
    } finally {
      claims.drop(displayId, ticket)
    }
  }

  /** A window that does not answer any more must not keep its output from opening another. */
  const closeQuietly = (view: OutputView | undefined) =>
    view ? guard('Экран не ответил при закрытии.', () => closeView(view)).catch(onError) : Promise.resolve()

  function relay(output: PhysicalOutput, event: OutputWindowEvent): void {
    events.publish({ ...event, outputId: output.id, snapshot: { ...event.snapshot, ...ownFields(output) } })
    tellChanged()
  }

  async function openView(output: PhysicalOutput, sourceId: DirectionId, displayId: string, ticket: number): Promise<OutputView> {
    const program = await getProgram(sourceId)
    if (!program) throw new Error('Микс этого выхода ещё не готов.')
    await guard('Микс выхода не подтвердил готовность.', async () => program.start?.())
    const adapter = createAdapter(output.id, program, 'program', ticket)
    const window = createOutputCoordinator({ adapter, strictTarget: true, beforeAttach })
    const stopRelay = window.subscribe((event) => relay(output, event))
    const view: OutputView = { window, adapter, sourceId, displayId, ticket, stopRelay }
    try {
      await window.updateTransform(output.transform)
      await guard('Выход не подтвердил подключение экрана.', () => window.attach(displayId))
      if (!isLive(view) && !onlyWaits(output, sourceId)) throw new Error('Не удалось открыть выбранный экран.')
      const program = programs.get(sourceId)
      if (program) await guard('Выход не подтвердил готовый кадр.', () => present(output, view, program))
      return view
    } catch (error) {
      await closeQuietly(view)
      throw error
    }
  }

  const present = (output: PhysicalOutput, { window }: OutputView, program: ProgramRecord) =>
    window.present({ ...program, revision: ++output.revision })

  async function attach(output: PhysicalOutput, wanted: string, sourceMode = output.sourceMode): Promise<OutputSnapshot> {
    const sourceId = outputSourceDirection(output.id, sourceMode)
    const { displayId, ticket } = await claims.claim(output, wanted, sourceId)
    if (ticket === undefined) return stateOf(output)
    const { view: previous } = output
    const before = { view: previous, displayId: output.displayId, sourceMode: output.sourceMode }
    let opened: OutputView | undefined
    output.isOpening = true
    try {
      opened = await openView(output, sourceId, displayId, ticket)
      Object.assign(output, { view: opened, displayId, sourceMode })
      await save()
    } catch (error) {
      Object.assign(output, before)
      await closeQuietly(opened)
      claims.drop(displayId, ticket)
      // The window that stays shows on a display that must go on being its own.
      if (previous?.displayId === displayId) claims.keep(output, previous)
      throw error
    } finally {
      output.isOpening = false
    }
    // Its sound goes with the picture, however long the old window takes to close.
    tellChanged()
    await closeQuietly(previous)
    return stateOf(output)
  }

  const followProgram = async (outputId: unknown, display?: unknown): Promise<OutputSnapshot> => {
    const output = outputOf(outputId)
    return onChain(output, () => attach(output, display === undefined ? output.displayId : chosenDisplay(display)))
  }

  async function stop(outputId: unknown): Promise<readonly OutputSummary[]> {
    const output = outputOf(outputId)
    // Nobody goes off air behind a page that hangs.
    output.isLeaving = true
    output.view?.adapter.cancelPendingPresentations?.()
    // A window that is just being opened again must not appear any more.
    void output.view?.window.detach().catch(onError)
    return onChain(output, async () => {
      const { view } = output
      Object.assign(output, { view: undefined, isLeaving: false })
      if (view) await closeView(view)
      tellChanged()
      return snapshot()
    })
  }

  /* ------------------------------------------------------------ settings */

  async function changeSource(output: PhysicalOutput, sourceMode: unknown): Promise<void> {
    outputSourceDirection(output.id, sourceMode)
    const next = sourceMode as OutputSourceMode
    if (next === output.sourceMode) return
    if (output.view) {
      await attach(output, output.displayId, next)
      return
    }
    const before = output.sourceMode
    output.sourceMode = next
    try {
      await save()
    } catch (error) {
      output.sourceMode = before
      throw error
    }
    tellChanged()
  }

  async function changeDisplay(output: PhysicalOutput, displayId: string): Promise<void> {
    if (displayId === output.displayId) return
    if (output.view && displayId !== '') {
      await attach(output, displayId)
      return
    }
    const { view } = output
    output.view = undefined
    output.displayId = displayId
    if (view) await closeView(view)
  }

  async function configure(outputId: unknown, configuration: OutputConfiguration): Promise<readonly OutputSummary[]> {
    const output = outputOf(outputId)
    const { sourceMode, name, transform, displayId } = configuration
    return onChain(output, async () => {
      if (sourceMode !== undefined) {
        await changeSource(output, sourceMode)
        if (Object.keys(configuration).length === 1) return snapshot()
      }
      if (name !== undefined) {
        const given = typeof name === 'string' ? cutOutputName(name) : ''
        if (given === '') throw new Error('Введите название выхода.')
        output.name = given
      }
      if (transform !== undefined) {
        const next = normalizeOutputTransform({ ...output.transform, ...(transform as object) })
        await output.view?.window.updateTransform(next)
        output.transform = next
      }
      if (displayId !== undefined) await changeDisplay(output, chosenDisplay(displayId))
      await save()
      tellChanged()
      return snapshot()
    })
  }

  /* ------------------------------------------------------------ pictures */

  async function presentTo(output: PhysicalOutput, directionId: DirectionId, record: ProgramRecord): Promise<boolean> {
    if (!output.view) {
      tellChanged()
      return false
    }
    return onChain(output, async () => {
      const { view, isLeaving } = output
      // Whoever takes quickly has replaced it already: only the newest is still to be shown.
      const isNewest = programs.get(directionId) === record
      if (!view || isLeaving || !isNewest || sourceOf(output) !== directionId) return false
      return guard('Выход не подтвердил смену кадра.', () => present(output, view, record))
    }).catch((error: unknown) => {
      if (!output.isLeaving) onError(error)
      return false
    })
  }

  async function publishProgram(record: ProgramRecord, direction: unknown = MAIN_DIRECTION_ID): Promise<boolean> {
    const directionId = assertDirection(direction)
    const kept = deepCopy(record)
    programs.set(directionId, kept)
    const followers = outputs.filter((output) => sourceOf(output) === directionId)
    const shown = await Promise.all(followers.map((output) => presentTo(output, directionId, kept)))
    return shown.includes(true)
  }

  async function reconcile(reason?: string): Promise<OutputSnapshot> {
    await Promise.allSettled(
      outputs.map((output) =>
        onChain(output, async () => {
          const { view } = output
          if (!view) return
          await guard('Экран не ответил при переподключении.', () => view.window.reconcileDisplays(reason))
          const program = programs.get(sourceOf(output))
          if (program && view.window.snapshot().state === 'ready') await present(output, view, program)
        }),
      ),
    )
    tellChanged('display-inventory')
    return stateOf(outputOf(MAIN_DIRECTION_ID))
  }

  async function setCover(output: PhysicalOutput, mode: OutputCover): Promise<OutputSnapshot> {
    if (output.id !== MAIN_DIRECTION_ID) throw new Error('Таблица и чёрный экран доступны только основному выходу.')
    if (!isOutputCover(mode)) throw new Error('Неверный режим перекрытия.')
    await setProgramCover(mode)
    output.cover = mode
    const current = stateOf(output)
    events.publish({ type: 'output.cover.changed.v1', outputId: output.id, cover: mode, snapshot: current })
    return current
  }

  /* ------------------------------------------------------------ one output by itself */

  function facade(which: DirectionId | (() => DirectionId)) {
    const output = () => outputOf(typeof which === 'function' ? which() : which)
    return Object.freeze({
      attach: (display?: unknown) => followProgram(output().id, display),
      present: publishProgram,
      async detach(): Promise<OutputSnapshot> {
        const { id } = output()
        await stop(id)
        return stateOf(outputOf(id))
      },
      snapshot: () => stateOf(output()),
      subscribe: (listener: (event: AnyOutputEvent) => unknown) =>
        events.subscribe((event) => {
          if (event.type === 'physical.outputs.changed.v1') return listener({ ...event, snapshot: stateOf(output()) })
          return (event as OutputEvent).outputId === output().id ? listener(event) : undefined
        }),
      reconcileDisplays: reconcile,
      /** Overlays reach the windows inside the program picture. */
      async updateOverlays(): Promise<void> {},
      setCover: (mode: OutputCover) => setCover(output(), mode),
      async updateTransform(transform: unknown): Promise<OutputSnapshot> {
        const { id } = output()
        await configure(id, { transform })
        return stateOf(outputOf(id))
      },
    })
  }

  async function dispose(): Promise<void> {
    if (closed) return
    closed = true
    boundary.dispose()
    await Promise.all(outputs.map(({ work }) => work.whenIdle()))
    await Promise.all(
      outputs.map(async (output) => {
        const { view } = output
        output.view = undefined
        if (view) await closeView(view).catch(onError)
      }),
    )
    events.dispose()
  }

  return Object.freeze({
    snapshot,
    diagnostics: snapshot,
    facade,
    primaryFacade: facade(MAIN_DIRECTION_ID),
    sourceDirection: (outputId: unknown) => sourceOf(outputOf(outputId)),
    selectionChanged: () => tellChanged(),
    followProgram,
    stop,
    configure,
    publishProgram,
    reconcile,
    /** Another program is about to take the screen for a while. */
    protect: () => outputs.forEach(({ view }) => view?.adapter.protectDuringExternalPrepare()),
    subscribe: events.subscribe,
    dispose,
  })
}

export type MultiPhysicalOutputCoordinator = ReturnType<typeof createMultiPhysicalOutputCoordinator>
export type OutputFacade = MultiPhysicalOutputCoordinator['primaryFacade']
