import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import { createOperationBoundary, type OperationBoundary } from '#application/core/operation-boundary.ts'
import { createPublisher } from '#application/core/publisher.ts'
import { codedError, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { CompletedRecording, RecordConfiguration } from '#contracts/record/record-output-snapshot.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import { assertRecordOutputPort } from '#ports/core/port-checks.ts'
import type { MediaSource, MediaSourceRequest } from '#ports/media/media-source.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import type {
  RecordCandidate,
  RecordFailure,
  RecordingCut,
  RecordingRemains,
  RecordOutputPort,
} from '#ports/record/record-output.ts'
import { createBoundedVideoProcessRunner, type BoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { createEncodedPacketGate, type EncodedPacketGate } from '../media/encoded-packet-gate.ts'
import { createTimestampedRecordingFile, type RecordingFileOptions } from './timestamped-recording-file.ts'
import {
  createTimestampedRecordingSession,
  type RecordingFile,
  type TimestampedRecordingSession,
} from './timestamped-recording-session.ts'

export interface RecordOutputAdapterOptions {
  /** Looked up at every start; empty where there is none. */
  readonly ffmpegPath: () => string
  readonly mediaSourceFactory: (request: MediaSourceRequest) => MediaSource
  readonly createFile?: (options: RecordingFileOptions) => Promise<RecordingFile>
  readonly processRunner?: Pick<BoundedVideoProcessRunner, 'run'>
  readonly logger?: Pick<Console, 'error'>
}

type Phase = 'preparing' | 'ready' | 'committing' | 'active' | 'stopping' | 'closed'

/** One recording from its preparation to its last file. */
interface Recording {
  phase: Phase
  candidate: RecordCandidate
  readonly gate: EncodedPacketGate
  readonly source: MediaSource
  /** Its first file, whose disk may take its time. */
  readonly opening: OperationBoundary
  session?: TimestampedRecordingSession
  lastFile?: RecordingFile
  failure?: unknown
  isCancelled: boolean
  cleanup?: Promise<void>
}

const REMEMBERED_STOPS = 16

/** Records the program into files, one recording at a time. */
export function createTimestampedRecordOutputAdapter({
  ffmpegPath,
  mediaSourceFactory,
  createFile = createTimestampedRecordingFile,
  processRunner,
  logger = console,
}: RecordOutputAdapterOptions) {
  if (typeof mediaSourceFactory !== 'function') throw new TypeError('RECORD_MEDIA_SOURCE_FACTORY_REQUIRED')
  const ownRunner = processRunner ? undefined : createBoundedVideoProcessRunner({ concurrency: 2, maxQueued: 4 })
  const { run: runProcess } = processRunner ?? ownRunner ?? createBoundedVideoProcessRunner()
  const failures = createPublisher<RecordFailure>()
  const stops = new Map<string, Promise<CompletedRecording | null>>()
  let configuration: RecordConfiguration | undefined
  let pending: Recording | undefined
  /** From its commit on. */
  let active: Recording | undefined
  let generation = 0
  let disposed = false
  const delivered = { video: 0, audio: 0 }

  const cancelled = () => codedError('RECORD_PREPARATION_CANCELLED', 'Подготовка записи отменена.')

  function assertUsable(): void {
    if (disposed) throw new Error('RECORD_OUTPUT_DISPOSED')
  }

  function readConfiguration({ directory, profile }: Partial<RecordConfiguration>): RecordConfiguration {
    const folder = directory?.trim() ?? ''
    if (folder === '') throw new Error('RECORD_DIRECTORY_REQUIRED')
    return { directory: resolve(folder), profile: normalizeRecordProfile(profile) }
  }

  function configure(wanted: RecordConfiguration): void {
    assertUsable()
    if (active || pending) throw new Error('RECORD_CONFIGURE_WHILE_ACTIVE')
    configuration = readConfiguration(wanted)
  }

  /* ------------------------------------------------------------ preparation */

  /** Picture and sound wait in the gate until the recording begins. */
  function openRecording(settings: RecordConfiguration, programRevision: unknown): Recording {
    const recording: Recording = {
      phase: 'preparing',
      isCancelled: false,
      opening: createOperationBoundary(),
      candidate: { ...settings, sessionId: randomUUID(), generation: ++generation, epochUs: 0, programRevision },
      gate: createEncodedPacketGate({
        onVideo(packet) {
          delivered.video += 1
          return recording.session?.pushVideo(packet)
        },
        onAudio(packet) {
          delivered.audio += 1
          return recording.session?.pushAudio(packet)
        },
      }),
      source: mediaSourceFactory({
        destination: 'record',
        profile: settings.profile,
        onVideo: (packet) => recording.gate.pushVideo(packet),
        onAudio: (packet) => recording.gate.pushAudio(packet),
        onError: (error) => noteFailure(recording, error),
      }),
    }
    return recording
  }

  function openSession(recording: Recording): TimestampedRecordingSession {
    const { directory, profile, epochUs, generation: first } = recording.candidate
    return createTimestampedRecordingSession({
      epochUs,
      generation: first,
      requestKeyframe: recording.source.requestKeyframe,
      async createFile(part) {
        const file = await createFile({ ...part, directory, profile, ffmpegPath: ffmpegPath(), runProcess })
        recording.lastFile = file
        generation = Math.max(generation, file.generation)
        return file
      },
      onError: (error) => logger.error('[LYR2 RECORD FILE FAILED]', errorMessage(error)),
    })
  }

  function assertWanted({ isCancelled }: Recording): void {
    if (isCancelled || disposed) throw cancelled()
  }

  async function prepare({
    directory = configuration?.directory,
    profile = configuration?.profile,
    programRevision,
  }: Partial<RecordConfiguration> & OutputScene): Promise<RecordCandidate> {
    assertUsable()
    if (active || pending) throw new Error('RECORD_OUTPUT_ALREADY_ACTIVE')
    if (!ffmpegPath()) throw new Error('RECORD_FFMPEG_UNAVAILABLE')
    const settings = readConfiguration({ ...(directory && { directory }), ...(profile && { profile }) })
    const recording = openRecording(settings, programRevision)
    pending = recording
    try {
      const [{ epochUs }] = await Promise.all([recording.gate.ready, recording.source.start()])
      assertWanted(recording)
      recording.candidate = Object.freeze({ ...recording.candidate, epochUs })
      recording.session = openSession(recording)
      await recording.opening.run(recording.session.start)
      assertWanted(recording)
      recording.phase = 'ready'
      return recording.candidate
    } catch (error) {
      throw await giveUp(recording, error, '[LYR2 RECORD PREPARE CLEANUP FAILED]')
    }
  }

  /** Ends a recording that did not begin, and answers why. */
  async function giveUp(recording: Recording, error: unknown, complaint: string): Promise<unknown> {
    const reason = recording.isCancelled ? cancelled() : error
    try {
      await abort(recording, reason)
    } catch (failure) {
      logger.error(complaint, errorMessage(failure))
    }
    return reason
  }

  /** The encoder's last packets wait for the gate's answer: it has to let them go first. */
  function abort(recording: Recording, reason: unknown): Promise<void> {
    const clean = async () => {
      recording.phase = 'closed'
      recording.gate.abort(reason)
      await recording.source.abort(reason)
      await recording.session?.abort()
      if (pending === recording) pending = undefined
      if (active === recording) active = undefined
    }
    return (recording.cleanup ??= clean())
  }

  async function commit({ sessionId }: RecordCandidate): Promise<true> {
    assertUsable()
    const recording = pending
    if (recording?.candidate.sessionId !== sessionId || recording.phase !== 'ready' || active)
      throw new Error('RECORD_CANDIDATE_STALE')
    recording.phase = 'committing'
    active = recording
    try {
      await recording.gate.open()
      if (recording.failure !== undefined) throw recording.failure
      assertWanted(recording)
      recording.phase = 'active'
      pending = undefined
      return true
    } catch (error) {
      throw await giveUp(recording, error, '[LYR2 RECORD PREPARE CLEANUP FAILED]')
    }
  }

  async function cancelPending(): Promise<void> {
    const recording = pending
    if (!recording) return
    recording.isCancelled = true
    recording.opening.dispose(cancelled())
    await abort(recording, cancelled())
  }

  /* ------------------------------------------------------------ while it runs */

  function noteFailure(recording: Recording, error: unknown): void {
    const { phase, candidate, gate, session } = recording
    if (recording.failure !== undefined || phase === 'closed') return
    recording.failure = error
    const { code, message } = failureOf(error, 'RECORD_SOURCE_FAILED')
    logger.error('[LYR2 RECORD SOURCE FAILED]', message, {
      at: new Date().toISOString(),
      phase,
      code,
      audioPacketsSent: ownField(error, 'packets'),
      audioPacketsAcknowledged: ownField(error, 'acknowledged'),
      recording: session?.diagnostics(),
    })
    if (phase === 'active')
      failures.publish({ type: 'recordingFailed', sessionId: candidate.sessionId, error: { code, message } })
    else if (phase !== 'stopping') gate.abort(error)
  }

  async function segment({ sessionId }: RecordCandidate): Promise<RecordingCut<RecordCandidate>> {
    const recording = active
    if (!recording?.session || recording.candidate.sessionId !== sessionId) throw new Error('RECORD_NOT_ACTIVE')
    const { candidate, completion } = await recording.session.segment()
    recording.candidate = Object.freeze({ ...recording.candidate, ...candidate })
    return { candidate: recording.candidate, completion }
  }

  /* ------------------------------------------------------------ stop */

  async function end(recording: Recording): Promise<CompletedRecording | null> {
    active = undefined
    recording.phase = 'stopping'
    const errors: unknown[] = recording.failure === undefined ? [] : [recording.failure]
    const attempt = async <Result>(step: () => Promise<Result>): Promise<Result | undefined> => {
      try {
        return await step()
      } catch (error) {
        errors.push(error)
        return undefined
      }
    }
    const { source, gate, session } = recording
    await attempt(async () => {
      try {
        await source.stop()
      } catch (error) {
        gate.abort(error)
        await source.abort(error)
        throw error
      }
    })
    await attempt(gate.close)
    const result = await attempt(async () => session?.stop())
    recording.phase = 'closed'
    if (errors.length === 0) return result ?? null
    throw describeFailure(errors, result, recording.lastFile)
  }

  function stop(candidate?: RecordCandidate): Promise<CompletedRecording | null> {
    const sessionId = candidate?.sessionId ?? active?.candidate.sessionId
    const known = sessionId === undefined ? undefined : stops.get(sessionId)
    if (known) return known
    if (!active || sessionId === undefined || active.candidate.sessionId !== sessionId) return Promise.resolve(null)
    if (pending) return cancelPending().then(() => null)
    const ended = end(active)
    stops.set(sessionId, ended)
    const [oldest] = stops.keys()
    if (stops.size > REMEMBERED_STOPS && oldest !== undefined) stops.delete(oldest)
    return ended
  }

  async function dispose(): Promise<void> {
    if (disposed) return
    disposed = true
    await cancelPending()
    // Whoever stopped the others has heard how they ended.
    const [last] = await Promise.allSettled([stop(), ...stops.values()])
    await ownRunner?.dispose()
    failures.dispose()
    if (last.status === 'rejected') throw last.reason
  }

  return assertRecordOutputPort(
    Object.freeze({
      configure,
      prepare,
      commit,
      stop,
      segment,
      cancelPending,
      subscribeFailures: failures.subscribe,
      dispose,
      diagnostics: () => ({
        active: active !== undefined,
        preparing: pending ? 1 : 0,
        generation,
        bounded: true,
        path: active?.lastFile?.outputPath ?? '',
        isFileNearlyFull: active?.lastFile?.isNearlyFull() ?? false,
        profile: active?.candidate.profile ?? configuration?.profile ?? null,
        session: active?.session?.diagnostics() ?? null,
        source: active?.source.diagnostics() ?? null,
        videoPackets: delivered.video,
        audioPackets: delivered.audio,
      }),
    }) satisfies RecordOutputPort & { dispose(): Promise<void> },
  )
}

/** The first failure, with what there is of the recording and where the rest lies. */
function describeFailure(
  errors: readonly unknown[],
  result: CompletedRecording | null | undefined,
  lastFile: RecordingFile | undefined,
): Error {
  const remains = errors.find((error): error is RecordingRemains => Array.isArray(ownField(error, 'recoveryPaths')))
  const [first] = errors
  const error = first instanceof Error ? first : new Error(errorMessage(first))
  const unfinished = remains && (remains.unfinished ?? errorMessage(remains))
  return Object.assign(error, {
    completed: result?.parts ?? remains?.completed ?? [],
    recoveryPaths: remains?.recoveryPaths ?? (result || !lastFile ? [] : [lastFile.recoveryPath]),
    ...(unfinished && unfinished !== error.message && { unfinished }),
  } satisfies RecordingRemains)
}

export type RecordOutputAdapter = ReturnType<typeof createTimestampedRecordOutputAdapter>
