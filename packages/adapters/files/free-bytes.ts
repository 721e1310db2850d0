import { statfs } from 'node:fs/promises'

/** What this user may still write below a folder. */
export async function freeBytes(directory: string): Promise<number> {
  const { bavail, bsize } = await statfs(directory)
  return bavail * bsize
}
