import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { Channels, Page } from '../shell.ts'
import { createPageFiles } from './page-files.ts'
import { MARK_PLACE } from './shared-file.ts'

afterEach(() => void vi.useRealTimers())

test('a browser that was started anew keeps its files, though they lie where those of the last one lay', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const storage = await mkdtemp(join(tmpdir(), 'page-'))
  const place = join(storage, 'File System', '00000000')
  const write = async (mark: string) => {
    await mkdir(dirname(place), { recursive: true })
    await writeFile(place, ' '.repeat(MARK_PLACE) + mark)
  }
  const page = { id: 1, storageFolder: () => storage, isDestroyed: () => false, on: () => () => {} } as Partial<Page> as Page
  let arrive = (_sender: object, _notice: object) => {}
  const { follow } = createPageFiles({ on: (_, heard) => ((arrive = heard as typeof arrive), () => {}) } as Pick<Channels, 'on'>)
  const opened = vi.fn<(path: string) => void>()

  await write('first')
  const end = follow(page, 'stage', opened)
  arrive({ page }, { mark: 'first', road: 'stage' })
  await expect.poll(() => opened.mock.calls.length).toBe(1)
  end()
  await rm(dirname(place), { recursive: true })
  await write('second')
  vi.runAllTimers()
  follow(page, 'stage', opened)
  arrive({ page }, { mark: 'second', road: 'stage' })
  await expect.poll(() => opened.mock.calls.length).toBe(2)
  expect(await readFile(opened.mock.lastCall?.[0] ?? '', 'latin1')).toContain('second')
  await rm(storage, { recursive: true })
})
