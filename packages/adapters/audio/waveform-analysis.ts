import { execFile } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { toText } from '#contracts/core/to-text.ts'
import type { Waveform } from '#contracts/player/player-files.ts'
import { lookAt } from '../files/media-files.ts'

export interface WaveformAnalyzerOptions {
  readonly resolveBinary: (tool: 'ffmpeg') => string
}

const VALUES_PER_SECOND = 400
const LIMITS = { timeout: 60_000, maxBuffer: 64 * 1024 * 1024, killSignal: 'SIGKILL', encoding: 'buffer' } as const
const KEPT = 64
const [FEWEST, USUAL, MOST] = [32, 240, 320]

/** One channel of absolute values, few enough to hold an evening of music. */
const decoding = (path: string) => [
  ...['-hide_banner', '-loglevel', 'error', '-i', path, '-map', '0:a:0', '-vn'],
  ...[
    '-af',
    'aformat=channel_layouts=mono,aeval=abs(val(0))',
    '-ac',
    '1',
    '-ar',
    String(VALUES_PER_SECOND),
    '-f',
    'f32le',
    'pipe:1',
  ],
]

function peaksOf(output: Buffer, points: number): readonly number[] {
  const values = new DataView(output.buffer, output.byteOffset, output.byteLength)
  const count = Math.floor(output.byteLength / 4)
  return Array.from({ length: points }, (_, point) => {
    const begin = Math.floor((point * count) / points)
    const end = Math.min(count, Math.max(begin + 1, Math.floor(((point + 1) * count) / points)))
    let peak = 0
    for (let index = begin; index < end; index++) {
      const value = Math.abs(values.getFloat32(index * 4, true))
      if (value > peak && value < Infinity) peak = value
    }
    return Math.round(Math.min(1, peak) * 1000) / 1000
  })
}

/** Finds out how the sound of files looks. The last results are kept for as long as their files stay the same. */
export function createWaveformAnalyzer({ resolveBinary }: WaveformAnalyzerOptions) {
  const known = new Map<string, Waveform>()
  const running = new Map<string, Promise<Waveform>>()
  const closing = new AbortController()

  function decode(path: string): Promise<Buffer> {
    const tool = resolveBinary('ffmpeg')
    return new Promise((resolve, reject) => {
      const child = execFile(tool, decoding(path), { ...LIMITS, signal: closing.signal }, (error, stdout, stderr) => {
        if (!error) return resolve(stdout)
        const isLate = error.killed === true && error.signal === LIMITS.killSignal
        const message = isLate ? 'Анализ формы волны превысил время ожидания.' : stderr.toString().trim() || errorMessage(error)
        return reject(codedError('PLAYER_WAVEFORM_FAILURE', message, { cause: error }))
      })
      // The show goes first.
      if (child.pid !== undefined) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL)
    })
  }

  async function analyzeAnew(key: string, path: string, points: number): Promise<Waveform> {
    try {
      const output = await decode(path)
      const result = { waveform: peaksOf(output, points), duration: output.byteLength / 4 / VALUES_PER_SECOND }
      known.set(key, result)
      for (const oldest of known.keys()) {
        if (known.size <= KEPT) break
        known.delete(oldest)
      }
      return result
    } finally {
      running.delete(key)
    }
  }

  return Object.freeze({
    async analyze(location: unknown, wanted: unknown = USUAL): Promise<Waveform> {
      const points = Math.min(MOST, Math.max(FEWEST, Math.round(Number(wanted)) || USUAL))
      const path = toText(location)
      const status = path === '' ? undefined : await lookAt(path).catch(() => undefined)
      if (!status) throw new Error('PLAYER_WAVEFORM_FILE_NOT_FOUND')
      const key = [path, status.size, status.mtimeMs, points].join(':')
      const ready = known.get(key)
      if (ready) return ready
      const work = running.get(key) ?? analyzeAnew(key, path, points)
      running.set(key, work)
      return work
    },
    dispose: (): void => closing.abort(),
  })
}

export type WaveformAnalyzer = ReturnType<typeof createWaveformAnalyzer>
