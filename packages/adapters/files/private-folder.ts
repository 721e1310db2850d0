import { chmod, lstat, mkdir } from 'node:fs/promises'
import { codedError } from '#contracts/core/coded-error.ts'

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
