import { codedError } from '#contracts/core/coded-error.ts'
import { videoFrameRate } from '#domain/video/video-frame-rate.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'

export interface ProbedStream {
  readonly codec_type?: string
  readonly width?: number
  readonly height?: number
  /** How much wider than high its pixels are. */
  readonly sample_aspect_ratio?: string
  /** "progressive", or which lines of a picture come first. */
  readonly field_order?: string
  /** How its numbers stand for light. */
  readonly color_transfer?: string
  readonly avg_frame_rate?: string
  readonly r_frame_rate?: string
  readonly nb_frames?: string
  /** Seconds. */
  readonly start_time?: string
  readonly duration?: string
  readonly tags?: {
    /** Where its last picture ends: "00:01:30.023000000". */
    readonly DURATION?: string
    readonly NUMBER_OF_FRAMES?: string
  }
  readonly side_data_list?: readonly { readonly rotation?: unknown }[]
}

/** What ffprobe tells of a file, in its own words. */
export interface ProbedFile {
  readonly streams?: readonly ProbedStream[]
  readonly format?: { readonly start_time?: string; readonly duration?: string }
}

export type ProbeMediaFile = (path: string, options?: { readonly signal?: AbortSignal }) => Promise<ProbedFile>

const ENTRIES = [
  'stream=codec_type,width,height,sample_aspect_ratio,field_order,color_transfer,avg_frame_rate,r_frame_rate,nb_frames,start_time,duration',
  'stream_tags=DURATION,NUMBER_OF_FRAMES,alpha_mode',
  'stream_side_data=rotation',
  'format=start_time,duration',
].join(':')

export function createProbeMediaFile(run: RunMediaTool): ProbeMediaFile {
  return async (path, { signal } = {}) => {
    const args = ['-v', 'error', '-show_entries', ENTRIES, '-of', 'json', path]
    const { stdout } = await run('ffprobe', args, { signal, capture: true, timeoutMs: 30_000, maxBytes: 1024 * 1024 })
    try {
      return JSON.parse(stdout) as ProbedFile
    } catch (cause) {
      throw codedError('VIDEO_PROBE_FAILED', 'Не удалось прочитать сведения о видео.', { cause })
    }
  }
}

/**
 * How many pictures lie in a file that does not tell it, by the times of its first and its last one. `end` is in seconds of the
 * file's own clock; 0 when there is no picture near it, or none that is soon found.
 */
export function createCountPictures(run: RunMediaTool) {
  return async (
    path: string,
    { end, frameRate, signal }: { readonly end: number; readonly frameRate: string; readonly signal: AbortSignal },
  ): Promise<number> => {
    const places = `%+#1,${Math.max(0, end - 1)}%`
    const args = ['-v', 'error', '-select_streams', 'v:0', '-read_intervals', places, '-show_entries', 'packet=pts_time,dts_time']
    const limits = { signal, capture: true, timeoutMs: 5_000, maxBytes: 1024 * 1024 }
    const { stdout } = await run('ffprobe', [...args, '-of', 'csv=p=0', path], limits).catch(() => ({ stdout: '' }))
    const packets = stdout
      .trim()
      .split('\n')
      .map((line) => line.split(',').map(Number.parseFloat))
    // Some formats don't tell of every picture when it is shown, others not when it is decoded.
    const column = packets.every(([shown]) => Number.isFinite(shown)) ? 0 : 1
    const [first = 0, ...others] = packets.map((times) => times[column] ?? Number.NaN).filter(Number.isFinite)
    const { numerator, denominator } = videoFrameRate(frameRate)
    return others.length > 0 ? Math.round(((Math.max(...others) - first) * numerator) / denominator) + 1 : 0
  }
}

/** Seconds of a file that does not tell them, as live recordings don't; 0 when it takes too long to read it to its end. */
export function createMeasureLength(run: RunMediaTool) {
  return async (path: string, { signal }: { readonly signal: AbortSignal }): Promise<number> => {
    const input = ['-v', 'error', '-nostdin', '-i', path, '-map', '0:v:0', '-map', '0:a?', '-c', 'copy']
    const limits = { signal, capture: true, timeoutMs: 30_000, maxBytes: 1024 * 1024 }
    const args = [...input, '-progress', 'pipe:1', '-f', 'null', '-']
    const { stdout } = await run('ffmpeg', args, limits).catch(() => ({ stdout: '' }))
    const [, microseconds = 0] = [...stdout.matchAll(/^out_time_us=(\d+)/gm)].at(-1) ?? []
    return Number(microseconds) / 1e6
  }
}

export const videoStream = ({ streams = [] }: ProbedFile): ProbedStream =>
  streams.find((stream) => stream.codec_type === 'video') ?? {}
