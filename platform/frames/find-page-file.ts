import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { MARK_PLACE } from './shared-file.ts'

/** The file of a page that has this mark. Nothing when there is none. */
export async function findPageFile(storageFolder: string, mark: string): Promise<string | undefined> {
  const entries = await readdir(join(storageFolder, 'File System'), { recursive: true, withFileTypes: true })
  for (const entry of entries) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    const file = await open(path).catch(() => undefined)
    if (!file) continue
    const found = Buffer.alloc(mark.length)
    await file.read(found, 0, found.length, MARK_PLACE).finally(() => file.close())
    if (found.toString() === mark) return path
  }
  return undefined
}
