import { chmod, lstat, mkdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'

/** Where a cache lies in the shared temporary folder. Each user of the machine has one: nobody can enter another's. */
export const temporaryCache = (name: string): string => join(tmpdir(), `${name}-${process.getuid?.()}`)

/**
 * Makes a folder that only this user can enter, or accepts the one that is there. In the shared temporary folder
 * anybody may have taken the name first: a link or somebody else's folder is refused.
 */
export async function openPrivateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 })
  const folder = await lstat(path)
  const user = process.getuid?.()
  if (!folder.isDirectory() || (user !== undefined && folder.uid !== user))
    throw codedError('PRIVATE_FOLDER_REFUSED', 'Папка кэша принадлежит другому пользователю.', { details: { path } })
  if (user !== undefined && (folder.mode & 0o777) !== 0o700) await chmod(path, 0o700)
}
