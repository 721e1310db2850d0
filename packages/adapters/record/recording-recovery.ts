import { randomUUID } from 'node:crypto'
import type { Dirent, Stats } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { RecordingRecoveryItem, RecordingRecoveryRequest } from '#contracts/record/recording-recovery.ts'
import type { RecordProfile } from '#contracts/record/record-profile.ts'
import { flushFile, flushFolder, makePrivate } from '../files/private-files.ts'
import { moveToNewName } from '../files/move-to-new-name.ts'
import { watchGrowth } from '../files/watch-growth.ts'
import { askPlace } from '../files/within-reach.ts'
import { createBoundedVideoProcessRunner, type BoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { MATROSKA_APPLICATION, MATROSKA_HEVC_CODEC_ID } from '../media/timestamped-matroska-muxer.ts'
import { isRecordingContainer, recordingOfSpool, type RecordingContainer } from './recording-names.ts'
import { isSpoolInUse, readFileStart, readSpoolNotes, removeRecordingSpoolMetadata } from './recording-spools.ts'
import { isDiskFull, remuxArguments } from './timestamped-recording-file.ts'

export interface RecordingRecoveryOptions {
  /** Looked up at every use; empty where there is none. */
  readonly ffmpegPath: () => string
  readonly ffprobePath: () => string
  readonly processRunner?: Pick<BoundedVideoProcessRunner, 'run'>
  /** How recordings are made now: for those that say nothing themselves. */
  readonly getDefaults?: () => Promise<Pick<RecordProfile, 'container' | 'audioBitrateKbps'>>
  readonly logger?: Pick<Console, 'error'>
}

interface BrokenOffRecording extends RecordingRecoveryItem {
  readonly folder: string
  readonly spool: string
  readonly audioBitrateKbps: number
  readonly content: SpoolContent
}

interface SpoolContent {
  /** Another content is another recording. */
  readonly identity: string
  readonly isHevc: boolean
  readonly stats: Stats
}

const HEADER_BYTES = 256
const EBML = Buffer.from('1a45dfa3', 'hex')
const HEVC_TRACK = Buffer.concat([Buffer.of(0x86, 0x80 | MATROSKA_HEVC_CODEC_ID.length), Buffer.from(MATROSKA_HEVC_CODEC_ID)])
const RESTORED = ' — восстановлено-'
const LONGEST_REBUILD_MS = 1_800_000

const refuse = (code: string, message: string) => codedError(`RECORD_RECOVERY_${code}`, message)

/** Tells our own spools from other files, and one content from another. */
async function readSpool(path: string): Promise<SpoolContent | undefined> {
  const file = await readFileStart(path, HEADER_BYTES).catch(() => undefined)
  if (!file?.start.subarray(0, 4).equals(EBML) || !file.start.includes(MATROSKA_APPLICATION)) return undefined
  const { dev, ino, size, mtimeMs } = file.stats
  return { identity: [dev, ino, size, mtimeMs].join(), isHevc: file.start.includes(HEVC_TRACK), stats: file.stats }
}

/** Finds recordings that nobody finished, and makes whole files of them. What was recorded is deleted only after that. */
export function createRecordingRecovery({
  ffmpegPath,
  ffprobePath,
  processRunner,
  getDefaults,
  logger = console,
}: RecordingRecoveryOptions) {
  const ownRunner = processRunner ? undefined : createBoundedVideoProcessRunner({ concurrency: 1, maxQueued: 2 })
  const { run } = processRunner ?? ownRunner ?? createBoundedVideoProcessRunner()
  const closing = new AbortController()
  const { signal } = closing
  let found = new Map<string, BrokenOffRecording>()
  let listings = 0
  let recovering: Promise<unknown> | undefined

  async function isPlayable(path: string): Promise<boolean> {
    const frames = ['-select_streams', 'v:0', '-read_intervals', '%+1', '-show_entries', 'frame=key_frame', '-of', 'json']
    const limits = { signal, capture: true, maxBytes: 128 * 1024, timeoutMs: 10_000 }
    const { stdout } = await run(ffprobePath(), ['-v', 'error', ...frames, path], limits)
    const shown = ownField(JSON.parse(stdout), 'frames')
    return Array.isArray(shown) && shown.some((frame) => ownField(frame, 'key_frame') === 1)
  }

  /* ------------------------------------------------------------ the list */

  async function isPublished(name: string, folder: string, entries: readonly Dirent[]): Promise<boolean> {
    const isWhole = (file: string) =>
      file === `${name}.mkv` || file === `${name}.mp4` || (file.startsWith(name + RESTORED) && /\.(?:mkv|mp4)$/.test(file))
    for (const entry of entries)
      if (entry.isFile() && isWhole(entry.name) && (await isPlayable(join(folder, entry.name)).catch(() => false))) return true
    return false
  }

  async function look(
    folder: string,
    entry: Dirent,
    entries: readonly Dirent[],
    defaults: Partial<Pick<RecordProfile, 'container' | 'audioBitrateKbps'>>,
  ): Promise<BrokenOffRecording | undefined> {
    const name = entry.isFile() ? recordingOfSpool(entry.name) : undefined
    const spool = join(folder, entry.name)
    if (name === undefined || isSpoolInUse(spool)) return undefined
    const notes = await readSpoolNotes(spool)
    const content = await readSpool(spool)
    if (!content || (await isPublished(name, folder, entries))) return undefined
    const { birthtimeMs, mtimeMs, size } = content.stats
    const known = [...found.values()].find((one) => one.spool === spool && one.content.identity === content.identity)
    const containers = [notes.container, defaults.container]
    const bitrates = [notes.audioBitrateKbps, defaults.audioBitrateKbps]
    return {
      id: known?.id ?? randomUUID(),
      name,
      recordedAt: notes.recordedAt ?? new Date(birthtimeMs || mtimeMs).toISOString(),
      bytes: size,
      container: containers.find(isRecordingContainer) ?? 'mkv',
      audioBitrateKbps: bitrates.find((rate) => rate !== undefined && rate >= 64 && rate <= 512) ?? 256,
      folder,
      spool,
      content,
    }
  }

  async function list(directories: readonly string[]): Promise<readonly RecordingRecoveryItem[]> {
    if (signal.aborted) return []
    const listing = ++listings
    const defaults = (await getDefaults?.().catch(() => undefined)) ?? {}
    async function lookInto(folder: string): Promise<readonly BrokenOffRecording[]> {
      const rows: BrokenOffRecording[] = []
      const entries = await readdir(folder, { withFileTypes: true })
      for (const entry of entries) {
        const row = await look(folder, entry, entries, defaults).catch(() => undefined)
        if (row) rows.push(row)
      }
      return rows
    }
    const folders = [...new Set(directories.filter(Boolean).map((path) => resolve(path)))]
    // A folder that is gone, or on a disk that says nothing, hides no recording of the others.
    const rows = (await Promise.all(folders.map((folder) => askPlace(folder, () => lookInto(folder)).catch(() => [])))).flat()
    if (listing !== listings || signal.aborted) return []
    found = new Map(rows.map((row) => [row.id, row]))
    return rows
      .toSorted((a, b) => (a.recordedAt < b.recordedAt ? 1 : -1))
      .map(({ id, name, recordedAt, bytes, container }) => Object.freeze({ id, name, recordedAt, bytes, container }))
  }

  /* ------------------------------------------------------------ one recording */

  async function assertUnchanged({ spool, content }: BrokenOffRecording): Promise<void> {
    const now = isSpoolInUse(spool) ? undefined : await readSpool(spool)
    if (now?.identity !== content.identity) throw refuse('CHANGED', 'Файл записи изменился. Обновите список и повторите.')
  }

  /** Under the recording's own name, or beside whatever has it. */
  async function publish(rebuilt: string, { folder, name }: BrokenOffRecording, container: RecordingContainer): Promise<string> {
    const own = join(folder, `${name}.${container}`)
    try {
      await moveToNewName(rebuilt, own)
      return own
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
      const other = join(folder, `${name}${RESTORED}${randomUUID()}.${container}`)
      await moveToNewName(rebuilt, other)
      return other
    }
  }

  /** Halves of files that were never finished, maybe for want of the room that they take themselves. */
  async function removeUnfinished({ folder, name }: BrokenOffRecording): Promise<void> {
    const halves = ['finalizing', 'recovering'].map((work) => `.${name}.${work}.`)
    for (const file of await readdir(folder))
      if (halves.some((half) => file.startsWith(half))) await rm(join(folder, file), { force: true })
  }

  async function removeSpool({ folder, spool }: BrokenOffRecording): Promise<void> {
    try {
      await rm(spool)
      await removeRecordingSpoolMetadata(spool)
      await flushFolder(folder)
    } catch (error) {
      logger.error('[LYR2 RECORD RECOVERY CLEANUP]', error)
    }
  }

  async function rebuild(row: BrokenOffRecording, container: RecordingContainer) {
    await assertUnchanged(row)
    await removeUnfinished(row)
    const { folder, name, spool, audioBitrateKbps, content } = row
    const rebuilt = join(folder, `.${name}.recovering.${randomUUID()}.${container}`)
    try {
      const input = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-fflags', '+discardcorrupt', '-copyts', '-i', spool]
      const profile = { container, audioBitrateKbps, videoCodec: content.isHevc ? ('hevc' as const) : undefined }
      const args = [...input, '-map', '0:v:0', '-map', '0:a:0?', ...remuxArguments(profile, rebuilt)]
      await run(ffmpegPath(), args, { signal, timeoutMs: LONGEST_REBUILD_MS, isGettingOn: watchGrowth(rebuilt) })
      if (!(await isPlayable(rebuilt))) throw refuse('NO_VIDEO', 'В записи не осталось читаемого видео.')
      signal.throwIfAborted()
      await assertUnchanged(row)
      await makePrivate(rebuilt)
      await flushFile(rebuilt)
      const path = await publish(rebuilt, row, container)
      await flushFolder(folder)
      found.delete(row.id)
      await removeSpool(row)
      return Object.freeze({ path, container })
    } finally {
      await rm(rebuilt, { force: true }).catch((error: unknown) =>
        logger.error('[LYR2 RECORD RECOVERY TEMP CLEANUP]', basename(rebuilt), error),
      )
    }
  }

  async function recover({ id, container: wanted }: RecordingRecoveryRequest) {
    if (signal.aborted || recovering) throw refuse('BUSY', 'Восстановление записи уже выполняется.')
    const row = found.get(id)
    if (!row) throw refuse('NOT_FOUND', 'Аварийная запись больше недоступна.')
    const container = wanted ?? row.container
    if (!isRecordingContainer(container)) throw refuse('FORMAT', 'Выберите MP4 или MKV.')
    if (!ffmpegPath() || !ffprobePath()) throw refuse('UNAVAILABLE', 'Модуль восстановления записи недоступен.')
    const work = rebuild(row, container)
    recovering = work
    try {
      return await work
    } catch (cause) {
      logger.error('[LYR2 RECORD RECOVERY FAILED]', cause)
      if (errorCode(cause)?.startsWith('RECORD_RECOVERY_')) throw cause
      if (isDiskFull(cause))
        throw refuse(
          'DISK_FULL',
          'На диске закончилось место. Освободите его и восстановите запись снова: исходный файл сохранён.',
        )
      const message = 'Не удалось восстановить запись. Исходный файл сохранён.'
      throw codedError('RECORD_RECOVERY_FAILED', message, { cause })
    } finally {
      recovering = undefined
    }
  }

  return Object.freeze({
    list,
    recover,
    async dispose(): Promise<void> {
      closing.abort()
      await ownRunner?.dispose()
      await Promise.allSettled([recovering])
      found.clear()
    },
  })
}

export type RecordingRecovery = ReturnType<typeof createRecordingRecovery>
