import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import { codedError } from '#contracts/core/coded-error.ts'

const KILL_DELAY_MS = 1000
/** Longer than a busy machine needs to end a process. */
const LET_GO_DELAY_MS = 5000
const KEPT_ERROR_CHARACTERS = 65_536
const LONGEST_PAUSE_MS = 60_000

/** Starts a tool by its name. Throws when the tool is not to be found. */
export type SpawnMediaTool = (command: string, args: readonly string[], options: { readonly stdio: StdioOptions }) => ChildProcess

export interface MediaToolLimits {
  readonly signal?: AbortSignal
  /** Whether standard output is collected. */
  readonly capture?: boolean
  /** Counted from the start of the process. */
  readonly timeoutMs?: number
  /** Asked when that time is over, and again and again from then on: a tool that still gets on is not stopped. */
  readonly isGettingOn?: () => Promise<boolean>
  /** Most bytes of standard output. */
  readonly maxBytes?: number
}

export interface MediaToolResult {
  readonly stdout: string
}

export type RunMediaTool = (command: string, args: readonly string[], limits?: MediaToolLimits) => Promise<MediaToolResult>

export interface BoundedVideoProcessRunnerOptions {
  readonly spawnProcess?: SpawnMediaTool
  /** Most processes at once. */
  readonly concurrency?: number
  /** Most jobs waiting for a place. */
  readonly maxQueued?: number
}

interface Job {
  readonly command: string
  readonly args: readonly string[]
  readonly limits: MediaToolLimits
  readonly resolve: (result: MediaToolResult) => void
  readonly reject: (error: unknown) => void
}

export function preparationCancelled(): Error {
  return Object.assign(codedError('VIDEO_PREPARATION_CANCELLED', 'Подготовка видео отменена.'), { name: 'AbortError' })
}

/**
 * Runs ffmpeg, ffprobe and their like inside fixed limits of number, time and output. A tool that ignores being asked
 * to stop is killed a second later.
 */
export function createBoundedVideoProcessRunner({
  spawnProcess = (command, args, options) => spawn(command, args, options),
  concurrency = 2,
  maxQueued = 128,
}: BoundedVideoProcessRunnerOptions = {}) {
  const queue: Job[] = []
  const running = new Set<ReturnType<typeof superviseTool>>()
  let closed = false

  function run(command: string, args: readonly string[], limits: MediaToolLimits = {}): Promise<MediaToolResult> {
    if (closed) return Promise.reject(preparationCancelled())
    if (queue.length >= maxQueued)
      return Promise.reject(codedError('VIDEO_PROCESS_QUEUE_FULL', 'Слишком много материалов ожидают подготовки.'))
    return new Promise((resolve, reject) => {
      queue.push({ command, args: [...args], limits, resolve, reject })
      pump()
    })
  }

  function pump(): void {
    while (!closed && running.size < concurrency) {
      const job = queue.shift()
      if (!job) return
      try {
        start(job)
      } catch (error) {
        job.reject(error)
      }
    }
  }

  function start({ command, args, limits, resolve, reject }: Job): void {
    if (limits.signal?.aborted) throw preparationCancelled()
    const child = spawnProcess(command, args, { stdio: ['ignore', limits.capture ? 'pipe' : 'ignore', 'pipe'] })
    // The show goes before a tool that has time. Any other would run into its limit as soon as the machine is busy.
    if (limits.isGettingOn && child.pid !== undefined) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL)
    const tool = superviseTool(child, limits)
    running.add(tool)
    tool.result
      .finally(() => {
        running.delete(tool)
        pump()
      })
      .then(resolve, reject)
  }

  async function cancelAll(): Promise<void> {
    for (const job of queue.splice(0)) job.reject(preparationCancelled())
    const ending = [...running]
    for (const tool of ending) tool.abort(preparationCancelled())
    await Promise.allSettled(ending.map((tool) => tool.result))
  }

  async function dispose(): Promise<void> {
    if (closed) return
    closed = true
    await cancelAll()
  }

  return Object.freeze({
    run,
    cancelAll,
    dispose,
    diagnostics: () => ({ running: running.size, queued: queue.length, closed }),
  })
}

export type BoundedVideoProcessRunner = ReturnType<typeof createBoundedVideoProcessRunner>

/** Watches one process until it has closed. The first reason to stop it is the one reported. */
function superviseTool(
  child: ChildProcess,
  { signal, timeoutMs = 30_000, isGettingOn = async () => false, maxBytes = 1024 * 1024 }: MediaToolLimits,
) {
  const output: Buffer[] = []
  let outputBytes = 0
  let errors = ''
  let reason: Error | undefined
  let killTimer: NodeJS.Timeout | undefined
  let letGo = () => {}
  let isOver = false

  function abort(error: Error): void {
    if (reason) return
    reason = error
    child.kill('SIGTERM')
    killTimer = setTimeout(() => {
      child.kill('SIGKILL')
      // Whatever the tool itself has started may keep the pipes open; nobody waits for that.
      child.stdout?.destroy()
      child.stderr?.destroy()
      // One that asks a silent share can't even be killed: the next tool must not wait for its place.
      killTimer = setTimeout(letGo, LET_GO_DELAY_MS)
    }, KILL_DELAY_MS)
  }

  async function endLateTool(): Promise<void> {
    const isAlive = await isGettingOn().catch(() => false)
    if (isOver) return
    if (isAlive) timeLimit = setTimeout(() => void endLateTool(), Math.min(timeoutMs, LONGEST_PAUSE_MS))
    else abort(codedError('VIDEO_PROCESS_TIMEOUT', 'Подготовка видео превысила допустимое время.'))
  }
  let timeLimit = setTimeout(() => void endLateTool(), timeoutMs)
  const onSignal = () => abort(preparationCancelled())
  signal?.addEventListener('abort', onSignal, { once: true })
  if (signal?.aborted) onSignal()

  child.stdout?.on('data', (chunk: Buffer) => {
    outputBytes += chunk.length
    if (outputBytes > maxBytes) abort(codedError('VIDEO_PROCESS_OUTPUT_LIMIT', 'Ответ видеодекодера слишком большой.'))
    else output.push(chunk)
  })
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(-KEPT_ERROR_CHARACTERS)
  })

  const result = new Promise<MediaToolResult>((resolve, reject) => {
    function finish(exitCode: number | null, startFailure?: Error): void {
      isOver = true
      clearTimeout(timeLimit)
      clearTimeout(killTimer)
      signal?.removeEventListener('abort', onSignal)
      if (reason ?? startFailure) reject(reason ?? startFailure)
      else if (exitCode !== 0) reject(codedError('VIDEO_PROCESS_FAILED', errors || 'Не удалось обработать видео.'))
      else resolve({ stdout: Buffer.concat(output).toString('utf8') })
    }
    letGo = () => finish(null)
    child.once('close', (exitCode) => finish(exitCode))
    // The same event tells of signals that could not be sent; only a process without an id has never started.
    child.on('error', (error) => child.pid === undefined && finish(null, error))
  })

  return { abort, result }
}
