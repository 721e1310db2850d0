import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { chmod, open, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import { isRunning } from './work-folder.ts'

/** What file systems answer that cannot flush a folder. The file itself is safe by then. */
const CANNOT_FLUSH_FOLDERS = new Set(['EINVAL', 'ENOTSUP', 'EBADF', 'EISDIR', 'EPERM', 'EACCES'])

/** What file systems answer whose files have no rights of their own. */
const HAS_NO_RIGHTS = new Set(['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'])

/** Lets only its owner read a file, where the file system knows such a thing. */
export async function makePrivate(path: string): Promise<void> {
  try {
    await chmod(path, 0o600)
  } catch (error) {
    if (!HAS_NO_RIGHTS.has(errorCode(error) ?? '')) throw error
  }
}

/**
 * A free hidden name beside `path`: on the same file system, so that a rename replaces `path` in one step. Only the
 * beginning of the name is taken over, because a long one would become too long for the file system.
 */
export const hiddenSibling = (path: string): string =>
  join(dirname(path), `.${basename(path).slice(0, 40)}.${process.pid}.${randomUUID()}.tmp`)

/** Removes what processes of this machine left beside `path` when they were killed. */
export async function removeAbandonedSiblings(path: string): Promise<void> {
  const beginning = `.${basename(path).slice(0, 40)}.`
  for (const name of await readdir(dirname(path))) {
    const pid = name.startsWith(beginning) ? Number(/\.(\d+)\.[\da-f-]{36}\.tmp$/.exec(name)?.[1] ?? 0) : 0
    if (pid > 0 && !isRunning(pid)) await rm(join(dirname(path), name), { force: true })
  }
}

/** Creates a file that only its owner may read and returns once its content is on the disk. Never writes over a file. */
export async function writeNewFile(path: string, content: string | Uint8Array): Promise<void> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Makes a file written by other means safe against a power cut. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Makes the names in a folder safe against a power cut, where the file system can. */
export async function flushFolder(path: string): Promise<void> {
  try {
    await flushFile(path)
  } catch (error) {
    if (!CANNOT_FLUSH_FOLDERS.has(errorCode(error) ?? '')) throw error
  }
}

/**
 * Puts new content in the place of `path` in one step: a reader, or a crash, meets the old file or the new one, never half.
 * The caller flushes the folder afterwards, because by then the file counts as replaced whatever the flush says.
 */
export async function swapFile(path: string, content: string | Uint8Array, beforeSwap?: () => Promise<void>): Promise<void> {
  const temporary = hiddenSibling(path)
  try {
    await writeNewFile(temporary, content)
    await beforeSwap?.()
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** Replaces a private file and returns once the replacement survives a power cut. */
export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  await swapFile(path, content)
  await flushFolder(dirname(path))
}

/** Replaces a small private settings file before it returns. Blocks the thread: for files of a few kilobytes only. */
export function writeAtomicPrivateJson({ filePath, value }: { readonly filePath: string; readonly value: unknown }): void {
  const folder = dirname(filePath)
  mkdirSync(folder, { recursive: true })
  const temporary = hiddenSibling(filePath)
  try {
    writeFileSync(temporary, JSON.stringify(value), { flag: 'wx', mode: 0o600, flush: true })
    renameSync(temporary, filePath)
  } finally {
    rmSync(temporary, { force: true })
  }
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } catch (error) {
    if (!CANNOT_FLUSH_FOLDERS.has(errorCode(error) ?? '')) throw error
  } finally {
    closeSync(handle)
  }
}
