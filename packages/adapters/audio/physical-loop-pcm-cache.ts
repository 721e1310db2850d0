import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, open as openFile, readdir, rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { LOOP_PCM_CHANNELS, LOOP_PCM_MOST_FRAMES, LOOP_PCM_RATE, type LoopPcm } from '#contracts/audio/loop-pcm.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createOnce } from '#application/core/once.ts'
import { freeBytes } from '../files/free-bytes.ts'
import { lookAt } from '../files/media-files.ts'
import { createBoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { BOTH_SIDES } from './both-sides.ts'

export interface PhysicalLoopPcmCacheOptions {
  readonly directory: string
  readonly resolveBinary: (tool: string) => string
}

/** One version of a file, decoded once for all who play it. */
interface Entry {
  readonly key: string
  /** As long as it is being decoded, the most that there may be. */
  frames: number
  readonly reservedBytes: number
  /** A picture repeats with it. */
  readonly hasLength: boolean
  readonly ending: AbortController
  references: number
  file: string | undefined
  ready: Promise<void>
}

const RUN = 'loop-'
const FRAME_BYTES = LOOP_PCM_CHANNELS * 4
const SPARE_BYTES = 64 * 1024 * 1024
const DECODE_MS = 30 * 60 * 1000

/** Decodes the sound of loops into samples that can be played without a seam, as long as somebody plays them. */
export function createPhysicalLoopPcmCache({ directory, resolveBinary }: PhysicalLoopPcmCacheOptions) {
  const runner = createBoundedVideoProcessRunner({
    spawnProcess: (command, args, options) => spawn(resolveBinary(command), args, options),
  })
  const entries = new Map<string, Entry>()
  const leases = new Map<string, Entry>()
  const openings = new Map<string, AbortController>()
  let reserved = 0
  const folder = createOnce(makeFolder)
  let closed = false

  function assertOpen(): void {
    if (closed) throw new Error('PCM_CACHE_CLOSED')
  }

  async function makeFolder(): Promise<string> {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    // A studio that was killed could not tidy up, and there is only one for each folder.
    for (const name of await readdir(directory))
      if (name.startsWith(RUN)) await rm(join(directory, name), { recursive: true, force: true })
    return mkdtemp(join(directory, RUN))
  }

  async function decode(entry: Entry, path: string): Promise<void> {
    const { frames, hasLength, ending } = entry
    const run = await folder.run()
    assertOpen()
    if ((await freeBytes(run)) < SPARE_BYTES + reserved) throw new Error('Недостаточно места для непрерывного повтора аудио.')
    entry.file = join(run, `${randomUUID()}.pcm`)
    // What is missing at the end is silence; what is too much is cut.
    const padding = hasLength ? `,apad=whole_len=${frames}` : ''
    const filter = `aresample=${LOOP_PCM_RATE}:async=1:first_pts=0,${BOTH_SIDES}${padding},atrim=end_sample=${frames}`
    const input = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-threads', '1', '-i', path, '-map', '0:a:0', '-vn']
    const output = ['-af', filter, '-ac', String(LOOP_PCM_CHANNELS), '-c:a', 'pcm_f32le', '-f', 'f32le', entry.file]
    await runner.run('ffmpeg', [...input, ...output], { signal: ending.signal, timeoutMs: DECODE_MS })
    const { size } = await stat(entry.file)
    // Some files say that they are longer than their sound.
    if (!hasLength) entry.frames = Math.floor(size / FRAME_BYTES)
    if (size !== entry.frames * FRAME_BYTES || size === 0) throw new Error('PCM_FILE_TRUNCATED')
  }

  async function probeDuration(path: string, signal: AbortSignal): Promise<number> {
    const look = ['-v', 'error', '-show_entries', 'format=duration', '-of', 'json', path]
    const { stdout } = await runner.run('ffprobe', look, { capture: true, signal })
    return Number(ownField(ownField(JSON.parse(stdout) as unknown, 'format'), 'duration'))
  }

  function entryFor(path: string, version: readonly number[], frames: number, hasLength: boolean): Entry {
    const key = JSON.stringify([path, ...version, frames, hasLength])
    const known = entries.get(key)
    if (known) return known
    const ending = new AbortController()
    const reservedBytes = frames * FRAME_BYTES
    const ready = Promise.resolve()
    const entry: Entry = { key, frames, reservedBytes, hasLength, ending, references: 0, file: undefined, ready }
    entries.set(key, entry)
    reserved += reservedBytes
    entry.ready = decode(entry, path)
    entry.ready.catch(() => undefined)
    return entry
  }

  async function release(entry: Entry): Promise<void> {
    if (--entry.references > 0) return
    entries.delete(entry.key)
    entry.ending.abort()
    try {
      await entry.ready.catch(() => undefined)
      if (entry.file) await rm(entry.file, { force: true })
    } finally {
      reserved -= entry.reservedBytes
    }
  }

  async function prepare(path: string, duration: number | undefined, { signal }: AbortController): Promise<Entry> {
    const cancelled = new Promise<never>((_, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true }),
    )
    cancelled.catch(() => undefined)
    const orCancelled = <Result>(work: Promise<Result>): Promise<Result> => Promise.race([work, cancelled])

    const status = await orCancelled(lookAt(path).catch(() => undefined))
    assertOpen()
    if (!status?.isFile()) throw new Error('Аудиоматериал недоступен.')
    const isKnown = duration !== undefined && duration > 0 && Number.isFinite(duration)
    const seconds = isKnown ? duration : await orCancelled(probeDuration(path, signal))
    const frames = Math.round(seconds * LOOP_PCM_RATE)
    if (!(frames >= 1) || !Number.isSafeInteger(frames * FRAME_BYTES)) throw new Error('PCM_DURATION_INVALID')

    const entry = entryFor(path, [status.size, status.mtimeMs], frames, isKnown)
    entry.references++
    try {
      await orCancelled(entry.ready)
      assertOpen()
      return entry
    } catch (error) {
      await release(entry)
      throw error
    }
  }

  async function close(id: string): Promise<void> {
    openings.get(id)?.abort(new Error('PCM_OPEN_CANCELLED'))
    const entry = leases.get(id)
    if (!leases.delete(id) || !entry) return
    await release(entry)
  }

  return Object.freeze({
    /** `duration`: that of the picture, in seconds. Without one, the loop is as long as its sound. */
    async open(path: string, duration?: number, id: string = randomUUID()): Promise<LoopPcm> {
      assertOpen()
      if (leases.has(id) || openings.has(id)) throw new Error('PCM_LEASE_EXISTS')
      const opening = new AbortController()
      openings.set(id, opening)
      try {
        const entry = await prepare(resolve(path), duration, opening)
        leases.set(id, entry)
        return { id, frames: entry.frames, sampleRate: LOOP_PCM_RATE }
      } finally {
        openings.delete(id)
      }
    },
    /** Interleaved samples, 32-bit floats. */
    async read(id: string, start: number, frames: number): Promise<Uint8Array> {
      const entry = leases.get(id)
      if (!entry?.file) throw new Error('PCM_LEASE_MISSING')
      const isInside = Number.isInteger(start) && Number.isInteger(frames) && start >= 0 && start + frames <= entry.frames
      if (!isInside || frames < 1 || frames > LOOP_PCM_MOST_FRAMES) throw new Error('PCM_RANGE_INVALID')
      const file = await openFile(entry.file)
      try {
        const bytes = new Uint8Array(frames * FRAME_BYTES)
        const { bytesRead } = await file.read(bytes, 0, bytes.length, start * FRAME_BYTES)
        if (bytesRead < bytes.length) throw new Error('PCM_READ_INCOMPLETE')
        return bytes
      } finally {
        await file.close()
      }
    },
    close,
    async dispose(): Promise<void> {
      if (closed) return
      closed = true
      for (const opening of openings.values()) opening.abort(new Error('PCM_CACHE_CLOSED'))
      await runner.dispose()
      await Promise.allSettled([...entries.values()].map(({ ready }) => ready))
      await Promise.all([...leases.keys()].map(close))
      const run = await folder.result()
      if (run) await rm(run, { recursive: true, force: true })
    },
  })
}

export type PhysicalLoopPcmCache = ReturnType<typeof createPhysicalLoopPcmCache>
