import { codedError } from '#contracts/core/coded-error.ts'
import type { RunMediaTool } from '../media/bounded-video-process-runner.ts'

export interface ProbedStream {
  readonly codec_type?: string
  readonly width?: number
  readonly height?: number
  /** How much wider than high its pixels are. */
  readonly sample_aspect_ratio?: string
  readonly avg_frame_rate?: string
  readonly r_frame_rate?: string
  readonly nb_frames?: string
  /** Seconds. */
  readonly start_time?: string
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
  readonly format?: { readonly duration?: string }
}

export type ProbeMediaFile = (path: string, options?: { readonly signal?: AbortSignal }) => Promise<ProbedFile>

const ENTRIES = [
  'stream=codec_type,width,height,sample_aspect_ratio,avg_frame_rate,r_frame_rate,nb_frames,start_time',
  'stream_tags=DURATION,NUMBER_OF_FRAMES',
  'stream_side_data=rotation',
  'format=duration',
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

export const videoStream = ({ streams = [] }: ProbedFile): ProbedStream =>
  streams.find((stream) => stream.codec_type === 'video') ?? {}
