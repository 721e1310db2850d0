import { access, constants } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'
import { patiently } from '#application/core/patiently.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isListOf, isOneOf, isText } from '#contracts/core/shape.ts'
import { AUDIO_EXTENSIONS, fileExtension } from '#contracts/material/file-extensions.ts'
import { MOST_CHOSEN_PATHS, type PlayerFileAvailability, type PlayerFileSelection } from '#contracts/player/player-files.ts'
import { naturalOrder } from '#domain/media/natural-order.ts'
import { isLeftover, lookAt, passOverClosed } from '../files/media-files.ts'
import { askPlace, withinReach } from '../files/within-reach.ts'

/** Counted over all folders of one selection: somebody may have chosen a whole disk. */
const MOST_ENTRIES = 20_000
const MOST_TRACKS = 20_000
const AT_ONCE = 16

const isAbsolutePath = (value: unknown): value is string => isText(value) && isAbsolute(value)
const isPlayable = (path: string) => isOneOf(AUDIO_EXTENSIONS)(fileExtension(path))

/** The music in what the operator chose or dropped, folder by folder. What can't be read stands among the rest with its reason. */
export async function resolvePlayerFileSelections(paths: unknown): Promise<readonly PlayerFileSelection[]> {
  if (!Array.isArray(paths) || paths.length > MOST_CHOSEN_PATHS) throw new Error('PLAYER_SELECTION_INVALID')
  if (!isListOf(isAbsolutePath)(paths)) throw new Error('PLAYER_PATH_INVALID')
  const found: PlayerFileSelection[] = []
  let entryCount = 0

  async function scan(folder: string): Promise<void> {
    const all = await askPlace(folder, () => readdir(folder, { withFileTypes: true }))
    const entries = all.filter(({ name }) => !isLeftover(name))
    entryCount += entries.length
    if (entryCount > MOST_ENTRIES) throw new Error('В папке слишком много файлов. Выберите папку с музыкой.')
    entries.sort((one, other) => naturalOrder(one.name, other.name))
    const files = entries.filter((entry) => entry.isFile() && isPlayable(entry.name)).map(({ name }) => join(folder, name))
    if (files.length > 0) found.push({ kind: 'folder', name: basename(folder), location: folder, files })
    for (const entry of entries) if (entry.isDirectory()) await scan(join(folder, entry.name)).catch(passOverClosed)
  }

  for (const location of new Set(paths)) {
    try {
      const status = await patiently(() => lookAt(location))
      if (status.isDirectory()) await scan(location)
      else if (status.isFile() && isPlayable(location)) found.push({ kind: 'file', location })
    } catch (error) {
      found.push({ kind: 'error', location, message: errorMessage(error) })
    }
  }
  return found
}

const accessible = promisify(access)

export async function isReadableFile(path: string): Promise<boolean> {
  try {
    if (!(await lookAt(path)).isFile()) return false
    await withinReach(path, () => accessible(path, constants.R_OK))
    return true
  } catch {
    return false
  }
}

async function filesIn(folder: string): Promise<readonly string[]> {
  try {
    const entries = await withinReach(folder, () => readdir(folder, { withFileTypes: true }))
    return entries.filter((entry) => entry.isFile()).map(({ name }) => join(folder, name))
  } catch {
    return []
  }
}

/**
 * Tells which files can be read now. It is asked every two seconds about every song there is: what could be read once is there
 * as long as its folder lists it.
 */
export function createPlayerFileAvailability() {
  let readable: ReadonlySet<string> = new Set()

  async function listed(paths: readonly string[]): Promise<ReadonlySet<string>> {
    const folders = new Set(paths.filter((path) => readable.has(path)).map(dirname))
    return new Set((await Promise.all([...folders].map(filesIn))).flat())
  }

  return async (paths: unknown): Promise<readonly PlayerFileAvailability[]> => {
    if (!isListOf(isAbsolutePath)(paths) || paths.length > MOST_TRACKS) throw new Error('PLAYER_AVAILABILITY_PATHS_INVALID')
    const distinct = [...new Set(paths)]
    const present = await listed(distinct)
    const found = new Set(distinct.filter((path) => readable.has(path) && present.has(path)))
    const unknown = distinct.filter((path) => !found.has(path))
    for (let first = 0; first < unknown.length; first += AT_ONCE) {
      const batch = unknown.slice(first, first + AT_ONCE)
      const exist = await Promise.all(batch.map(isReadableFile))
      for (const [index, path] of batch.entries()) if (exist[index] === true) found.add(path)
    }
    readable = found
    return distinct.map((location) => ({ location, exists: found.has(location) }))
  }
}
