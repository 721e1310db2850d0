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

interface Cut {
  readonly resolve: (cut: RecordingCut) => void
  readonly reject: (error: unknown) => void
  readonly timer: NodeJS.Timeout
}

interface RetiringPart {
  readonly file: RecordingFile
  readonly boundaryUs: number
  readonly cut: Cut
}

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
  const open = new Set<RecordingFile>()
  const finalizing = new Set<Promise<unknown>>()
  const completed: RecordingResult[] = []
  const failedParts: unknown[] = []
  let current: RecordingFile | undefined
  /** It is written when the next one says how long it lasts. */
  let held: MuxedVideoPacket | undefined
  let lastVideoUs = -1
  let decoderDescription: Uint8Array | undefined
  let pendingCut: Cut | undefined
  /** What everybody gets who asks for a cut while one is pending. */
  let cutting: Promise<RecordingCut>
  let retiring: RetiringPart | undefined
  let queuedBytes = 0
  let failure: { readonly error: unknown } | undefined
  let isStarted = false
  let isClosed = false
  let stopping: Promise<CompletedRecording> | undefined
  let aborting: Promise<{ readonly recoveryPaths: readonly string[] }> | undefined

  function report(error: unknown): void {
    failure ??= { error }
    onError(error)
  }

  /** Packets are written in the order in which they came, also while the next file is being made. */
  async function enqueue(bytes: number, task: () => Promise<void> | void): Promise<true> {
    if (isClosed) throw new Error('RECORD_SESSION_STOPPED')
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
      report(error)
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
    if (keyFrame) await cutHere(timestampUs)
    held = keyFrame && decoderDescription ? { ...packet, decoderDescription } : packet
    lastVideoUs = timestampUs
  }

  function takeAudio(packet: SoundPacket): void {
    const file = requireFile()
    sound.check(packet)
    if (retiring) writeSound(retiring.file, cutSound(packet, retiring.file.epochUs, retiring.boundaryUs))
    writeSound(file, cutSound(packet, file.epochUs))
    sound.add(packet)
    retireWhenHeard()
  }

  /* ------------------------------------------------------------ parts */

  function dropCut(error: unknown): void {
    const cut = pendingCut
    pendingCut = undefined
    clearTimeout(cut?.timer)
    cut?.reject(error)
  }

  async function makeFile(part: RecordingStart): Promise<RecordingFile> {
    const file = await createFile(part)
    open.add(file)
    return file
  }

  async function dropFile(file: RecordingFile): Promise<string> {
    open.delete(file)
    return (await file.abort()).recoveryPath
  }

  /** A key frame begins the new part that somebody waits for. */
  async function cutHere(boundaryUs: number): Promise<void> {
    const cut = pendingCut
    const before = current
    if (!cut || !before) return
    if (retiring || finalizing.size >= maxFinalizing)
      return dropCut(codedError('RECORD_SEGMENT_FINALIZING_LIMIT', 'Предыдущая часть записи ещё завершается.'))
    let next: RecordingFile
    try {
      next = await makeFile({ epochUs: boundaryUs, generation: before.generation + 1 })
    } catch (error) {
      if (pendingCut === cut) dropCut(error)
      return undefined
    }
    if (isClosed || pendingCut !== cut) {
      await dropFile(next)
      return undefined
    }
    pendingCut = undefined
    retiring = { file: before, boundaryUs, cut }
    current = next
    for (const packet of sound.since(boundaryUs)) writeSound(next, packet)
    return retireWhenHeard()
  }

  /** Sound comes later than the picture: the old part ends when it has all of its own. */
  function retireWhenHeard(): void {
    if (retiring && sound.endUs() >= retiring.boundaryUs) retire(retiring)
  }

  function retire({ file, boundaryUs, cut }: RetiringPart): void {
    retiring = undefined
    clearTimeout(cut.timer)
    const completion = finish(file, boundaryUs)
    const { generation: number, epochUs: start } = requireFile()
    cut.resolve({ candidate: { generation: number, epochUs: start }, completion })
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
      .finally(() => {
        finalizing.delete(settled)
        open.delete(file)
      })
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
    const file = await makeFile({ epochUs, generation })
    if (isClosed) {
      await dropFile(file)
      throw new Error('RECORD_SESSION_CANCELLED')
    }
    current = file
    return { generation, epochUs }
  }

  async function segment(): Promise<RecordingCut> {
    if (isClosed || !current || !held) throw new Error('RECORD_SEGMENT_NOT_READY')
    if (pendingCut) return cutting
    if (retiring) throw new Error('RECORD_SEGMENT_WAITING_FOR_AUDIO')
    const late = () => {
      // The old part still ends by itself, but a stop may be waiting behind whoever asked for the cut.
      if (retiring) retiring.cut.reject(new Error('RECORD_SEGMENT_WAITING_FOR_AUDIO'))
      else dropCut(codedError('RECORD_SEGMENT_KEYFRAME_TIMEOUT', 'Ключевой кадр для новой части записи не получен.'))
    }
    cutting = new Promise((resolve, reject) => {
      pendingCut = { resolve, reject, timer: setTimeout(late, segmentTimeoutMs) }
    })
    try {
      requestKeyframe()
    } catch (error) {
      dropCut(error)
    }
    return cutting
  }

  function close(): void {
    isClosed = true
    dropCut(new Error('RECORD_SEGMENT_CANCELLED'))
  }

  async function finishAll(): Promise<CompletedRecording> {
    await chain.whenIdle()
    if (failure) throw failure.error
    const last = requireFile()
    if (held) admit(last.writeVideo(held))
    if (retiring) retire(retiring)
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
    close()
    try {
      return await finishAll()
    } catch (error) {
      const left = await dropOpenFiles()
      await whenFinished()
      const recoveryPaths = [...new Set([...namedSpools(error), ...failedParts.flatMap(namedSpools), ...left])]
      throw Object.assign(error as Error, { completed: [...completed], recoveryPaths } satisfies RecordingRemains)
    } finally {
      forget()
    }
  }

  /** Parts that are being finished come to their end by themselves. */
  async function dropOpenFiles(): Promise<readonly string[]> {
    return Promise.all([...open].map(dropFile))
  }

  function forget(): void {
    held = undefined
    sound.clear()
  }

  async function abort() {
    close()
    await chain.whenIdle()
    const recoveryPaths = await dropOpenFiles()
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
      closed: isClosed,
      generation: current?.generation ?? null,
      queuedBytes,
      pendingVideo: held !== undefined,
      pendingCut: pendingCut !== undefined,
      waitingAudio: retiring !== undefined,
      finalizing: finalizing.size,
      audioHistory: sound.count(),
      lastVideo: lastVideoUs,
      lastAudioEnd: sound.endUs(),
    }),
  })
}

export type TimestampedRecordingSession = ReturnType<typeof createTimestampedRecordingSession>
