import { statfs } from 'node:fs/promises'

/** What this user may still write below a folder. Endless where the file system can't tell. */
export async function freeBytes(directory: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(directory)
  return blocks > 0 ? bavail * bsize : Infinity
}
