import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** LibreOffice as it is installed here. */
export interface OfficeProgram {
  readonly program: string
  /** A Python that can steer it. */
  readonly python: string
}

/** The part that knows slides: an office can be installed without it. */
const IMPRESS = 'libsdlo.so'

async function officeFolders(): Promise<readonly string[]> {
  const packed = (await readdir('/opt').catch(() => [])).filter((name) => name.startsWith('libreoffice'))
  const newestFirst = packed.toSorted((a, b) => b.localeCompare(a, 'en', { numeric: true }))
  return ['/usr/lib/libreoffice', '/usr/lib64/libreoffice', ...newestFirst.map((name) => join('/opt', name))]
}

async function canSteer(python: string): Promise<boolean> {
  return run(python, ['-c', 'import uno'], { timeout: 10_000 }).then(
    () => true,
    () => false,
  )
}

/** The office that draws and runs slide decks. Looks anew at every call: it may be installed while the studio runs. */
export async function findOffice(): Promise<OfficeProgram | undefined> {
  for (const folder of await officeFolders()) {
    const program = join(folder, 'program/soffice.bin')
    if (![program, join(folder, 'program', IMPRESS)].every(existsSync)) continue
    // Packages of the publisher bring a Python of their own.
    for (const python of [join(folder, 'program/python'), '/usr/bin/python3'])
      if (existsSync(python) && (await canSteer(python))) return { program, python }
  }
  return undefined
}
