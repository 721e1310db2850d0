import { stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameRate } from '#domain/video/video-frame-rate.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'
import { videoStream, type ProbeMediaFile } from './probe-media-file.ts'

const STEP_TIMEOUT_MS = 180_000
const LONGEST_CHUNK = 120
const NEAR_BEGINNING = 0.5
const COMMON = '-hide_banner -loglevel error -nostdin -threads 2'.split(' ')
// Key frames only: a decoder can start, turn and loop at every one of them.
const ENCODE = '-c:v libx264 -preset veryfast -tune zerolatency -g 1 -bf 0 -pix_fmt yuv420p -threads 2'.split(' ')
const CONSTANT_QUALITY = '-qp 20 -x264-params aq-mode=0:mbtree=0'.split(' ')

export interface FootageRange {
  readonly source: string
  readonly rate: FrameRate
  /** Index of the first source frame, and how many are wanted. */
  readonly firstFrame: number
  readonly frames: number
  readonly width: number
  readonly height: number
}

export interface FootageRendererOptions {
  readonly run: RunMediaTool
  readonly probe: ProbeMediaFile
  /** Memory that the frames of one reversed chunk may take. */
  readonly memoryBytes: number
  readonly maxFileBytes: number
}

export interface RenderedFootage {
  readonly path: string
  readonly forwardFrameCount: number
}

/** Frames of one cycle: there and back without showing either turning frame twice. */
export const cycleLength = (forwardFrames: number): number => Math.max(1, 2 * forwardFrames - 2)

/**
 * Renders a range forward and then backward into one file of key frames. Decoders cannot play backward smoothly, and
 * reversing keeps every frame in memory, so the way back is made in chunks. Every file is proven by its frame count.
 */
export function createFootageRenderer({ run, probe, memoryBytes, maxFileBytes }: FootageRendererOptions) {
  const fileLimit = Math.floor(maxFileBytes / 2)

  return async function renderFootage(range: FootageRange, folder: string, signal: AbortSignal): Promise<RenderedFootage> {
    const { numerator, denominator } = range.rate
    const rate = `${numerator}/${denominator}`
    const step = denominator / numerator
    const timescale = ['-video_track_timescale', String(numerator)]
    // Without the rate, newer tools leave out how long the last picture stands.
    const encode = [...ENCODE, ...timescale, '-r', rate, '-an']
    const limit = ['-fs', String(fileLimit)]
    // Seeking a quarter of a frame early lands on the wanted frame whatever the container rounds.
    const timeOf = (frame: number) => Math.max(0, frame - 0.25) * step
    const seek = (frame: number) => ['-ss', timeOf(frame).toFixed(9)]
    // Seeking close to the beginning finds no picture at all in some files: those are read from there, with earlier clocks.
    const start = timeOf(range.firstFrame)
    const place = start < NEAR_BEGINNING ? ['-itsoffset', (-start).toFixed(9)] : seek(range.firstFrame)

    async function ffmpeg(...args: string[][]): Promise<void> {
      signal.throwIfAborted()
      await run('ffmpeg', [...COMMON, ...args.flat()], { signal, timeoutMs: STEP_TIMEOUT_MS })
      signal.throwIfAborted()
    }

    // The encoder halves the colour planes and refuses odd sizes: such a clip loses its last row or column.
    const evenSize = 'crop=floor(iw/2)*2:floor(ih/2)*2'
    const reference = join(folder, 'reference.mp4')
    await ffmpeg(
      // A still passage of a screen recording may be one long frame. A range that begins within it begins with that
      // frame, which an accurate seek would drop.
      ['-noaccurate_seek', ...place, '-i', range.source, '-map', '0:v:0'],
      [
        '-vf',
        `yadif=deint=interlaced,fps=${rate}:start_time=0:round=near,setpts=N/(${rate}*TB),${evenSize}`,
        ...encode,
        '-crf',
        '0',
      ],
      ['-frames:v', String(range.frames), ...limit, '-y', reference],
    )
    const forwardFrameCount = await checkReference(reference, range.frames, step, signal)

    const forward = join(folder, 'forward.mp4')
    await ffmpeg(['-i', reference, ...encode, ...CONSTANT_QUALITY, ...limit, '-y', forward])

    const parts = [forward]
    const frameBytes = Math.max(1, range.width * range.height * 1.5)
    const longest = Math.max(1, Math.min(LONGEST_CHUNK, Math.floor(memoryBytes / frameBytes) - 8))
    for (let end = forwardFrameCount - 1; end > 1;) {
      const first = Math.max(1, end - longest)
      const count = end - first
      const chunk = join(folder, `reverse-${first}.mp4`)
      await ffmpeg(
        [...seek(first), '-t', ((count + 0.5) * step).toFixed(9), '-i', reference],
        ['-vf', `trim=end_frame=${count},reverse,setpts=N/(${rate}*TB)`, ...encode, ...CONSTANT_QUALITY],
        ['-frames:v', String(count), ...limit, '-y', chunk],
      )
      if ((await countFrames(probe, chunk, signal)) !== count)
        throw codedError('VIDEO_FOOTAGE_CHUNK_INVALID', 'Нарушена последовательность кадров обратного футажа.')
      parts.push(chunk)
      end = first
    }

    const list = join(folder, 'parts.txt')
    const lines = parts.map((part) => `file '${part.replaceAll("'", "'\\''")}'\n`)
    await writeFile(list, lines.join(''), { mode: 0o600 })
    const path = join(folder, 'result.mp4')
    await ffmpeg(
      ['-f', 'concat', '-safe', '0', '-i', list, '-map', '0:v:0', '-an', '-c', 'copy', ...timescale],
      ['-movflags', '+faststart', '-fs', String(maxFileBytes), '-y', path],
    )
    if ((await countFrames(probe, path, signal)) !== cycleLength(forwardFrameCount))
      throw codedError('VIDEO_FOOTAGE_FRAME_COUNT_INVALID', 'Футаж не содержит всех прямых и обратных кадров.')
    return { path, forwardFrameCount }
  }

  /** The frames really read: fewer than wanted when the source ends earlier, never a file cut by its size limit. */
  async function checkReference(path: string, wanted: number, step: number, signal: AbortSignal): Promise<number> {
    const probed = await probe(path, { signal })
    const frames = Number(videoStream(probed).nb_frames)
    const duration = Number(probed.format?.duration)
    const { size } = await stat(path)
    const complete =
      Number.isInteger(frames) &&
      frames >= 1 &&
      frames <= wanted &&
      Math.abs(duration - frames * step) <= step / 2 &&
      size < fileLimit * 0.95
    if (complete) return frames
    throw codedError(
      'VIDEO_FOOTAGE_REFERENCE_INCOMPLETE',
      'Футаж не подготовлен целиком: превышен размер кэша или исходное видео не прочитано.',
    )
  }
}

export async function countFrames(probe: ProbeMediaFile, path: string, signal: AbortSignal): Promise<number> {
  return Number(videoStream(await probe(path, { signal })).nb_frames)
}
