import { exec } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { errorCode } from '#contracts/core/coded-error.ts'

/** A private folder for files that live as long as this process. Its name says whose it is. */
export const createWorkFolder = (prefix: string): Promise<string> => mkdtemp(join(tmpdir(), `${prefix}${process.pid}-`))

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return errorCode(error) !== 'ESRCH'
  }
}

/** Removes the work folders of processes that were killed before they could do so. */
export async function removeAbandonedWorkFolders(prefix: string): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const pid = name.startsWith(prefix) ? Number(/^\d+(?=-)/.exec(name.slice(prefix.length))?.[0] ?? 0) : 0
    // What belongs to another user stays; that is for him to remove.
    if (pid > 0 && !isRunning(pid)) await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
}

/**
 * Systems clear the temporary folder of what nobody has used for some days, also under a studio that runs for weeks. This makes
 * all that belongs to studios count as used, but not as changed.
 */
export const renewTemporaryFiles = (): Promise<unknown> =>
  // Some of it may end meanwhile, and that of other users stays as it is.
  promisify(exec)('find lyr* -exec touch -ach {} +', { cwd: tmpdir() }).catch(() => undefined)
