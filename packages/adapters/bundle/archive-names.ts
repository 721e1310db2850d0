import { isSafeRelativePath } from '#contracts/project/project-source-uri.ts'
import { assetName } from '../project/asset-name.ts'

export const MANIFEST_ENTRY = 'manifest.json'
export const ASSET_FOLDER = 'assets/'
export const MAX_ENTRIES = 100_000

// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/

/** Whether a file of this name, read against the unpack folder, stays among its media. */
export function isAssetEntry(name: string): boolean {
  return name.startsWith(ASSET_FOLDER) && !name.includes('\\') && !CONTROL_CHARACTER.test(name) && isSafeRelativePath(name)
}

/**
 * Remembers the names of an archive. `claim` answers false when a name can't be unpacked beside those before it: the same
 * name twice, or a file where another entry needs a folder.
 */
export function createEntryNames() {
  /** Each file and folder by its name, those of folders with a slash at the end. */
  const places = new Map<string, string>()

  function takePlace(place: string): boolean {
    const key = place.replace(/\/$/, '')
    const taken = places.get(key)
    places.set(key, taken ?? place)
    return taken === undefined || (taken === place && place.endsWith('/'))
  }

  return Object.freeze({
    claim(name: string): boolean {
      for (let slash = name.indexOf('/'); slash >= 0; slash = name.indexOf('/', slash + 1))
        if (!takePlace(name.slice(0, slash + 1))) return false
      return name.endsWith('/') || takePlace(name)
    },
  })
}

/** Two names with the same key can't lie in one folder on every file system. */
const nameKey = (name: string) => name.normalize('NFC').toLowerCase()

/** Gives each file of one folder the name under which every operating system can unpack it: nearly always its own. */
export function createFolderNames() {
  const taken = new Set<string>()
  return (path: string): string => {
    let name = assetName(path)
    while (taken.has(nameKey(name))) name = `_${name}`
    taken.add(nameKey(name))
    return name
  }
}
