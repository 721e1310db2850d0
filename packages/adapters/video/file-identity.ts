import { lookAt } from '../files/media-files.ts'

/** Names one state of one file: a file written anew is another one. */
export async function identifyFile(path: string): Promise<{ readonly key: string; readonly size: number }> {
  const { size, mtimeMs } = await lookAt(path)
  return { key: JSON.stringify([path, size, mtimeMs]), size }
}
