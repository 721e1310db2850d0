import { spawn } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { ownField } from '#contracts/core/shape.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { freeBytes } from '../files/free-bytes.ts'
import { clearUnwanted, noteWanted } from '../files/kept-copies.ts'
import { lookAt } from '../files/media-files.ts'
import { createBoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { BOTH_SIDES } from './both-sides.ts'
import { playableCopyKind } from './playable-copy-kind.ts'

export interface PlayableAudioFilesOptions {
  readonly directory: string
  readonly resolveBinary: (tool: string) => string
}

const DIRECT_ENDINGS = ['mp3', 'wav', 'flac', 'ogg', 'opus', 'm4a', 'mp4', 'm4v', 'webm']
const DIRECT_CODECS = ['mp3', 'pcm_s16le', 'pcm_f32le', 'flac', 'vorbis', 'opus', 'aac']
const SPARE_BYTES = 64 * 1024 * 1024
const PROBE_MS = 30_000
const TRANSCODE_MS = 30 * 60 * 1000

/** The sound of some films begins after their pictures, and players leave out what is missing. */
const IN_STEP = 'aresample=async=1:first_pts=0'

const ENCODINGS = {
  wav: ['-c:a', 'pcm_f32le', '-rf64', 'auto'],
  flac: ['-c:a', 'flac'],
  // Its standard has no place for the low rates of dictaphones, but players have.
  mp4: ['-c:a', 'copy', '-strict', '-1'],
  m4a: ['-c:a', 'aac', '-b:a', '256k', '-af', `${IN_STEP},${BOTH_SIDES}`, '-ac', '2', '-movflags', '+faststart'],
} as const

/** Gives the page's players a file that they can play: the given one, or a copy made once and kept. */
export function createPlayableAudioFiles({ directory, resolveBinary }: PlayableAudioFilesOptions) {
  const createRunner = () =>
    createBoundedVideoProcessRunner({
      spawnProcess: (command, args, options) => spawn(resolveBinary(command), args, options),
    })
  const runner = createRunner()
  /** The sound of a film may take minutes: no song waits for it. */
  const filmRunner = createRunner()
  const running = new Map<string, Promise<string>>()
  /** Before anybody plays one of them. */
  const tidied = clearUnwanted(directory).catch(() => undefined)

  async function isDirect(path: string): Promise<boolean> {
    const look = ['-v', 'error', '-select_streams', 'a:0', '-show_entries', 'stream=codec_name', '-of', 'json', path]
    const { stdout } = await runner.run('ffprobe', look, { capture: true, timeoutMs: PROBE_MS })
    const streams = ownField(JSON.parse(stdout) as unknown, 'streams')
    const codec = Array.isArray(streams) ? ownField(streams[0], 'codec_name') : undefined
    if (typeof codec !== 'string') throw new Error('В материале нет звуковой дорожки.')
    return DIRECT_ENDINGS.includes(fileExtension(path)) && DIRECT_CODECS.includes(codec)
  }

  async function make(path: string, cached: string, ending: keyof typeof ENCODINGS): Promise<string> {
    await tidied
    const known = await stat(cached).catch(() => undefined)
    if (known && known.size > 0) {
      await noteWanted(cached).catch(() => undefined)
      return cached
    }
    if (ending === 'm4a' && (await isDirect(path))) return path
    await mkdir(directory, { recursive: true })
    if ((await freeBytes(directory)) < SPARE_BYTES) throw new Error('Недостаточно места для подготовки звуковой дорожки.')
    const temporary = `${cached}.${randomUUID()}.${ending}`
    try {
      const input = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-i', path, '-map', '0:a:0', '-vn']
      const own = ending === 'm4a' ? filmRunner : runner
      await own.run('ffmpeg', [...input, ...ENCODINGS[ending], '-threads', '2', '-y', temporary], { timeoutMs: TRANSCODE_MS })
      await rename(temporary, cached)
      return cached
    } finally {
      await rm(temporary, { force: true })
    }
  }

  async function playableOf(path: string, ending: keyof typeof ENCODINGS): Promise<string> {
    const status = await lookAt(path).catch(() => undefined)
    if (!status?.isFile()) throw new Error('Файл аудиоматериала недоступен.')
    const version = `independent-audio-v2:${path}:${status.size}:${status.mtimeMs}`
    const key = createHash('sha256').update(version).digest('hex')
    const work = running.get(key) ?? make(path, join(directory, `${key}.${ending}`), ending).finally(() => running.delete(key))
    running.set(key, work)
    return work
  }

  return Object.freeze({
    async prepare(given: string): Promise<string> {
      const path = resolve(given)
      return playableOf(path, (await playableCopyKind(path).catch(() => undefined)) ?? 'm4a')
    },
    /** The same for a file whose kind of sound is known to be played: no tool has to look at it. */
    async prepareSong(path: string): Promise<string> {
      const kind = await playableCopyKind(path)
      if (!kind) return path
      const copy = playableOf(path, kind)
      // Without one, it plays all the same.
      return kind === 'mp4' ? copy.catch(() => path) : copy
    },
    async dispose(): Promise<void> {
      await Promise.all([runner.dispose(), filmRunner.dispose()])
    },
  })
}

export type PlayableAudioFiles = ReturnType<typeof createPlayableAudioFiles>
