import { type FileHandle, mkdir, open, rm, stat, statfs } from 'node:fs/promises'
import { resolve } from 'node:path'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import type { RecordingResult } from '#contracts/record/record-output-snapshot.ts'
import type { RecordProfile } from '#contracts/record/record-profile.ts'
import { freeBytes } from '../files/free-bytes.ts'
import { flushFile, flushFolder, makePrivate } from '../files/private-files.ts'
import { moveToNewName } from '../files/move-to-new-name.ts'
import { watchGrowth } from '../files/watch-growth.ts'
import { whileWriting } from '../files/within-reach.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'
import { createBoundedWritableQueue } from '../media/bounded-writable-queue.ts'
import {
  createTimestampedMatroskaMuxer,
  type MuxedAudioPacket,
  type MuxedVideoPacket,
} from '../media/timestamped-matroska-muxer.ts'
import { isRecordingContainer, newRecordingName, recordingPaths } from './recording-names.ts'
import { registerRecordingSpool, removeRecordingSpoolMetadata } from './recording-spools.ts'
import { createSpoolStream } from './spool-stream.ts'

const MIB = 1024 * 1024
const PCM_BYTES_PER_SECOND = 48_000 * 8
/** What recordings leave of a disk to projects and to whatever else needs a little room. */
const KEPT_FREE_BYTES = 64 * MIB
/** What most sticks are formatted with, as the system names it. It takes no file of more than 4 GB, which a long show fills. */
const FAT = 0x4d44
/** Until somebody has seen it and the next part has begun, the fastest recording brings half a gigabyte more. */
const MOST_FAT_BYTES = 3584 * MIB
/** Sound from before the first picture: a busy machine may take many seconds to bring the second one, which the first waits for. */
const EARLY_SOUND_BYTES = 8 * MIB
/** A disk that sleeps takes its time to wake up; one that was being written to is awake. */
const WAKING_MS = 10_000
const WRITING_MS = 6_000

export interface RecordingFileOptions {
  readonly directory: string
  readonly profile: Pick<RecordProfile, 'width' | 'height' | 'fps' | 'audioBitrateKbps' | 'container' | 'videoCodec'>
  /** Media clock time of the first key frame. */
  readonly epochUs: number
  /** Number of the part. */
  readonly generation?: number
  readonly ffmpegPath: string
  readonly runProcess: RunMediaTool
  readonly now?: () => Date
  /** Free space without which no part is begun. */
  readonly minFreeBytes?: number
  readonly maxQueuedBytes?: number
  /** How often what was written is brought to the disk for good. */
  readonly flushEveryMs?: number
}

/** A part that could not be finished. What was recorded lies at `recoveryPath`. */
export interface RecordingFileFailure {
  readonly recoveryPath: string
  readonly finalizingPath: string
  readonly completedPath?: string
}

/** Sound is encoded and the picture copied: two tenths of a second for a second, and some time to start. */
export function finalizingTimeMs(seconds: number): number {
  return Math.min(1_800_000, Math.ceil(Math.max(0, seconds) * 200) + 30_000)
}

/** What turns a spool into a recording. */
export function remuxArguments(
  { container, videoCodec, audioBitrateKbps }: Pick<RecordProfile, 'container' | 'videoCodec' | 'audioBitrateKbps'>,
  target: string,
  seconds?: number,
): readonly string[] {
  const sound = ['-c:a', 'aac', '-b:a', `${audioBitrateKbps}k`, '-ar', '48000', '-ac', '2']
  // In these ticks each picture lasts equally long, whatever their rate. Editing programs take uneven ones for a variable rate.
  const ticks = ['-video_track_timescale', '90000']
  const mp4 = [...(videoCodec === 'hevc' ? ['-tag:v', 'hvc1'] : []), ...ticks, '-movflags', '+faststart']
  return [
    ...['-c:v', 'copy', ...sound],
    ...(seconds === undefined ? [] : ['-t', String(seconds)]),
    ...(container === 'mp4' ? mp4 : []),
    ...['-f', container === 'mp4' ? 'mp4' : 'matroska', '-n', target],
  ]
}

