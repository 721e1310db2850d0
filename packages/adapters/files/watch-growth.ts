import { stat } from 'node:fs/promises'

/** Tells at each call whether somebody has written into a file since the one before. */
export function watchGrowth(path: string): () => Promise<boolean> {
  let before = ''
  return async () => {
    const { size, mtimeMs } = await stat(path)
    const now = `${size} ${mtimeMs}`
    const hasChanged = now !== before
    before = now
    return hasChanged
  }
}
