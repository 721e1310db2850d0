import { chmod, mkdir, open, rm, stat, statfs } from 'node:fs/promises'
import { resolve } from 'node:path'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { RecordingResult } from '#contracts/record/record-output-snapshot.ts'
import type { RecordProfile } from '#contracts/record/record-profile.ts'
import { flushFile, flushFolder } from '../files/private-files.ts'
import { moveToNewName } from '../files/move-to-new-name.ts'
import { watchGrowth } from '../files/watch-growth.ts'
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
  const mp4 = [...(videoCodec === 'hevc' ? ['-tag:v', 'hvc1'] : []), '-movflags', '+faststart']
  return [
    ...['-c:v', 'copy', ...sound],
    ...(seconds === undefined ? [] : ['-t', String(seconds)]),
    ...(container === 'mp4' ? mp4 : []),
    ...['-f', container === 'mp4' ? 'mp4' : 'matroska', '-n', target],
  ]
}

/** The tool's own words speak of videos that are imported; whoever records has to hear that nothing is lost. */
function unfinished(cause: unknown): unknown {
  const code = errorCode(cause) ?? ''
  if (!/^VIDEO_PROCESS_(?:FAILED|TIMEOUT)$/.test(code) || /no space left/i.test(errorMessage(cause))) return cause
  const message =
    'Файл записи не удалось завершить. Записанное сохранено: студия предложит восстановить его при следующем запуске.'
  return codedError(code, message, { cause })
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
  await mkdir(folder, { recursive: true })
  const space = await statfs(folder)
  if (space.bavail * space.bsize < minFreeBytes) throw new Error('RECORD_DISK_SPACE_LOW')

  const recordedAt = now()
  const paths = recordingPaths(folder, newRecordingName(recordedAt, generation), container)
  const file = await open(paths.spool, 'wx', 0o600)
  const unregister = await registerRecordingSpool(paths.spool, {
    container,
    audioBitrateKbps,
    recordedAt: recordedAt.toISOString(),
  })

  let failure: { readonly error: unknown } | undefined
  let isSealed = false
  let isClosed = false
  let isCompleted = false
  let sealing: Promise<void> | undefined
  let finalizing: Promise<RecordingResult> | undefined

  const fail = (error: unknown): void => void (failure ??= { error })
  const stream = createSpoolStream(file)
  const queue = createBoundedWritableQueue({ stream, maxBytes: maxQueuedBytes, onError: fail })
  const muxer = createTimestampedMatroskaMuxer({ profile, epochUs, write: queue.write })

  /** A folder that was removed or a drive that is gone would otherwise show only when the show is over. */
  async function flushSpool(): Promise<void> {
    try {
      await file.datasync()
      const [{ ino: own }, { ino: named }] = await Promise.all([file.stat(), stat(paths.spool)])
      if (own !== named) throw codedError('ENOENT', 'ENOENT')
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

  async function sealOnce(): Promise<void> {
    clearInterval(flushes)
    await flushing
    try {
      if (failure) throw failure.error
      muxer.end()
      await queue.flush()
      await stream.flush()
      await file.sync()
    } catch (error) {
      fail(error)
    }
    queue.dispose()
    await stream.close(failure !== undefined).catch(fail)
    isClosed = true
    if (failure) throw failure.error
  }

  function seal(): Promise<void> {
    isSealed = true
    return (sealing ??= sealOnce())
  }

  async function finalizeOnce(endTimestampUs: number | null): Promise<RecordingResult> {
    await seal()
    const written = muxer.diagnostics()
    if (written.videoPackets === 0) throw new Error('RECORD_VIDEO_MISSING')
    if (written.audioPackets === 0) throw new Error('RECORD_AUDIO_MISSING')
    if (endTimestampUs !== null && !(Number.isSafeInteger(endTimestampUs) && endTimestampUs > epochUs))
      throw new Error('RECORD_SEGMENT_BOUNDARY_INVALID')
    const seconds = endTimestampUs === null ? undefined : (endTimestampUs - epochUs) / 1_000_000
    const input = ['-hide_banner', '-loglevel', 'error', '-copyts', '-i', paths.spool, '-map', '0:v:0', '-map', '0:a:0']
    const recorded = Math.max(written.lastVideoTimestampUs, written.lastAudioTimestampUs) / 1_000_000
    const limits = { timeoutMs: finalizingTimeMs(recorded), maxBytes: MIB, isGettingOn: watchGrowth(paths.finalizing) }
    await runProcess(ffmpegPath, [...input, ...remuxArguments(profile, paths.finalizing, seconds)], limits).catch(
      (error: unknown) => {
        throw unfinished(error)
      },
    )
    await chmod(paths.finalizing, 0o600)
    await flushFile(paths.finalizing)
    await moveToNewName(paths.finalizing, paths.output)
    isCompleted = true
    await flushFolder(folder)
    await rm(paths.spool)
    await removeRecordingSpoolMetadata(paths.spool)
    await flushFolder(folder)
    return Object.freeze({ path: paths.output, container, generation, epochUs })
  }

  const recoveryPath = () => (isCompleted ? paths.output : paths.spool)

  async function finalize({ endTimestampUs = null }: { readonly endTimestampUs?: number | null } = {}) {
    try {
      return await finalizeOnce(endTimestampUs)
    } catch (error) {
      fail(error)
      const left: RecordingFileFailure = {
        recoveryPath: recoveryPath(),
        finalizingPath: paths.finalizing,
        ...(isCompleted && { completedPath: paths.output }),
      }
      throw Object.assign(error as Error, left)
    } finally {
      unregister()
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
      if (!finalizing) unregister()
      return { recoveryPath: recoveryPath(), failure: failure ? errorMessage(failure.error) : null }
    },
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
