import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startOffice } from './office-process.ts'
import { requireOffice } from './office-program.ts'
import { writeTestDeck } from './test-deck.ts'

const FILM_BYTES = 12_000_000
const folder = mkdtempSync(join(tmpdir(), 'small-disk-'))
// Only a superuser may make a disk small.
const isMounted = process.getuid?.() === 0 && spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=20m', 'tmpfs', folder]).status === 0
afterAll(() => {
  vi.unstubAllEnvs()
  if (isMounted) spawnSync('umount', [folder])
  rmSync(folder, { recursive: true })
})

test.runIf(isMounted)('a film of a deck is whole also where the disk has no room for a second copy of it', async () => {
  const path = `${folder}.pptx`
  const entries = { 'ppt/media/film.webm': randomBytes(FILM_BYTES) }
  await writeTestDeck(path, { slides: [{ film: '../media/film.webm' }, { cell: 'Changed for the office' }], entries })
  vi.stubEnv('TMPDIR', folder)
  const office = await startOffice({ office: await requireOffice() })
  try {
    await office.ask('open', { path }, { limitMs: 60_000 })
    const files = await readdir(folder, { recursive: true })
    const sizes = await Promise.all(files.map(async (name) => (await stat(join(folder, name))).size))
    expect(Math.max(...sizes)).toBe(FILM_BYTES)
  } finally {
    await office.end()
    rmSync(path)
  }
})
