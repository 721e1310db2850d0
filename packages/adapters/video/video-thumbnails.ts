import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'
import { withTemporaryFolder } from '../files/temporary-folder.ts'
import { identifyFile } from './file-identity.ts'
import { hasFrameIndex } from './transport-stream-remuxer.ts'
import type { WorkEpoch } from './work-epoch.ts'

export const THUMBNAIL_WORK_FOLDERS = 'lyr2-video-poster-'
const MAX_POSTER_BYTES = 512 * 1024
const MAX_MOTION_BYTES = 256 * 1024
const MAX_MOTION_CACHED = 40
const MAX_MOTION_PENDING = 24

export interface ThumbnailOptions {
  readonly signal?: AbortSignal
}

/** As large as it fits, in the shape in which the film is shown: its pixels need not be square. */
const within = (width: number, height: number) => `scale=min(${width}\\,${height}*dar):min(${height}\\,${width}/dar)`

/** A still picture of the file as a data address. */
export function renderPoster(run: RunMediaTool, path: string, { signal }: ThumbnailOptions = {}): Promise<string> {
  return withTemporaryFolder(THUMBNAIL_WORK_FOLDERS, async (folder) => {
    const poster = join(folder, 'poster.jpg')
    // Newer tools refuse to write the narrow colours of films into a JPEG file.
    const picture = ['-frames:v', '1', '-vf', within(480, 270), '-pix_fmt', 'yuvj420p', '-q:v', '3', '-an']
    async function render(...input: string[]): Promise<Buffer> {
      await run('ffmpeg', ['-nostdin', '-v', 'error', ...input, ...picture, '-y', poster], { signal, timeoutMs: 15_000 })
      return readFile(poster)
    }
    // The very first frame is often black. Without an index a seek may begin amidst frames that need earlier ones: there the
    // first are decoded and dropped.
    const source = ['-i', path]
    const seek = ['-ss', '0.1']
    const bytes = await render(...(hasFrameIndex(path) ? [...seek, ...source] : [...source, ...seek])).catch((error: unknown) => {
      // Nothing was written: the clip ends before that.
      if (errorCode(error) === 'ENOENT') return render(...source)
      throw error
    })
    if (bytes.length > MAX_POSTER_BYTES) throw new Error('Миниатюра видео слишком велика.')
    return `data:image/jpeg;base64,${bytes.toString('base64')}`
  })
}

/** Short moving pictures for the material cards. They are a nicety: when one can't be had now the answer is nothing. */
export function createMotionThumbnails({ run, epoch }: { readonly run: RunMediaTool; readonly epoch: WorkEpoch }) {
  const cache = new Map<string, Buffer>()
  const pending = new Map<string, Promise<Buffer | null>>()

  async function get(path: string, { signal }: ThumbnailOptions = {}): Promise<Buffer | null> {
    const isStale = epoch.begin()
    const isUnwanted = () => isStale() || signal?.aborted === true
    const { key } = await identifyFile(path)
    if (isUnwanted()) return null
    const workKey = epoch.current() + key
    const known = cache.get(key) ?? pending.get(workKey)
    if (known) return known
    if (pending.size >= MAX_MOTION_PENDING) return null

    const work = render(path, isUnwanted, signal)
    pending.set(workKey, work)
    try {
      const picture = await work
      if (picture) remember(key, picture)
      return picture
    } finally {
      pending.delete(workKey)
    }
  }

  function render(path: string, isUnwanted: () => boolean, signal?: AbortSignal): Promise<Buffer | null> {
    return withTemporaryFolder(THUMBNAIL_WORK_FOLDERS, async (folder) => {
      if (isUnwanted()) return null
      const preview = join(folder, 'preview.gif')
      const input = ['-nostdin', '-v', 'error', '-threads', '1', '-t', '3', '-i', path, '-map', '0:v:0', '-an', '-sn', '-dn']
      const scale = ['-filter_threads', '1', '-vf', `fps=2,${within(256, 144)}`]
      const args = [...input, ...scale, '-frames:v', '6', '-loop', '0', '-y', preview]
      await run('ffmpeg', args, { signal, timeoutMs: 12_000 })
      const bytes = await readFile(preview)
      return bytes.length === 0 || bytes.length > MAX_MOTION_BYTES || isUnwanted() ? null : bytes
    })
  }

  function remember(key: string, picture: Buffer): void {
    const [oldest] = cache.keys()
    if (oldest !== undefined && cache.size >= MAX_MOTION_CACHED) cache.delete(oldest)
    cache.set(key, picture)
  }

  async function dispose(): Promise<void> {
    await Promise.allSettled(pending.values())
    cache.clear()
  }

  return Object.freeze({ get, dispose })
}
