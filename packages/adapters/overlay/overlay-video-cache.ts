import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import { createOnce } from '#application/core/once.ts'
import { lookAt } from '../files/media-files.ts'
import { flushFile } from '../files/private-files.ts'
import type { BoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'

export interface OverlayVideoCacheOptions {
  readonly directory: string
  readonly resolveBinary: (name: 'ffprobe' | 'ffmpeg') => string
  /** Runs one process at a time. */
  readonly runner: Pick<BoundedVideoProcessRunner, 'run' | 'dispose'>
  /** Looks into files while another one is converted. */
  readonly probes?: Pick<BoundedVideoProcessRunner, 'run' | 'dispose'>
}

interface Stream {
  readonly codec_type?: string
  readonly codec_name?: string
  readonly pix_fmt?: string
  readonly color_space?: string
  readonly width?: number
  readonly height?: number
  readonly tags?: Readonly<Record<string, string>>
}

interface Probed {
  readonly duration: number
  readonly hasAudio: boolean
}

/** What preparing a clip says of it. Its source changes only when it had to be converted. */
type Prepared = Probed & {
  readonly sourceUrl?: ''
  readonly source?: { readonly uri: string; readonly lastKnownPath: string }
}

interface Job {
  readonly probed: Promise<Probed>
  /** Whether the clip has to be converted, which can take minutes. */
  readonly converts: Promise<boolean>
  readonly result: Promise<Prepared>
}

const ENTRIES = 'stream=codec_type,codec_name,pix_fmt,color_space,width,height:format=duration'
const PROBE = ['-v', 'error', '-show_entries', ENTRIES, '-of', 'json']
const PROBE_ALPHA = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'stream_tags=alpha_mode', '-of', 'json']
const PACKETS = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'packet=pts_time,duration_time', '-of', 'csv=p=0']
const SHRINK = "scale=w='min(1920,iw)':h='min(1080,ih)':force_original_aspect_ratio=decrease:force_divisible_by=2"
const WITH_ALPHA = '-c:v libvpx-vp9 -pix_fmt yuva420p -auto-alt-ref 0 -b:v 0 -crf 20 -c:a libopus'.split(' ')
const WITHOUT_ALPHA = '-c:v libx264 -preset veryfast -crf 18 -pix_fmt yuv420p -movflags +faststart -c:a aac'.split(' ')
const PROBE_LIMITS = { capture: true, timeoutMs: 30_000, maxBytes: 1024 * 1024 }
/** An hour of pictures, each with a line of its own. */
const PACKET_LIMITS = { ...PROBE_LIMITS, maxBytes: 16 * 1024 * 1024 }
const CONVERSION_MS = 30 * 60 * 1000
const LEAST_FREE_BYTES = 64 * 1024 * 1024
const END_TOLERANCE = 0.1

const isPlayablePixels = isOneOf(['yuv420p', 'nv12', 'yuva420p'])
const isPlayableFile = isOneOf(['.mp4', '.m4v', '.mov', '.webm'])
const isPlayablePicture = isOneOf(['h264', 'vp8', 'vp9', 'av1'])
const isPlayableSound = isOneOf(['aac', 'opus', 'vorbis', 'mp3'])
const hasAlphaPixels = ({ pix_fmt }: Stream) => /^(yuva|rgba|bgra|argb|abgr|gbrap|ya)/.test(pix_fmt ?? '')

/**
 * By which rule the brightness and colours of the file make red, green and blue, where it names none. Pages guess it for each
 * format in another way: a converted clip has to name it.
 */
function unnamedColours({ codec_name = '', color_space = 'gbr', width = 0, height = 0 }: Stream): string | undefined {
  if (color_space !== 'gbr') return undefined
  const isLarge = width >= 1280 || height > 576
  return isLarge && !codec_name.startsWith('vp') ? 'bt709' : 'smpte170m'
}

/** Whether the pages play the file as it is. */
function isPlayable(path: string, picture: Stream, sound: Stream | undefined): boolean {
  const { width = 0, height = 0 } = picture
  return (
    width <= 1920 &&
    height <= 1080 &&
    isPlayablePixels(picture.pix_fmt) &&
    isPlayableFile(extname(path).toLowerCase()) &&
    isPlayablePicture(picture.codec_name) &&
    (!sound || isPlayableSound(sound.codec_name))
  )
}

