import type { Stats } from 'node:fs'
import { resolve } from 'node:path'
import type { SavedFile } from '#ports/files/saved-file.ts'
import { lookAt } from './media-files.ts'

/** The file as a look at it has shown it. */
export function savedFile(location: string, { size, mtimeMs }: Pick<Stats, 'size' | 'mtimeMs'>): SavedFile {
  let place = resolve(location)
  /** Unknown after a move: there the same file has another time. */
  let savedAt: number | undefined = mtimeMs
  return {
    get place() {
      return place
    },
    relocate(to) {
      if (resolve(to) === place) return
      place = resolve(to)
      savedAt = undefined
    },
    async isOutdated() {
      // A file that can't be looked at now has not changed.
      const now = await lookAt(place).catch(() => ({ size, mtimeMs: savedAt }))
      savedAt ??= now.mtimeMs
      return now.size !== size || now.mtimeMs !== savedAt
    },
  }
}