const hasCode =
  (...codes: readonly string[]) =>
  (error: unknown): boolean =>
    codes.includes(errorCode(error) ?? '')

/** A tool that writes tells it in words. */
export const isDiskFull = (error: unknown): boolean =>
  hasCode('ENOSPC', 'EDQUOT')(error) || /no space left/i.test(errorMessage(error))

/** What ends a recording, in the operator's words: the system's own say nothing of what was recorded until then. */
const ENDINGS: readonly (readonly [is: (error: unknown) => boolean, code: string, message: string])[] = [
  [
    isDiskFull,
    'RECORD_DISK_FULL',
    'На диске закончилось место. Записанное сохранено: студия предложит восстановить его при следующем запуске.',
  ],
  [
    hasCode('OUTPUT_QUEUE_LIMIT'),
    'RECORD_DISK_SLOW',
    'Диск не успевает за записью. Записанное сохранено: студия предложит восстановить его при следующем запуске.',
  ],
  [
    hasCode('EFBIG'),
    'RECORD_FILE_TOO_LARGE',
    'Файл записи достиг предела этого диска. Записанное сохранено: студия предложит восстановить его при следующем запуске.',
  ],
  [
    isFileSilence,
    'RECORD_DISK_SILENT',
    'Диск записи не отвечает. Когда он ответит, студия предложит восстановить записанное при следующем запуске.',
  ],
]

function explain(cause: unknown): unknown {
  const ending = ENDINGS.find(([is]) => is(cause))
  return ending ? codedError(ending[1], ending[2], { cause }) : cause
}

/** Words for whoever has to hear that nothing is lost. */
const UNFINISHED =
  'Файл записи не удалось завершить. Записанное сохранено: студия предложит восстановить его при следующем запуске.'

const isDenied = hasCode('EACCES', 'EPERM')

/** Where a drive would be mounted, only the system may make folders: a missing one there means a missing drive. */
async function makeFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true })
  } catch (cause) {
    if (!isDenied(cause)) throw cause
    const message = 'Папки для записей нет на месте. Подключите её диск или выберите другую папку.'
    throw codedError('RECORD_DIRECTORY_MISSING', message, { cause })
  }
}

async function openNewFile(path: string): Promise<FileHandle> {
  try {
    return await open(path, 'wx', 0o600)
  } catch (cause) {
    if (!isDenied(cause)) throw cause
    throw codedError('RECORD_DIRECTORY_DENIED', 'В эту папку нельзя записывать. Выберите другую папку.', { cause })
  }
}

/** The tool's own words speak of videos that are imported. */
function unfinished(cause: unknown): unknown {
  const code = errorCode(cause) ?? ''
  if (!/^VIDEO_PROCESS_(?:FAILED|TIMEOUT)$/.test(code) || isDiskFull(cause)) return explain(cause)
  return codedError(code, UNFINISHED, { cause })
}

/**
 * One part of a recording. While the show runs it grows as a hidden file that stays readable wherever it breaks off; in the
 * end it becomes a recording under its own name. Only then is the hidden file deleted.
 */
