import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { CompletedRecording, RecordingResult } from '#contracts/record/record-output-snapshot.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { RecordingCut, RecordingRemains, RecordingStart } from '#ports/record/record-output.ts'
import { cutSound, type SoundPacket } from '../media/cut-sound.ts'
import type { MuxedVideoPacket } from '../media/timestamped-matroska-muxer.ts'
import { createSoundHistory } from './recorded-sound.ts'
import type { TimestampedRecordingFile } from './timestamped-recording-file.ts'

export type RecordingFile = Pick<
  TimestampedRecordingFile,
  'writeVideo' | 'writeAudio' | 'finalize' | 'abort' | 'isNearlyFull' | 'epochUs' | 'generation' | 'recoveryPath' | 'outputPath'
>

export interface RecordingSessionOptions extends Partial<Pick<RecordingStart, 'generation'>> {
  readonly epochUs: number
  readonly createFile: (part: RecordingStart) => Promise<RecordingFile>
  readonly requestKeyframe: () => void
  readonly maxQueuedBytes?: number
  /** Most parts that may still be finished when another one ends. */
  readonly maxFinalizing?: number
  readonly onError?: (error: unknown) => void
  readonly segmentTimeoutMs?: number
}

/** What those who want a new part wait for. */
function createCut() {
  let resolve: (cut: RecordingCut) => void = () => {}
  let reject: (error: unknown) => void = () => {}
  const made = new Promise<RecordingCut>((...settle) => ([resolve, reject] = settle))
  return { made, resolve, reject }
}

type Cut = ReturnType<typeof createCut>

const MOST_REMEMBERED = 64

function remember<Entry>(list: Entry[], entry: Entry): void {
  list.push(entry)
  list.splice(0, list.length - MOST_REMEMBERED)
}

/** Which spools an error names. */
function namedSpools(error: unknown): readonly string[] {
  const { recoveryPath, recoveryPaths = [] } = (error ?? {}) as { recoveryPath?: string; recoveryPaths?: readonly string[] }
  return recoveryPath === undefined ? recoveryPaths : [...recoveryPaths, recoveryPath]
}

