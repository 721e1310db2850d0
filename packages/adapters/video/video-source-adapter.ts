import { spawn } from 'node:child_process'
import { resolve } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import { fileExtension, VIDEO_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import type { VideoProbe } from '#contracts/video/video-probe.ts'
import { untilAborted } from '#application/core/until-aborted.ts'
import { videoFrameRate } from '#domain/video/video-frame-rate.ts'
import { assertReadable, lookAt } from '../files/media-files.ts'
import { whileHeard } from '../files/within-reach.ts'
import { createBoundedVideoProcessRunner, type SpawnMediaTool } from '../media/bounded-video-process-runner.ts'
import { identifyFile } from './file-identity.ts'
import { createFootageProxyBuilder, footageSuperseded, type FootageProxy } from './footage-proxy-builder.ts'
import { missingPart } from './missing-part.ts'
import {
  createCountPictures,
  createMeasureLength,
  createProbeMediaFile,
  videoStream,
  type ProbedFile,
  type ProbedStream,
} from './probe-media-file.ts'
import { createTransportStreamRemuxer, hasFrameIndex, isTransportStream } from './transport-stream-remuxer.ts'
import { createMotionThumbnails, renderPoster, type ThumbnailOptions } from './video-thumbnails.ts'
import { createWorkEpoch } from './work-epoch.ts'

const EXTENSIONS: ReadonlySet<string> = new Set(VIDEO_EXTENSIONS)

/** Cameras that lost their power leave films that lack a little and play all the same. */
const TOLERATED_LOSS = 0.02

export interface VideoSourceAdapterOptions {
  readonly spawnProcess?: SpawnMediaTool
  /** Where finished footage proxies are kept. */
  readonly cacheDirectory?: string
  /** Turns a tool's name into the path to start; throws when the tool is missing. */
  readonly resolveBinary?: (tool: string) => string
}

export interface PingPongOptions {
  /** Source seconds; the whole file when absent. */
  readonly start?: number
  readonly end?: number
  readonly signal?: AbortSignal
}

/** All that the studio learns from video files or makes of them, through ffprobe and ffmpeg. */
export function createVideoSourceAdapter({
  spawnProcess = (command, args, options) => spawn(command, args, options),
  cacheDirectory,
  resolveBinary = (tool) => tool,
}: VideoSourceAdapterOptions = {}) {
  const spawnTool: SpawnMediaTool = (tool, args, options) => spawnProcess(resolveBinary(tool), args, options)
  const tools = createBoundedVideoProcessRunner({ spawnProcess: spawnTool })
  // Footage takes minutes: no other film waits for a place behind it.
  const footageTools = createBoundedVideoProcessRunner({ spawnProcess: spawnTool })
  // Card thumbnails have a place of their own: they must not hold up what goes on air.
  const motionTools = createBoundedVideoProcessRunner({ spawnProcess: spawnTool, concurrency: 1, maxQueued: 24 })
  const probeMediaFile = createProbeMediaFile(tools.run)
  const countPictures = createCountPictures(tools.run)
  const measureLength = createMeasureLength(tools.run)
  const footage = createFootageProxyBuilder({ run: footageTools.run, probe: probeMediaFile, directory: cacheDirectory })
  const epoch = createWorkEpoch()
  const remuxer = createTransportStreamRemuxer({ run: tools.run, epoch })
  const motionThumbnails = createMotionThumbnails({ run: motionTools.run, epoch })
  /** By the place of the file, with what it was like then. */
  const probes = new Map<string, { readonly key: string; readonly video: VideoProbe }>()

  async function probe(path: string): Promise<VideoProbe> {
    const location = resolve(path)
    const { key } = await identifyFile(location)
    if (!EXTENSIONS.has(fileExtension(location)) || !(await lookAt(location)).isFile())
      throw codedError('VIDEO_UNSUPPORTED', 'Формат VIDEO не поддерживается.')
    await assertReadable(location)
    // Phones write at the end of a film what it holds: while it is being copied no tool can read it.
    if ((await missingPart(location)) > TOLERATED_LOSS) throw codedError('VIDEO_FILE_INCOMPLETE', 'Файл скопирован не полностью.')
    const video = await whileHeard(location, async (signal) => {
      const probed = readProbe(location, key, await probeMediaFile(location, { signal }))
      // Of a transport stream the copy plays.
      if ((probed.frameCount !== null && probed.duration > 0) || isTransportStream(location)) return probed
      const { clockStart, frameRate, duration } = probed
      const end = duration || (await measureLength(location, { signal }))
      const counted = end > 0 ? await countPictures(location, { end: clockStart + end, frameRate, signal }) : 0
      const frameCount = probed.frameCount ?? (counted || null)
      // What was measured may lack the last pictures, which come in another order than they are shown.
      return Object.freeze({ ...probed, frameCount, duration: duration || Math.max(end, counted * frameSeconds(frameRate)) })
    })
    if (video.width === 0 || video.height === 0) throw codedError('VIDEO_STREAM_MISSING', 'VIDEO не содержит видеопотока.')
    probes.set(location, { key, video })
    return video
  }

  /** A film that was replaced by another version is read anew. */
  async function prepare(path: string): Promise<VideoProbe> {
    const known = probes.get(resolve(path))
    return known && known.key === (await identifyFile(resolve(path))).key ? known.video : probe(path)
  }

  async function relocate(from: string, to: string): Promise<void> {
    const [before, location] = [resolve(from), resolve(to)]
    const known = probes.get(before)
    if (known) {
      const { key } = await identifyFile(location)
      probes.set(location, { key, video: Object.freeze({ ...known.video, location }) })
    }
    await remuxer.relocate(before, location)
  }

  async function preparePlayback(path: string): Promise<string> {
    const location = resolve(path)
    return isTransportStream(location) ? remuxer.remux(location) : location
  }

  const rangeWithin = ({ duration }: VideoProbe, { start = 0, end = duration }: PingPongOptions) => ({
    start: Math.max(0, Number(start) || 0),
    end: Math.min(duration, end),
  })

  async function preparePingPong(path: string, { signal, ...wanted }: PingPongOptions = {}): Promise<FootageProxy> {
    if (signal?.aborted) throw footageSuperseded('Подготовка футажа заменена новым диапазоном.')
    const video = await prepare(path)
    const range = rangeWithin(video, wanted)
    if (!(range.end > range.start)) throw codedError('VIDEO_PINGPONG_RANGE_INVALID', 'Диапазон футажа пуст.')
    const seekableCopy = hasFrameIndex(video.location)
      ? undefined
      : await untilAborted(remuxer.remux(video.location), signal, footageSuperseded)
    return footage.prepare(video.location, { ...video, seekableCopy }, { ...range, signal })
  }

  async function hasPingPong(path: string, wanted: PingPongOptions): Promise<boolean> {
    const video = await prepare(path)
    return footage.has(video.location, video, rangeWithin(video, wanted))
  }

  async function cancelPending(): Promise<void> {
    epoch.advance()
    await Promise.all([footage.cancelAll(), footageTools.cancelAll(), tools.cancelAll(), motionTools.cancelAll()])
  }

  async function dispose(): Promise<void> {
    epoch.close()
    probes.clear()
    await footage.dispose()
    await footageTools.dispose()
    await tools.dispose()
    await motionTools.dispose()
    await motionThumbnails.dispose()
    await remuxer.dispose()
  }

  return Object.freeze({
    probe,
    prepare,
    relocate,
    preparePlayback,
    thumbnail: (path: string, options?: ThumbnailOptions) => renderPoster(tools.run, resolve(path), options),
    motionThumbnail: (path: string, options?: ThumbnailOptions) => motionThumbnails.get(resolve(path), options),
    preparePingPong,
    hasPingPong,
    cancelPending,
    dispose,
  })
}

export type VideoSourceAdapter = ReturnType<typeof createVideoSourceAdapter>

/** Some cameras and all DVDs store pixels that are not square. The picture gets no smaller than it is stored. */
function shownSize({ width = 0, height = 0, sample_aspect_ratio: pixels = '' }: ProbedStream): readonly [number, number] {
  const [wide = 0, high = 0] = pixels.split(':').map(Number)
  const shape = wide > 0 && high > 0 ? wide / high : 1
  return shape >= 1 ? [Math.round(width * shape), height] : [width, Math.round(height / shape)]
}

function frameSeconds(frameRate: string): number {
  const { numerator, denominator } = videoFrameRate(frameRate)
  return denominator / numerator
}

const seconds = (text: string | undefined) => Number(text) || 0

function notedEnd({ tags }: ProbedStream): number {
  const [hours = 0, minutes = 0, rest = 0] = (tags?.DURATION ?? '').split(':').map(Number)
  return (60 * hours + minutes) * 60 + rest
}

/** Matroska has no number of frames of its own, but most programs that write it note one, or the time at which they end. */
function countNotedFrames(stream: ProbedStream, framesPerSecond: number): number {
  const noted = Math.round((notedEnd(stream) - seconds(stream.start_time)) * framesPerSecond)
  return Number(stream.tags?.NUMBER_OF_FRAMES) || Math.max(0, noted)
}

/** Where a stream ends; 0 unless the file itself tells it: what is worked out from its size may be wrong. */
const endOf = (stream: ProbedStream) =>
  stream.nb_frames && stream.duration ? seconds(stream.start_time) + seconds(stream.duration) : notedEnd(stream)

function readProbe(location: string, version: string, probed: ProbedFile): VideoProbe {
  const stream = videoStream(probed)
  const [width, height] = shownSize(stream)
  const turned = stream.side_data_list?.find((entry) => typeof entry.rotation === 'number')?.rotation
  const rotation = ((Number(turned ?? 0) % 360) + 360) % 360
  const isUpright = Math.abs((rotation % 180) - 90) > 1
  const average = stream.avg_frame_rate ?? '0/0'
  const { numerator, denominator } = videoFrameRate(average === '0/0' ? stream.r_frame_rate : average)
  const noted = countNotedFrames(stream, numerator / denominator)
  const sound = probed.streams?.find(({ codec_type: type }) => type === 'audio')
  // Matroska tells all times from its beginning on.
  const clockStart = noted > 0 ? 0 : Math.max(0, seconds(probed.format?.start_time))
  const soundEnd = sound && endOf(sound)
  return Object.freeze({
    location,
    version,
    codedWidth: stream.width ?? 0,
    codedHeight: stream.height ?? 0,
    width: isUpright ? width : height,
    height: isUpright ? height : width,
    rotation,
    interlaced: ['tt', 'bb', 'tb', 'bt'].includes(stream.field_order ?? ''),
    hdr: ['smpte2084', 'arib-std-b67'].includes(stream.color_transfer ?? ''),
    alphaApart: Object.entries(stream.tags ?? {}).some(([name, value]) => name.toLowerCase() === 'alpha_mode' && value === '1'),
    frameCount: Number(stream.nb_frames) || noted || null,
    clockStart,
    firstPicture: Math.max(0, seconds(stream.start_time) - clockStart),
    soundEnd: soundEnd ? soundEnd - clockStart : null,
    frameRate: `${numerator}/${denominator}`,
    duration: Number(probed.format?.duration) || 0,
    hasAudio: sound !== undefined,
  })
}
