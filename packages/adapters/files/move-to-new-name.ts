import { link, lstat, rename, rm } from 'node:fs/promises'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'

/** What file systems answer that have no second names for a file, such as those of memory sticks. */
const HAS_NO_LINKS = new Set(['EXDEV', 'ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EPERM'])

/** Gives a file its name and fails with "EEXIST" when there is one of that name: an existing file is never replaced. */
export async function moveToNewName(from: string, to: string): Promise<void> {
  try {
    await link(from, to)
  } catch (error) {
    if (!HAS_NO_LINKS.has(errorCode(error) ?? '')) throw error
    if (await exists(to)) throw codedError('EEXIST', `EEXIST: file already exists, '${to}'`, { cause: error })
    return rename(from, to)
  }
  await rm(from, { force: true })
}

async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path)
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}
