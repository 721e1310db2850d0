import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { validateRecordCommand, type RecordCommand } from '#contracts/record/record-command.ts'
import {
  isRecording,
  type BrokenOffRecording,
  type CompletedRecording,
  type RecordConfiguration,
  type RecordEvent,
  type RecordingResult,
  type RecordOutputSnapshot,
  type RecordState,
} from '#contracts/record/record-output-snapshot.ts'
import { assertRecordOutputPort } from '#ports/core/port-checks.ts'
import type { RecordCandidate, RecordFailure, RecordingRemains, RecordOutputPort } from '#ports/record/record-output.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export interface RecordOutputCoordinatorOptions {
  readonly adapter: RecordOutputPort
  readonly now?: () => number
}

const LOOK_MS = 10_000
/** Of the frames that are due. With fewer the recording stutters. */
const LEAST_FRAMES = 0.9
const FRAMES_LOST = 'RECORD_FRAMES_LOST'

type CommandOf<Type extends RecordCommand['type']> = Extract<RecordCommand, { readonly type: Type }>
type EventNews = RecordEvent extends infer Event ? (Event extends RecordEvent ? Omit<Event, 'snapshot'> : never) : never

/** What was finished of a recording that failed, and what was not. */
function remainsOf(error: unknown) {
  const completed = (ownField(error, 'completed') ?? []) as RecordingRemains['completed']
  return { completed, unfinished: toText(ownField(error, 'unfinished')) }
}

/** What the operator has to hear besides the reason; nothing where nothing was recorded. */
function endingOf({ completed, unfinished }: ReturnType<typeof remainsOf>): readonly BrokenOffRecording[] {
  const files = completed.map(({ path }) => path)
  return files.length > 0 || unfinished ? [{ files, unfinished }] : []
}

