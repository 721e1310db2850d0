import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'

/** The oldest Chromium whose pages, windows and screens behave as the studio needs. */
const OLDEST_VERSION = 140

// On Ubuntu the last one only starts a snap.
const NAMES = ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser']

function runnable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The program itself where it is known: Debian's start script adds switches and extensions of its own. */
const DEBIAN_PROGRAM = '/usr/lib/chromium/chromium'

export function findChromium(searchPath = process.env['PATH'] ?? '', known = DEBIAN_PROGRAM): string {
  // A browser that comes as a snap can't reach the studio's folders.
  const folders = searchPath.split(delimiter).filter((folder) => folder !== '' && !folder.startsWith('/snap/'))
  const candidates = [known, ...NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))]
  const found = candidates.find(runnable)
  if (found === undefined) {
    throw codedError('BROWSER_MISSING', 'Chromium is not installed. The studio shows its windows with it: install "chromium".')
  }
  return found
}

/** @param product What the browser says of itself: "Chrome/156.0.8078.159". */
export function requireRecentChromium(product: string): void {
  const version = Number(/\/(\d+)\./.exec(product)?.[1] ?? Number.NaN)
  if (version >= OLDEST_VERSION) return
  throw codedError(
    'BROWSER_TOO_OLD',
    `The installed Chromium is too old for the studio (${product}). Version ${OLDEST_VERSION} or newer is needed.`,
  )
}
