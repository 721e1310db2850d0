import { randomUUID } from 'node:crypto'
import { rm, stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { createOnce } from '#application/core/once.ts'
import { createWorkFolder } from '../files/work-folder.ts'
import { preparationCancelled, type RunMediaTool } from '../media/bounded-video-process-runner.ts'
import { identifyFile } from './file-identity.ts'
import type { WorkEpoch } from './work-epoch.ts'

const TIMEOUT_MS = 30 * 60 * 1000
const SPARE_BYTES = 64 * 1024 * 1024

/** What the names of the folders for copies begin with. */
export const TRANSPORT_WORK_FOLDERS = 'lyr2-transport-'

export const isTransportStream = (path: string): boolean => ['ts', 'mts', 'm2ts'].includes(fileExtension(path))

/** Whether a seek in the file is sure to land at the frame asked for. AVI knows the order of its frames, but not their times. */
export const hasFrameIndex = (path: string): boolean =>
  !isTransportStream(path) && !['mpg', 'mpeg', 'flv', 'avi'].includes(fileExtension(path))

/**
 * Transport streams have no index to seek by. They are copied once into a container that has one; where that is
 * impossible the file plays as it is.
 */
export function createTransportStreamRemuxer({ run, epoch }: { readonly run: RunMediaTool; readonly epoch: WorkEpoch }) {
  const finished = new Map<string, string>()
  const pending = new Map<string, Promise<string>>()
  const folder = createOnce(() => createWorkFolder(TRANSPORT_WORK_FOLDERS))

  const copyOf = (path: string): string | undefined =>
    [...finished].findLast(([key]) => (JSON.parse(key) as readonly unknown[])[0] === path)?.[1]

  async function remux(path: string): Promise<string> {
    const isStale = epoch.begin()
    const found = await identifyFile(path).catch((error: unknown) => {
      // Whoever shows the stream while its share is silent has its copy.
      const copy = isFileSilence(error) && copyOf(path)
      if (copy) return copy
      throw error
    })
    if (isStale()) throw preparationCancelled()
    if (typeof found === 'string') return found
    const { key, size } = found
    // Work that was cancelled may still be ending: it is not for those who ask afterwards.
    const workKey = epoch.current() + key
    const known = finished.get(key) ?? pending.get(workKey)
    if (known !== undefined) return known

    const work = convert(path, size, isStale)
    pending.set(workKey, work)
    try {
      const location = await work
      if (location !== path) finished.set(key, location)
      return location
    } finally {
      pending.delete(workKey)
    }
  }

  async function convert(path: string, size: number, isStale: () => boolean): Promise<string> {
    const directory = await folder.run()
    const output = join(directory, `${randomUUID()}.mkv`)
    const { bavail, bsize } = await statfs(directory)
    if (isStale()) throw preparationCancelled()
    if (bavail * bsize < size + SPARE_BYTES) return path
    try {
      const input = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-fflags', '+genpts', '-i', path]
      const copy = ['-map', '0:v:0', '-map', '0:a?', '-c', 'copy', '-avoid_negative_ts', 'make_zero', '-y', output]
      await run('ffmpeg', [...input, ...copy], { timeoutMs: TIMEOUT_MS })
      if (isStale()) throw preparationCancelled()
      if ((await stat(output)).size === 0) throw new Error('Подготовленный контейнер пуст.')
      return output
    } catch (error) {
      await rm(output, { force: true })
      if (errorCode(error) === 'VIDEO_PROCESS_FAILED') return path
      throw error
    }
  }

  /** The copy of a stream serves also when the stream itself lies somewhere else. */
  async function relocate(from: string, to: string): Promise<void> {
    const copy = copyOf(from)
    if (copy !== undefined) finished.set((await identifyFile(to)).key, copy)
  }

  async function dispose(): Promise<void> {
    await Promise.allSettled(pending.values())
    finished.clear()
    const made = await folder.result()
    if (made !== undefined) await rm(made, { recursive: true, force: true })
  }

  return Object.freeze({ remux, relocate, dispose })
}