/** Makes files of the packets of one recording. It can be cut into parts that join without a gap in picture or sound. */
export function createTimestampedRecordingSession({
  createFile,
  requestKeyframe,
  epochUs,
  generation = 1,
  maxQueuedBytes = 16 * 1024 * 1024,
  maxFinalizing = 2,
  onError = () => {},
  segmentTimeoutMs = 5_000,
}: RecordingSessionOptions) {
  const chain = createSerialQueue()
  const sound = createSoundHistory()
  /** Parts that nobody writes to any more. They come to their end by themselves. */
  const finalizing = new Set<Promise<unknown>>()
  const completed: RecordingResult[] = []
  const failedParts: unknown[] = []
  let current: RecordingFile | undefined
  /** Waits for the key frame that begins the next part. */
  let wanted: Cut | undefined
  /** The part before waits for the end of its sound, which comes later than the picture. */
  let ending: { readonly file: RecordingFile; readonly cut: Cut } | undefined
  /** It is written when the next one says how long it lasts. */
  let held: MuxedVideoPacket | undefined
  let lastVideoUs = -1
  let decoderDescription: Uint8Array | undefined
  let queuedBytes = 0
  let failure: { readonly error: unknown } | undefined
  let isStarted = false
  let stopping: Promise<CompletedRecording> | undefined
  let aborting: Promise<{ readonly recoveryPaths: readonly string[] }> | undefined

  const isClosed = () => (stopping ?? aborting) !== undefined

  /** Packets are written in the order in which they came, also while the next file is being made. */
  async function enqueue(bytes: number, task: () => Promise<void> | void): Promise<true> {
    if (isClosed()) throw new Error('RECORD_SESSION_STOPPED')
    if (queuedBytes + bytes > maxQueuedBytes) {
      const error = codedError('RECORD_SESSION_QUEUE_LIMIT', 'Очередь записи переполнена.')
      failure ??= { error }
      throw error
    }
    queuedBytes += bytes
    try {
      await chain.run(task)
      return true
    } catch (error) {
      failure ??= { error }
      onError(error)
      throw error
    } finally {
      queuedBytes -= bytes
    }
  }

  function requireFile(): RecordingFile {
    if (!current) throw new Error('RECORD_SESSION_NOT_READY')
    return current
  }

  const admit = (taken: unknown): void => {
    if (taken !== true) throw new Error('RECORD_FILE_PACKET_NOT_ADMITTED')
  }

  function writeSound(file: RecordingFile, packet: SoundPacket | undefined): void {
    if (packet) admit(file.writeAudio(packet))
  }

  async function takeVideo(packet: MuxedVideoPacket): Promise<void> {
    if (packet.decoderDescription) decoderDescription = Uint8Array.from(packet.decoderDescription)
    const file = requireFile()
    const { timestampUs, keyFrame } = packet
    if (!Number.isSafeInteger(timestampUs) || timestampUs <= lastVideoUs) throw new Error('RECORD_VIDEO_TIMESTAMP_INVALID')
    if (held) admit(file.writeVideo({ ...held, durationUs: timestampUs - held.timestampUs }))
    held = undefined
    if (keyFrame && wanted) await beginPart(wanted, file, timestampUs)
    held = keyFrame && decoderDescription ? { ...packet, decoderDescription } : packet
    lastVideoUs = timestampUs
  }

  function takeAudio(packet: SoundPacket): void {
    const file = requireFile()
    sound.check(packet)
    if (ending) writeSound(ending.file, cutSound(packet, ending.file.epochUs, file.epochUs))
    writeSound(file, cutSound(packet, file.epochUs))
    sound.add(packet)
    if (sound.endUs() >= file.epochUs) endPartBefore()
  }

  /* ------------------------------------------------------------ parts */

  async function segment(): Promise<RecordingCut> {
    if (isClosed() || lastVideoUs < 0) throw new Error('RECORD_SEGMENT_NOT_READY')
    if (ending) throw new Error('RECORD_SEGMENT_WAITING_FOR_AUDIO')
    if (wanted) return wanted.made
    const { made } = (wanted = createCut())
    const timer = setTimeout(refuseLate, segmentTimeoutMs)
    try {
      requestKeyframe()
    } catch (error) {
      refuse(error)
    }
    return made.finally(() => clearTimeout(timer))
  }

  function refuse(error: unknown): void {
    wanted?.reject(error)
    wanted = undefined
  }

  /** The part before still ends by itself, but a stop may be waiting behind whoever asked for the cut. */
  function refuseLate(): void {
    ending?.cut.reject(new Error('RECORD_SEGMENT_WAITING_FOR_AUDIO'))
    refuse(codedError('RECORD_SEGMENT_KEYFRAME_TIMEOUT', 'Ключевой кадр для новой части записи не получен.'))
  }

  async function beginPart(cut: Cut, file: RecordingFile, boundaryUs: number): Promise<void> {
    if (finalizing.size >= maxFinalizing)
      return refuse(codedError('RECORD_SEGMENT_FINALIZING_LIMIT', 'Предыдущая часть записи ещё завершается.'))
    let next: RecordingFile
    try {
      next = await createFile({ epochUs: boundaryUs, generation: file.generation + 1 })
    } catch (error) {
      if (wanted === cut) refuse(error)
      return
    }
    // Whoever wanted it may have given up meanwhile.
    if (wanted !== cut) {
      await next.abort()
      return
    }
    wanted = undefined
    ending = { file, cut }
    current = next
    for (const packet of sound.since(boundaryUs)) writeSound(next, packet)
    if (sound.endUs() >= boundaryUs) endPartBefore()
  }

  function endPartBefore(): void {
    if (!ending) return
    const { file, cut } = ending
    const next = requireFile()
    ending = undefined
    const completion = finish(file, next.epochUs)
    cut.resolve({ candidate: { generation: next.generation, epochUs: next.epochUs }, completion })
  }

  function finish(file: RecordingFile, endTimestampUs: number | null): Promise<RecordingResult> {
    const result = file.finalize({ endTimestampUs })
    const settled = result
      .then(
        (part) => remember(completed, part),
        (error: unknown) => {
          remember(failedParts, error)
          onError(error)
        },
      )
      .finally(() => finalizing.delete(settled))
    finalizing.add(settled)
    return result
  }

  async function whenFinished(): Promise<void> {
    while (finalizing.size > 0) await Promise.all(finalizing)
  }

  /* ------------------------------------------------------------ from start to stop */

  async function start(): Promise<RecordingStart> {
    if (isStarted) throw new Error('RECORD_SESSION_ALREADY_STARTED')
    isStarted = true
    const file = await createFile({ epochUs, generation })
    if (isClosed()) {
      await file.abort()
      throw new Error('RECORD_SESSION_CANCELLED')
    }
    current = file
    return { generation, epochUs }
  }

  /** Settles when all that has come is written. */
  async function close(): Promise<void> {
    refuse(new Error('RECORD_SEGMENT_CANCELLED'))
    await chain.whenIdle()
  }

  async function finishAll(): Promise<CompletedRecording> {
    await close()
    if (failure) throw failure.error
    const last = requireFile()
    if (held) admit(last.writeVideo(held))
    endPartBefore()
    current = undefined
    const result = await finish(last, null)
    await whenFinished()
    if (failedParts.length > 0) {
      const error = new AggregateError(failedParts, 'Не все части записи завершились.')
      // The part's own words say that nothing of it is lost, and what to do.
      throw Object.assign(error, { unfinished: errorMessage(failedParts[0]) })
    }
    return { ...result, parts: completed.toSorted((a, b) => a.generation - b.generation) }
  }

  async function stop(): Promise<CompletedRecording> {
    try {
      return await finishAll()
    } catch (error) {
      const left = await leaveFiles()
      await whenFinished()
      const recoveryPaths = [...new Set([...namedSpools(error), ...failedParts.flatMap(namedSpools), ...left])]
      throw Object.assign(error as Error, { completed: [...completed], recoveryPaths } satisfies RecordingRemains)
    } finally {
      forget()
    }
  }

  /** What is still written to stays for the recovery. */
  async function leaveFiles(): Promise<readonly string[]> {
    const left = [ending?.file, current].flatMap((file) => file ?? [])
    ending?.cut.reject(new Error('RECORD_SEGMENT_CANCELLED'))
    ending = current = undefined
    return Promise.all(left.map(async (file) => (await file.abort()).recoveryPath))
  }

  function forget(): void {
    held = undefined
    sound.clear()
  }

  async function abort() {
    await close()
    const recoveryPaths = await leaveFiles()
    forget()
    return { recoveryPaths }
  }

  return Object.freeze({
    start,
    pushVideo: (packet: MuxedVideoPacket) => enqueue(packet.packet.byteLength, () => takeVideo(packet)),
    pushAudio: (packet: SoundPacket) => enqueue(packet.packet.byteLength, () => takeAudio(packet)),
    /** Goes on in a new part, from the next key frame on. */
    segment,
    /** Finishes all parts. A failure names what there is and what could not be finished. */
    stop: () => (stopping ??= stop()),
    /** Finishes nothing: what was written stays for the recovery. */
    abort: () => (aborting ??= abort()),
    diagnostics: () => ({
      started: isStarted,
      closed: isClosed(),
      generation: current?.generation ?? null,
      queuedBytes,
      pendingVideo: held !== undefined,
      pendingCut: wanted !== undefined,
      waitingAudio: ending !== undefined,
      finalizing: finalizing.size,
      audioHistory: sound.count(),
      lastVideo: lastVideoUs,
      lastAudioEnd: sound.endUs(),
    }),
  })
}

export type TimestampedRecordingSession = ReturnType<typeof createTimestampedRecordingSession>
