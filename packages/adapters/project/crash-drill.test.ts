import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'esbuild'
import { expect, onTestFinished, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { resolveProjectFileUri } from './resolve-project-file-uri.ts'

/** CRASH_DRILL_KILLS=500 runs the long form. */
const KILLS = Number(process.env['CRASH_DRILL_KILLS'] ?? 20)
const LONGEST_LIFE_MS = 40

test(
  'a process killed while it saves loses nothing but the save in flight',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'crash-drill-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    const program = join(folder, 'saver.mjs')
    await build({
      entryPoints: [join(import.meta.dirname, 'crash-drill-saver.ts')],
      outfile: program,
      bundle: true,
      platform: 'node',
      format: 'esm',
    })

    const file = join(folder, 'show.lyrstudio2')
    for (let kill = 0; kill < KILLS; kill++) {
      const saved = await saveUntilKilled(program, folder)
      const project = await readWithFilms(file, folder)
      expect([saved, saved + 1]).toContain(project.revision)
      if (saved === 1) continue
      const previous = await readWithFilms(`${file}.previous`, folder)
      expect([project.revision - 1, project.revision]).toContain(previous.revision)
    }
    // Each of them saved at least once, and cleared away what those before had left. The last one may have been writing the
    // ".previous" copy, while its own half of the project waited.
    const halfWritten = (await readdir(folder)).filter((name) => name.endsWith('.tmp'))
    expect(halfWritten.length).toBeLessThanOrEqual(2)
  },
  180_000 + KILLS * 1000,
)

/** Answers the last revision that the process knew to be saved. */
async function saveUntilKilled(program: string, folder: string): Promise<number> {
  const saver = spawn(process.execPath, [program, folder], { stdio: ['ignore', 'pipe', 'inherit'] })
  let output = ''
  saver.stdout.on('data', (chunk: Buffer) => void (output += chunk.toString()))
  const closed = once(saver, 'close')
  await Promise.race([once(saver.stdout, 'data'), closed])
  await sleep(Math.random() * LONGEST_LIFE_MS)
  saver.kill('SIGKILL')
  expect(await closed).toEqual([null, 'SIGKILL'])
  return Number(output.trim().split('\n').at(-1))
}

/** Reads a project and every film that it refers to; each film is filled with the revision that brought it. */
async function readWithFilms(file: string, folder: string): Promise<ProjectDocument> {
  const project = validateProjectDocument(JSON.parse(await readFile(file, 'utf8')))
  for (const { id, source } of project.workspace.materials) {
    const film = await readFile(resolveProjectFileUri(source.uri, folder))
    expect(film.equals(Buffer.alloc(64 * 1024, Number(id)))).toBe(true)
  }
  return project
}
