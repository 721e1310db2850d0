import { constants } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import { errorCode } from '#contracts/core/coded-error.ts'
import { isText, ownField } from '#contracts/core/shape.ts'
import { replaceFile } from '../files/private-files.ts'
import { isRecordingContainer, type RecordingContainer } from './recording-names.ts'

/** What the operator had chosen for a recording. It lies beside the spool, for the case that nobody is left to finish it. */
export interface SpoolNotes {
  readonly container: RecordingContainer
  readonly audioBitrateKbps: number
  readonly recordedAt: string
}

const MAX_NOTES_BYTES = 4096

/** Spools that this process writes or finishes: nobody may take them for abandoned ones. */
const spoolsInUse = new Set<string>()
export const isSpoolInUse = (path: string): boolean => spoolsInUse.has(path)

const notesPath = (spool: string) => `${spool}.json`
const nameOf = (error: unknown) => errorCode(error) ?? (error as Error).name

/** Keeps a spool for its writer until the answer is called. A recording goes on without its notes if it has to. */
export async function registerRecordingSpool(spool: string, notes: SpoolNotes): Promise<() => void> {
  spoolsInUse.add(spool)
  try {
    await replaceFile(notesPath(spool), JSON.stringify({ version: 1, ...notes }))
  } catch (error) {
    console.warn('[LYR2 RECORD RECOVERY METADATA]', nameOf(error))
  }
  return () => void spoolsInUse.delete(spool)
}

export async function removeRecordingSpoolMetadata(spool: string): Promise<void> {
  try {
    await rm(notesPath(spool), { force: true })
  } catch (error) {
    console.warn('[LYR2 RECORD RECOVERY METADATA CLEANUP]', nameOf(error))
  }
}

/** The beginning of a regular file; nothing of any other. Never follows a link. */
export async function readFileStart(path: string, bytes: number) {
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    const stats = await file.stat()
    if (!stats.isFile()) return undefined
    const { buffer, bytesRead } = await file.read(Buffer.alloc(bytes), 0, bytes, 0)
    return { stats, start: buffer.subarray(0, bytesRead) }
  } finally {
    await file.close()
  }
}

/** As far as they can be read and make sense. */
export async function readSpoolNotes(spool: string): Promise<Partial<SpoolNotes>> {
  try {
    const file = await readFileStart(notesPath(spool), MAX_NOTES_BYTES)
    if (!file || file.stats.size > MAX_NOTES_BYTES) return {}
    const notes: unknown = JSON.parse(file.start.toString())
    if (ownField(notes, 'version') !== 1) return {}
    const container = ownField(notes, 'container')
    const audioBitrateKbps = ownField(notes, 'audioBitrateKbps')
    const recordedAt = ownField(notes, 'recordedAt')
    return {
      ...(isRecordingContainer(container) && { container }),
      ...(typeof audioBitrateKbps === 'number' && { audioBitrateKbps }),
      ...(isText(recordedAt) && !Number.isNaN(Date.parse(recordedAt)) && { recordedAt }),
    }
  } catch {
    return {}
  }
}
