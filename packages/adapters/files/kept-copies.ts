import { readdir, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'

const DAY_MS = 24 * 60 * 60 * 1000
const KEPT_MS = 60 * DAY_MS

/** Removes from a folder of copies what nobody has wanted for two months. Whoever wants one again has it made anew. */
export async function clearUnwanted(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    if (Date.now() - (await stat(path)).mtimeMs > KEPT_MS) await rm(path, { recursive: true, force: true })
  }
}

/** Notes that somebody wants a copy. */
export async function noteWanted(path: string): Promise<void> {
  const now = new Date()
  if (now.getTime() - (await stat(path)).mtimeMs > DAY_MS) await utimes(path, now, now)
}
