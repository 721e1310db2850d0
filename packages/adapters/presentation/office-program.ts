import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'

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
  // It would take modules from where the studio was started: somebody's "re.py" there, and there were no slides.
  return run(python, ['-c', 'import uno'], { timeout: 10_000, cwd: '/' }).then(
    () => true,
    () => false,
  )
}

/** The office that draws and runs slide decks. Looks anew at every call: it may be installed while the studio runs. */
export async function requireOffice(): Promise<OfficeProgram> {
  const folders = (await officeFolders()).map((folder) => join(folder, 'program'))
  const installed = folders.filter((folder) => ['soffice.bin', IMPRESS].every((name) => existsSync(join(folder, name))))
  for (const folder of installed)
    // Packages of the publisher bring a Python of their own.
    for (const python of [join(folder, 'python'), '/usr/bin/python3'])
      if (existsSync(python) && (await canSteer(python))) return { program: join(folder, 'soffice.bin'), python }
  throw deckFaults.unavailable(installed.length > 0 ? 'Для презентаций установите пакет python3-uno.' : undefined)
}
