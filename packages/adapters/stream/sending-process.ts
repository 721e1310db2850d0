import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { codedError } from '#contracts/core/coded-error.ts'
import type { StreamProfile } from '#contracts/stream/stream-profile.ts'

export interface SendingProcessOptions {
  readonly ffmpegPath: string
  readonly endpoint: string
  readonly target: string
  readonly profile: StreamProfile
  readonly onErrorLine: (line: string) => void
  readonly onProgress: (text: string) => void
  /** It could not be started, or not be sent a signal. */
  readonly onError: (error: Error) => void
  readonly onClose: () => void
}

/** ffmpeg finds the end of the application by itself, but also takes a slash in the signature of a key for it. */
function signedKey(endpoint: string, target: string): readonly string[] {
  const key = target.slice(endpoint.length + 1)
  const application = /^\w+:\/\/[^/]+\/(.+)/.exec(endpoint)?.[1]
  return application && /^[^/]*\?.*\//.test(key) ? ['-rtmp_app', application, '-rtmp_playpath', key] : []
}

const sendingArguments = ({ profile, endpoint, target }: SendingProcessOptions): readonly string[] => [
  ...['-hide_banner', '-nostdin', '-xerror'],
  ...['-loglevel', 'warning', '-nostats', '-stats_period', '0.1'],
  ...['-progress', 'pipe:3'],
  ...['-copyts', '-f', 'matroska', '-i', 'pipe:0'],
  ...['-map', '0:v:0', '-map', '0:a:0'],
  ...['-c:v', 'copy', '-c:a', 'aac', '-b:a', `${profile.audioBitrateKbps}k`],
  ...['-ar', '48000', '-ac', '2'],
  // The key goes to nobody who only claims to be the server.
  ...(/^rtmps:/i.test(target) ? ['-tls_verify', '1'] : []),
  ...signedKey(endpoint, target),
  ...['-flvflags', 'no_duration_filesize', '-f', 'flv', target],
]

/** The program that talks to one server: it reads the studio's live container and sends what is in it. */
export function startSendingProcess(options: SendingProcessOptions) {
  const { ffmpegPath, onErrorLine, onProgress, onError, onClose } = options
  let closed = false
  let exitCode: number | null = null
  let signal: NodeJS.Signals | null = null
  let forced = false

  const child = spawn(ffmpegPath, sendingArguments(options), { stdio: ['pipe', 'ignore', 'pipe', 'pipe'] })
  const [input, , errors, reports] = child.stdio as [Writable, null, Readable, Readable, undefined]
  createInterface({ input: errors }).on('line', onErrorLine)
  reports.setEncoding('utf8').on('data', onProgress)
  child.on('error', onError)
  const exited = new Promise<void>((resolve) => {
    child.once('close', (code, endedBy) => {
      closed = true
      exitCode = code
      signal = endedBy
      resolve()
      onClose()
    })
  })

  async function exitsWithin(limitMs: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined
    const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, limitMs)))
    await Promise.race([exited, late])
    clearTimeout(timer)
    return closed
  }

  /** Waits for it to end by itself, then asks it to, then makes it. */
  async function end({
    patienceMs,
    terminateMs,
    killMs,
  }: Record<'patienceMs' | 'terminateMs' | 'killMs', number>): Promise<void> {
    if (await exitsWithin(patienceMs)) return
    forced = true
    child.kill('SIGTERM')
    if (await exitsWithin(terminateMs)) return
    child.kill('SIGKILL')
    if (await exitsWithin(killMs)) return
    throw codedError('STREAM_PROCESS_CLOSE_TIMEOUT', 'Процесс отправки не завершился после остановки.')
  }

  return Object.freeze({ input, end, state: () => ({ closed, exitCode, signal, forced }) })
}