/** Knows what the recording is doing. Failures of a recording are part of that; only a command that makes no sense is refused. */
export function createRecordOutputCoordinator({ adapter, now = Date.now }: RecordOutputCoordinatorOptions) {
  assertRecordOutputPort(adapter)
  const commands = createSerialQueue()
  const events = createPublisher<RecordEvent>()
  let state: RecordState = 'idle'
  let configuration: RecordConfiguration | null = null
  let candidate: RecordCandidate | undefined
  let lastResult: CompletedRecording | null = null
  let lastError = ''
  let brokenOff: readonly BrokenOffRecording[] = []
  let starts = 0
  let looks: ReturnType<typeof setInterval> | undefined

  const snapshot = (): RecordOutputSnapshot =>
    Object.freeze(
      deepCopy({
        state,
        configuration,
        lastResult,
        lastError,
        brokenOff,
        updatedAt: now(),
        diagnostics: adapter.diagnostics(),
      }),
    )

  function tell(news: EventNews): void {
    events.publish({ ...news, snapshot: snapshot() } as RecordEvent)
  }

  /** A recording goes on where the machine is too slow for it. The operator hears of it while there is still something to save. */
  function watch({ profile }: RecordConfiguration): void {
    const look = () => ({ frames: Number(adapter.diagnostics()['videoPackets']), at: performance.now() })
    let last = look()
    looks = setInterval(() => {
      followDisk()
      const next = look()
      const due = ((next.at - last.at) / 1000) * profile.fps
      const error = next.frames - last.frames < due * LEAST_FRAMES ? FRAMES_LOST : ''
      last = next
      if (error === lastError || (lastError !== '' && lastError !== FRAMES_LOST)) return
      lastError = error
      tell({ type: 'record.snapshot.v1' })
    }, LOOK_MS)
  }

  /** Goes on in another file before the disk takes no more of this one. What fails is tried again with the next look. */
  function followDisk(): void {
    if (adapter.diagnostics()['isFileNearlyFull'] !== true) return
    commands.run(segment).catch((error: unknown) => console.error('[LYR2 RECORD SEGMENT FAILED]', errorMessage(error)))
  }

  function endWatch(): void {
    clearInterval(looks)
    if (lastError === FRAMES_LOST) lastError = ''
  }

  /** What was finished of a failed recording stays its result. */
  function fail(error: unknown): void {
    state = 'failed'
    lastResult = remainsOf(error).completed.at(-1) ?? lastResult
    lastError = errorMessage(error)
    tell({ type: 'record.failed.v1', reason: lastError })
  }

  function configure({ directory, profile }: CommandOf<'record.configure.v1'>): void {
    if (isRecording(state)) throw new Error('RECORD_CONFIGURE_WHILE_ACTIVE')
    adapter.configure({ directory, profile })
    configuration = { directory, profile }
    state = 'configured'
    lastError = ''
    tell({ type: 'record.configured.v1' })
  }

  async function start({ programRevision, programPresentation, frameReference }: CommandOf<'record.start.v1'>): Promise<void> {
    if (state === 'recording') return
    if (!configuration) throw new Error('RECORD_NOT_CONFIGURED')
    starts += 1
    state = 'preparing'
    lastResult = null
    tell({ type: 'record.preparing.v1' })
    try {
      const scene = { programRevision, programPresentation, frameReference } as Parameters<RecordOutputPort['prepare']>[0]
      candidate = await adapter.prepare({ ...configuration, ...scene })
      await adapter.commit(candidate)
      state = 'recording'
      watch(configuration)
      tell({ type: 'record.started.v1' })
    } catch (error) {
      candidate = undefined
      if (errorCode(error) !== 'RECORD_PREPARATION_CANCELLED') return fail(error)
      state = 'configured'
      lastError = ''
      tell({ type: 'record.cancelled.v1' })
    }
  }

  async function segment(): Promise<void> {
    if (state !== 'recording' || !candidate) throw new Error('RECORD_NOT_ACTIVE')
    const before = candidate
    const cut = await adapter.segment(before)
    if (candidate === before) candidate = cut.candidate
    tell({ type: 'record.segmented.v1', finalizing: true })
    void followPart(cut.completion, starts)
  }

  /** A part is finished while the next one is being written, or even later. */
  async function followPart(completion: Promise<RecordingResult>, start: number): Promise<void> {
    try {
      const result = await completion
      if (start !== starts) return
      const isOver = state === 'completed' || state === 'failed'
      if (!isOver && !(lastResult && lastResult.generation > result.generation)) lastResult = result
      tell({ type: 'record.segment.completed.v1', result })
    } catch (error) {
      if (start !== starts) return
      lastError = errorMessage(error)
      const recoveryPath = toText(ownField(error, 'recoveryPath'))
      tell({ type: 'record.segment.failed.v1', reason: lastError, recoveryPath })
    }
  }

  /** A recording that broke off is over at once. Its files may take minutes, and what is shown meanwhile belongs into the next one. */
  async function breakOff({ error }: RecordFailure): Promise<void> {
    const start = starts
    const ended = adapter.stop(candidate)
    candidate = undefined
    endWatch()
    fail(error)
    const remains = await ended.then((result) => remainsOf({ completed: result && (result.parts ?? [result]) }), remainsOf)
    const ending = endingOf(remains)
    if (ending.length === 0) return
    if (start === starts) lastResult = remains.completed.at(-1) ?? lastResult
    brokenOff = [...brokenOff, ...ending]
    tell({ type: 'record.snapshot.v1' })
  }

  async function stop(): Promise<void> {
    if (state === 'failed') return
    if (isRecording(state)) {
      state = 'finalizing'
      brokenOff = []
      endWatch()
      tell({ type: 'record.finalizing.v1' })
      const ended = candidate
      candidate = undefined
      try {
        lastResult = await adapter.stop(ended)
      } catch (error) {
        brokenOff = [...brokenOff, ...endingOf(remainsOf(error))]
        return fail(error)
      }
    }
    state = 'completed'
    tell({ type: 'record.completed.v1', result: lastResult })
  }

  async function run(command: RecordCommand): Promise<void> {
    switch (command.type) {
      case 'record.configure.v1':
        return configure(command)
      case 'record.start.v1':
        return start(command)
      case 'record.segment.v1':
        return segment()
      case 'record.stop.v1':
        return stop()
    }
  }

  function handle(command: unknown): Promise<RecordOutputSnapshot> {
    return commands.run(async () => {
      await run(validateRecordCommand(command))
      return snapshot()
    })
  }

  const ignoreFailures = adapter.subscribeFailures((failure) => {
    if (state !== 'recording' || candidate?.sessionId !== failure.sessionId) return
    breakOff(failure).catch((error: unknown) => console.error('[LYR2 RECORD FAILURE CLEANUP FAILED]', errorMessage(error)))
  })

  return Object.freeze({
    handle,
    snapshot,
    subscribe: events.subscribe,
    async dispose(): Promise<void> {
      ignoreFailures()
      endWatch()
      await commands.whenEmpty()
      events.dispose()
    },
  })
}

export type RecordOutputCoordinator = ReturnType<typeof createRecordOutputCoordinator>