/** Refuses a range that lies outside the clip, then gives the overlay what is known of its file. */
function applyTo<Overlay>(overlay: Overlay, prepared: Prepared): Overlay {
  const { duration } = prepared
  const start = toNumber(ownField(overlay, 'trimStart') ?? 0)
  const end = toNumber(ownField(overlay, 'trimEnd') ?? duration)
  const isInside = duration > 0 && start >= 0 && start < duration && end > start && end <= duration + END_TOLERANCE
  if (!isInside) throw new Error('Проверьте диапазон видеооверлея: начало и конец должны находиться внутри ролика.')
  return { ...overlay, ...prepared }
}

/** Makes clips playable for the pages: as they are where that is possible, converted once where not. */
export function createOverlayVideoCache({ directory, resolveBinary, runner, probes = runner }: OverlayVideoCacheOptions) {
  const jobs = new Map<string, Job>()
  /** What came of each state of a file. */
  const known = new Map<string, Prepared>()
  const clearing = createOnce(clearAbandoned)

  async function probe(path: string, args: readonly string[]): Promise<unknown> {
    const { stdout } = await probes.run(resolveBinary('ffprobe'), [...args, path], PROBE_LIMITS)
    return JSON.parse(stdout)
  }

  /** Browsers and screen recorders write clips whose head says nothing of their length. */
  async function measure(path: string): Promise<number> {
    const { stdout } = await probes.run(resolveBinary('ffprobe'), [...PACKETS, path], PACKET_LIMITS)
    const ends = stdout.split('\n').map((line) => line.split(',').reduce((sum, part) => sum + (Number(part) || 0), 0))
    return ends.reduce((latest, end) => Math.max(latest, end), 0)
  }

  async function readStreams(path: string) {
    const facts = await probe(path, PROBE)
    const streams = (ownField(facts, 'streams') ?? []) as readonly Stream[]
    const picture = streams.find(({ codec_type }) => codec_type === 'video')
    if (!picture) throw new Error('В файле оверлея нет видеопотока.')
    const sound = streams.find(({ codec_type }) => codec_type === 'audio')
    const duration = Number(ownField(ownField(facts, 'format'), 'duration')) || (await measure(path))
    return { picture, sound, probed: { duration, hasAudio: sound !== undefined } }
  }

  /** These formats keep their transparency in a second picture, which only their own decoder reads. */
  async function alphaDecoder(path: string, { codec_name }: Stream): Promise<string | undefined> {
    const decoder = codec_name === 'vp9' ? 'libvpx-vp9' : codec_name === 'vp8' ? 'libvpx' : undefined
    if (!decoder) return undefined
    const [picture] = (ownField(await probe(path, PROBE_ALPHA), 'streams') ?? []) as readonly Stream[]
    const mode = Object.entries(picture?.tags ?? {}).find(([name]) => name.toLowerCase() === 'alpha_mode')?.[1]
    return mode === '1' ? decoder : undefined
  }

  const isThere = (path: string): Promise<boolean> =>
    stat(path).then(
      ({ size }) => size > 0,
      () => false,
    )

  /** A studio that was killed while it converted leaves half a clip behind. */
  async function clearAbandoned(): Promise<void> {
    const abandoned = (await readdir(directory)).filter((name) => /^[\da-f]{64}\.\w+\.[\da-f-]{36}\.\w+$/.test(name))
    await Promise.all(abandoned.map((name) => rm(join(directory, name), { force: true })))
  }

  async function convert(path: string, target: string, { hasAlpha, decoder, colours }: Conversion): Promise<void> {
    const [{ size }, { bavail, bsize }] = await Promise.all([stat(path), statfs(directory)])
    if (bavail * bsize < Math.max(2 * size, LEAST_FREE_BYTES))
      throw new Error('На диске недостаточно свободного места для подготовки видео.')
    const temporary = `${target}.${randomUUID()}${extname(target)}`
    const args = [
      ...['-hide_banner', '-loglevel', 'error', '-nostdin', ...(decoder ? ['-c:v', decoder] : []), '-i', path],
      ...['-map', '0:v:0', '-map', '0:a:0?', '-vf', colours ? `${SHRINK}:in_color_matrix=${colours}` : SHRINK],
      ...(hasAlpha ? WITH_ALPHA : WITHOUT_ALPHA),
      ...(colours ? ['-colorspace', colours] : []),
      ...['-threads', '2', '-y', temporary],
    ]
    try {
      await runner.run(resolveBinary('ffmpeg'), args, { timeoutMs: CONVERSION_MS })
      await flushFile(temporary)
      await rename(temporary, target)
    } finally {
      await rm(temporary, { force: true }).catch(() => {})
    }
  }

  interface Conversion {
    readonly hasAlpha: boolean
    readonly decoder: string | undefined
    readonly colours: string | undefined
  }

  function start(key: string, path: string): Job {
    const streams = readStreams(path)
    const plan = streams.then(async ({ picture, sound }) => {
      if (isPlayable(path, picture, sound)) return undefined
      const decoder = await alphaDecoder(path, picture)
      const hasAlpha = decoder !== undefined || hasAlphaPixels(picture)
      const target = join(directory, key + (hasAlpha ? '.webm' : '.mp4'))
      return { target, hasAlpha, decoder, colours: unnamedColours(picture), isDone: await isThere(target) }
    })
    const probed = streams.then((known) => known.probed)
    const result = plan.then(async (conversion): Promise<Prepared> => {
      if (!conversion) return probed
      await mkdir(directory, { recursive: true, mode: 0o700 })
      await clearing.run()
      if (!conversion.isDone) await convert(path, conversion.target, conversion)
      const source = { uri: `external-file:overlay-video-${key}`, lastKnownPath: conversion.target }
      return { ...(await probed), sourceUrl: '', source }
    })
    const converts = plan.then((conversion) => conversion !== undefined && !conversion.isDone)
    return { probed, converts, result }
  }

  async function locate(location: string): Promise<{ readonly key: string; readonly path: string }> {
    if (location === '') throw new Error('Назначьте файл видеооверлея.')
    const path = resolve(location)
    const file = await lookAt(path)
    if (!file.isFile()) throw new Error('Файл видеооверлея недоступен.')
    const key = createHash('sha256').update(`overlay-v2:${path}:${file.size}:${file.mtimeMs}`).digest('hex')
    return { key, path }
  }

  /** The work on one state of one file, which all share who want it meanwhile. */
  function jobOf({ key, path }: { readonly key: string; readonly path: string }): Job {
    const running = jobs.get(key)
    if (running) return running
    const job = start(key, path)
    jobs.set(key, job)
    const forget = () => void jobs.delete(key)
    job.result.then((prepared) => {
      known.set(key, prepared)
      forget()
    }, forget)
    // Whoever waits for one of the three hears of the failure there.
    for (const part of [job.probed, job.converts]) part.catch(() => {})
    return job
  }

  /**
   * As fast as possible: a file that was looked into before is not looked into again, and one that is being converted is known
   * as it is.
   */
  async function look(location: string): Promise<{ readonly prepared: Prepared; readonly conversion?: Promise<unknown> }> {
    const file = await locate(location)
    const before = known.get(file.key)
    if (before && (!before.source || (await isThere(before.source.lastKnownPath)))) return { prepared: before }
    const { converts, probed, result } = jobOf(file)
    return (await converts) ? { prepared: await probed, conversion: result } : { prepared: await result }
  }

  return Object.freeze({
    /** Where the film lies as one that pages can play, or the conversion that it needs first. */
    async playableFile(location: string): Promise<string | { readonly conversion: Promise<unknown> }> {
      const { prepared, conversion } = await look(location)
      return conversion ? { conversion } : (prepared.source?.lastKnownPath ?? location)
    },

    /** Answers the overlay once its clip can be played, however long that takes. */
    async prepare<Overlay>(overlay: Overlay): Promise<Overlay> {
      if (ownField(overlay, 'kind') !== 'video') return overlay
      return applyTo(overlay, await jobOf(await locate(overlayFilePath(overlay))).result)
    },

    /** The same at once: while its clip is being converted the overlay keeps its own. */
    async prepareSoon<Overlay>(overlay: Overlay): Promise<{ readonly overlay: Overlay; readonly conversion?: Promise<unknown> }> {
      if (ownField(overlay, 'kind') !== 'video') return { overlay }
      const { prepared, ...rest } = await look(overlayFilePath(overlay))
      return { overlay: applyTo(overlay, prepared), ...rest }
    },

    async dispose(): Promise<void> {
      await Promise.all([runner.dispose(), probes.dispose()])
    },
  })
}

export type OverlayVideoCache = ReturnType<typeof createOverlayVideoCache>
