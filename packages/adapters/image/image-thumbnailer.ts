import { execFile } from 'node:child_process'
import { readFile, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { whileHeard } from '../files/within-reach.ts'
import { createWorkFolder } from '../files/work-folder.ts'
import { limitWork } from './limit-work.ts'
import { THUMBNAIL } from './thumbnail-size.ts'
import type { ImageDimensions } from './image-header-dimensions.ts'
import type { ThumbnailProcesses } from './thumbnail-processes.ts'

/** Begins the names of the folders in which pictures are converted. */
export const IMAGE_WORK_FOLDERS = 'lyr2-image-'
export const MAX_DECODED_BYTES = 512 * 1024 * 1024
/** What a decoder may map in all: a few copies of the largest picture, however the file lies about its size. */
export const MAX_PROCESS_BYTES = 4 * MAX_DECODED_BYTES
const MAX_OUTPUT_BYTES = 1024 * 1024

export interface ImageToolOptions {
  readonly cwd: string
  readonly signal: AbortSignal
  readonly env: NodeJS.ProcessEnv
}

/** Runs a tool to its end and answers what it printed. */
export type RunImageTool = (command: string, args: readonly string[], options: ImageToolOptions) => Promise<string>

export interface ImageThumbnailerOptions {
  /** Read all pictures but those that need a tool. */
  readonly processes: ThumbnailProcesses
  readonly maxConcurrent?: number
  readonly run?: RunImageTool
}

export interface RenderedImage extends ImageDimensions {
  readonly thumbnailUrl: string
  /** The converted picture, when one was asked for; it lives until `dispose`. */
  readonly converted?: { readonly runtimeLocation: string; dispose(): Promise<void> }
}

const execute = promisify(execFile)

/** Behind the studio's own work, in a process of its own: a file made to crash or to swell a decoder harms only that. */
const runBounded: RunImageTool = async (command, args, options) => {
  const bounded = ['-n', '10', 'prlimit', `--as=${MAX_PROCESS_BYTES}`, command, ...args]
  const running = execute('nice', bounded, { ...options, maxBuffer: MAX_OUTPUT_BYTES, killSignal: 'SIGKILL' })
  const endLimit = limitWork(running.child)
  return running.then(({ stdout }) => stdout).finally(endLimit)
}

const pngAddress = (base64: string) => `data:image/png;base64,${base64}`
const memoryLimit = () => codedError('IMAGE_MEMORY_LIMIT', 'Изображению требуется слишком много памяти.')

/** Decodes pictures, a few at a time: their size as shown, a small PNG, and a PNG copy of what pages can't read. */
export function createImageThumbnailer({ processes, maxConcurrent = 2, run = runBounded }: ImageThumbnailerOptions) {
  const places = Math.min(4, Math.max(1, Math.trunc(maxConcurrent) || 2))
  const waiting: (() => void)[] = []
  const requests = new Set<Promise<unknown>>()
  const keptFolders = new Set<string>()
  const closing = new AbortController()
  let busy = 0

  /** First come, first served. Whoever ends hands his place to the next. */
  async function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    if (busy < places) busy += 1
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await task()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else busy -= 1
    }
  }

  function prepare(
    path: string,
    { maxDecodedBytes = MAX_DECODED_BYTES, normalize = false }: { maxDecodedBytes?: number; normalize?: boolean } = {},
  ): Promise<RenderedImage> {
    const request = inTurn(async () => {
      try {
        closing.signal.throwIfAborted()
        const isPlain = !normalize && fileExtension(path) !== 'bmp'
        // A process that asks a silent share can't even be ended: the next picture must not wait for its place.
        return await whileHeard(path, async (silence) => {
          const signal = AbortSignal.any([closing.signal, silence])
          const drawn = isPlain ? await draw(path, maxDecodedBytes, signal) : undefined
          return drawn ?? (await render(path, maxDecodedBytes, normalize || isPlain, signal))
        })
      } catch (error) {
        throw describe(error)
      }
    })
    const settled: Promise<unknown> = request.catch(() => {}).finally(() => requests.delete(settled))
    requests.add(settled)
    return request
  }

  /** Nothing when pages can't show the file as it is. */
  async function draw(path: string, maxDecodedBytes: number, signal: AbortSignal): Promise<RenderedImage | undefined> {
    const { width, height, thumbnail, needsCopy } = await processes.draw({ path, maxPixels: maxDecodedBytes / 4 }, signal)
    if (needsCopy) return undefined
    if (!thumbnail) throw memoryLimit()
    return { width, height, thumbnailUrl: pngAddress(Buffer.from(thumbnail).toString('base64')) }
  }

  /** For the formats that only the tools of the system read. */
  async function render(path: string, maxDecodedBytes: number, normalize: boolean, signal: AbortSignal): Promise<RenderedImage> {
    const folder = await createWorkFolder(IMAGE_WORK_FOLDERS)
    keptFolders.add(folder)
    let keep = false
    try {
      // The tools read brackets and colons in a name as instructions: they only ever see this one.
      await symlink(path, join(folder, 'source'))
      const env = toolEnvironment(path)
      const tool = (command: string, ...args: string[]) => run(command, args, { cwd: folder, signal, env })

      const header = await tool('vipsheader', '-a', 'source')
      const size = shownSize(header)
      if (size.width * size.height * 4 > maxDecodedBytes) throw memoryLimit()
      if (normalize) {
        const isForPrint = /^interpretation: cmyk$/m.test(header)
        if (isForPrint) await tool('vips', 'colourspace', 'source[fail_on=error]', 'screen.png[compression=1]', 'srgb')
        const picture = isForPrint ? 'screen.png' : 'source[fail_on=error]'
        await tool('vips', 'autorot', picture, 'frame.png[compression=1,filter=up]')
        await rm(join(folder, 'screen.png'), { force: true })
      }
      const limits = [`${THUMBNAIL.width}`, '--height', `${THUMBNAIL.height}`, '--size', 'down', '--fail-on', 'error']
      const input = normalize ? 'frame.png' : 'source'
      await tool('vips', 'thumbnail', input, 'thumbnail.png[strip]', ...limits)
      const thumbnail = await readFile(join(folder, 'thumbnail.png'), 'base64')
      closing.signal.throwIfAborted()

      const image = { ...size, thumbnailUrl: pngAddress(thumbnail) }
      if (!normalize) return image
      await rm(join(folder, 'thumbnail.png'))
      keep = true
      const converted = { runtimeLocation: join(folder, 'frame.png'), dispose: () => removeFolder(folder) }
      return { ...image, converted }
    } finally {
      if (!keep) await removeFolder(folder)
    }
  }

  function describe(error: unknown): Error {
    if (closing.signal.aborted) return codedError('IMAGE_PREPARATION_CANCELLED', 'Подготовка изображения отменена.')
    if (isFileSilence(error)) return error
    const { code, stderr = '' } = error as { code?: unknown; stderr?: string }
    if (code === 'IMAGE_DECODER_MISSING') return error as Error
    if (code === 'IMAGE_MEMORY_LIMIT' || `${errorMessage(error)} ${stderr}`.includes('out of memory')) return memoryLimit()
    // What "prlimit" answers for a program that is not there.
    if (code === 127) return codedError('IMAGE_DECODER_MISSING', 'Не установлена программа обработки изображений «vips».')
    return codedError('IMAGE_DECODE_CORRUPT', 'Не удалось подготовить изображение.', { cause: error })
  }

  /** A folder that can't be removed now is tried again at the end. */
  async function removeFolder(folder: string): Promise<void> {
    try {
      await rm(folder, { recursive: true, force: true })
      keptFolders.delete(folder)
    } catch (error) {
      console.error('[LYR2 IMAGE CLEANUP FAILED]', errorMessage(error))
    }
  }

  async function dispose(): Promise<void> {
    closing.abort()
    processes.dispose()
    await Promise.all(requests)
    await Promise.all([...keptFolders].map(removeFolder))
  }

  return Object.freeze({
    prepare,
    dispose,
    diagnostics: () => ({ activeProcesses: busy, pendingProcesses: waiting.length }),
  })
}

export type ImageThumbnailer = ReturnType<typeof createImageThumbnailer>

/**
 * One thread a picture, so that a machine with many cores needs no more address space than another. Formats that nobody
 * hardened against hostile files stay shut; only bitmaps are read by a library that counts among them.
 */
function toolEnvironment(path: string): NodeJS.ProcessEnv {
  const shut = fileExtension(path) === 'bmp' ? {} : { VIPS_BLOCK_UNTRUSTED: '1' }
  return { ...process.env, VIPS_CONCURRENCY: '1', OMP_NUM_THREADS: '1', MALLOC_ARENA_MAX: '1', ...shut }
}

/** Cameras store a photo as the sensor lay and note how to turn it; from 5 on that swaps the sides. */
function shownSize(header: string): ImageDimensions {
  const read = (name: string) => Number(new RegExp(`^${name}: (\\d+)$`, 'm').exec(header)?.[1] ?? 0)
  const [width, height] = [read('width'), read('height')]
  if (!(width > 0 && height > 0)) throw new Error('The picture has no size')
  return read('orientation') >= 5 ? { width: height, height: width } : { width, height }
}