export async function createTimestampedRecordingFile({
  directory,
  profile,
  epochUs,
  generation = 1,
  ffmpegPath,
  runProcess,
  now = () => new Date(),
  minFreeBytes = 512 * MIB,
  maxQueuedBytes = 12 * MIB,
  flushEveryMs = 2000,
}: RecordingFileOptions) {
  if (!ffmpegPath || typeof runProcess !== 'function') throw new Error('RECORD_FFMPEG_UNAVAILABLE')
  const { container, audioBitrateKbps } = profile
  if (!isRecordingContainer(container)) throw new Error('RECORD_CONTAINER_INVALID')
  const folder = resolve(directory)
  const recordedAt = now()
  const paths = recordingPaths(folder, newRecordingName(recordedAt, generation), container)

  async function openSpool() {
    await makeFolder(folder)
    if ((await freeBytes(folder)) < minFreeBytes) throw new Error('RECORD_DISK_SPACE_LOW')
    const opened = await openNewFile(paths.spool)
    const notes = { container, audioBitrateKbps, recordedAt: recordedAt.toISOString() }
    return { file: opened, unregister: await registerRecordingSpool(paths.spool, notes) }
  }
  let opening: ReturnType<typeof openSpool> | undefined
  const { file, unregister } = await whileWriting(folder, () => (opening = openSpool()), WAKING_MS).catch((error: unknown) => {
    // Nobody waits any more for a disk that answers after this.
    void opening
      ?.then(async (late) => {
        late.unregister()
        await late.file.close()
        await rm(paths.spool)
        await removeRecordingSpoolMetadata(paths.spool)
      })
      .catch(() => undefined)
    throw error
  })

  let failure: { readonly error: unknown } | undefined
  let isSealed = false
  let isClosed = false
  let isCompleted = false
  let isNearlyFull = false
  let sealing: Promise<void> | undefined
  let finalizing: Promise<RecordingResult> | undefined
  /** When the spool has all that it will ever get, which may be long after a silent disk was given up. */
  let written: Promise<void> = Promise.resolve()

  const fail = (error: unknown): void => void (failure ??= { error: explain(error) })
  const stream = createSpoolStream(file)
  const queue = createBoundedWritableQueue({ stream, maxBytes: maxQueuedBytes, onError: fail })
  const muxer = createTimestampedMatroskaMuxer({
    profile,
    epochUs,
    write: queue.write,
    maxPendingAudioBytes: EARLY_SOUND_BYTES,
  })

  /** A folder that was removed or a drive that is gone would otherwise show only when the show is over. */
  async function flushSpool(): Promise<void> {
    try {
      await file.datasync()
      const [{ ino: own, size }, { ino: named }] = await Promise.all([file.stat(), stat(paths.spool)])
      if (own !== named) throw codedError('ENOENT', 'ENOENT')
      if ((await freeBytes(folder)) < KEPT_FREE_BYTES) throw codedError('ENOSPC', 'ENOSPC')
      isNearlyFull = size > MOST_FAT_BYTES && (await statfs(folder)).type === FAT
    } catch (cause) {
      if (isSealed) return
      const message = 'Файл записи исчез: папка удалена или диск отключён. Начните запись снова.'
      fail(errorCode(cause) === 'ENOENT' ? codedError('RECORD_FILE_LOST', message, { cause }) : cause)
    }
  }
  let flushing: Promise<void> | undefined
  const flushes = setInterval(() => {
    flushing ??= flushSpool().finally(() => (flushing = undefined))
  }, flushEveryMs)

  function write(push: () => true): true {
    if (isSealed) throw new Error('RECORD_SEGMENT_SEALED')
    if (failure) throw failure.error
    try {
      return push()
    } catch (error) {
      // The disk's own failure says more than that the writer was refused.
      fail(error)
      throw (failure as { readonly error: unknown } | undefined)?.error ?? error
    }
  }

  async function writeRest(): Promise<void> {
    // A disk that is given up meanwhile still gets everything once it answers.
    const before = failure
    await flushing
    try {
      if (before) throw before.error
      muxer.end()
      await queue.flush()
      await stream.flush()
      await file.sync()
    } catch (error) {
      fail(error)
    }
    queue.dispose()
    await stream.close().catch(fail)
    isClosed = true
    if (failure) throw failure.error
  }

  async function sealOnce(): Promise<void> {
    clearInterval(flushes)
    const writing = writeRest()
    written = writing.catch(() => undefined)
    try {
      await whileWriting(folder, () => writing, WRITING_MS)
    } catch (error) {
      if (isFileSilence(error)) failure = { error: explain(error) }
      throw failure?.error ?? error
    }
  }

  function seal(): Promise<void> {
    isSealed = true
    return (sealing ??= sealOnce())
  }

  /** For a while there are both: what was recorded, and the same picture with smaller sound. */
  async function assertRoomFor(seconds: number): Promise<void> {
    const { size } = await stat(paths.spool)
    const smaller = seconds * (PCM_BYTES_PER_SECOND - audioBitrateKbps * 125)
    const missing = size - smaller + KEPT_FREE_BYTES - (await freeBytes(folder))
    if (missing <= 0) return
    const megabytes = Math.ceil(missing / 1_000_000)
    throw codedError(
      'RECORD_DISK_FULL',
      `Чтобы завершить запись, освободите на её диске ещё ${megabytes} МБ. Записанное сохранено: студия предложит восстановить его при следующем запуске.`,
    )
  }

  async function publish(): Promise<void> {
    await makePrivate(paths.finalizing)
    await flushFile(paths.finalizing)
    await moveToNewName(paths.finalizing, paths.output)
    isCompleted = true
    await flushFolder(folder)
    await rm(paths.spool)
    await removeRecordingSpoolMetadata(paths.spool)
    await flushFolder(folder)
  }

  async function finalizeOnce(endTimestampUs: number | null): Promise<RecordingResult> {
    await seal()
    const { videoPackets, audioPackets, lastVideoTimestampUs, lastAudioTimestampUs } = muxer.diagnostics()
    if (videoPackets === 0) throw new Error('RECORD_VIDEO_MISSING')
    // Sound comes a little later than the picture: what is cut off before it stays for the recovery.
    if (audioPackets === 0) throw codedError('RECORD_AUDIO_MISSING', UNFINISHED)
    if (endTimestampUs !== null && !(Number.isSafeInteger(endTimestampUs) && endTimestampUs > epochUs))
      throw new Error('RECORD_SEGMENT_BOUNDARY_INVALID')
    const seconds = endTimestampUs === null ? undefined : (endTimestampUs - epochUs) / 1_000_000
    const input = ['-hide_banner', '-loglevel', 'error', '-copyts', '-i', paths.spool, '-map', '0:v:0', '-map', '0:a:0']
    const recorded = Math.max(lastVideoTimestampUs, lastAudioTimestampUs) / 1_000_000
    await assertRoomFor(recorded)
    const limits = { timeoutMs: finalizingTimeMs(recorded), maxBytes: MIB, isGettingOn: watchGrowth(paths.finalizing) }
    await runProcess(ffmpegPath, [...input, ...remuxArguments(profile, paths.finalizing, seconds)], limits).catch(
      async (error: unknown) => {
        // Half of a file only takes the room that others need.
        await whileWriting(folder, () => rm(paths.finalizing, { force: true }), WRITING_MS).catch(() => undefined)
        throw unfinished(error)
      },
    )
    await whileWriting(folder, publish, WRITING_MS)
    return Object.freeze({ path: paths.output, container, generation, epochUs })
  }

  const recoveryPath = () => (isCompleted ? paths.output : paths.spool)

  async function finalize({ endTimestampUs = null }: { readonly endTimestampUs?: number | null } = {}) {
    try {
      return await finalizeOnce(endTimestampUs)
    } catch (cause) {
      const error = explain(cause)
      fail(error)
      const left: RecordingFileFailure = {
        recoveryPath: recoveryPath(),
        finalizingPath: paths.finalizing,
        ...(isCompleted && { completedPath: paths.output }),
      }
      throw Object.assign(error as Error, left)
    } finally {
      void written.then(unregister)
    }
  }

  return Object.freeze({
    writeVideo: (packet: MuxedVideoPacket): true => write(() => muxer.pushVideo(packet)),
    writeAudio: (packet: MuxedAudioPacket): true => write(() => muxer.pushAudio(packet)),
    /** Makes the recording of what was written. A part that was cut off ends at its boundary. */
    finalize: (end?: { readonly endTimestampUs?: number | null }) => (finalizing ??= finalize(end)),
    /** Leaves what was written for the recovery. */
    async abort() {
      await seal().catch(fail)
      if (!finalizing) void written.then(unregister)
      return { recoveryPath: recoveryPath(), failure: failure ? errorMessage(failure.error) : null }
    },
    /** Its disk soon takes no more of it, but takes another one. */
    isNearlyFull: () => isNearlyFull,
    recoveryPath: paths.spool,
    outputPath: paths.output,
    epochUs,
    generation,
    diagnostics: () => ({
      sealed: isSealed,
      closed: isClosed,
      failed: failure !== undefined,
      path: paths.output,
      recoveryPath: paths.spool,
      queue: queue.diagnostics(),
      mux: muxer.diagnostics(),
    }),
  })
}

export type TimestampedRecordingFile = Awaited<ReturnType<typeof createTimestampedRecordingFile>>
