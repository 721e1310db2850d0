import { spawn, type ChildProcess } from 'node:child_process'
import { codedError } from '#contracts/core/coded-error.ts'
import type { DrawnThumbnail } from './draw-thumbnail.ts'
import { limitWork } from './limit-work.ts'

export interface ThumbnailOrder {
  readonly path: string
  readonly maxPixels: number
}

export type ThumbnailAnswer = DrawnThumbnail | { readonly fault: string }

export interface ThumbnailProcessesOptions {
  /** Runs in each process and answers every order. */
  readonly script: string
  /** What one process may hold, however a file lies about its size. */
  readonly maxBytes: number
  /** How long a process waits for the next picture. */
  readonly idleMs?: number
}

interface Turn {
  resolve(answer: ThumbnailAnswer): void
  reject(error: Error): void
}

/**
 * Processes that read one picture after another: starting one takes far longer than reading a small picture. A file made to
 * crash or to swell a decoder ends only its process, and the next picture gets a new one.
 */
export function createThumbnailProcesses({ script, maxBytes, idleMs = 10_000 }: ThumbnailProcessesOptions) {
  const idle = new Map<ChildProcess, NodeJS.Timeout>()
  const turns = new Map<ChildProcess, Turn>()

  /** Behind the studio's own work. */
  function start(): ChildProcess {
    const bounded = ['-n', '10', 'prlimit', `--data=${maxBytes}`, process.execPath, script]
    const worker = spawn('nice', bounded, { stdio: ['ignore', 'ignore', 'ignore', 'ipc'], serialization: 'advanced' })
    worker.on('message', (answer) => turns.get(worker)?.resolve(answer as ThumbnailAnswer))
    worker.on('error', (error) => turns.get(worker)?.reject(error))
    worker.on('close', (code) => {
      forget(worker)
      // Pictures end their process by a signal. One that ends by itself could not even begin.
      const isMissing = code !== null
      const error = isMissing
        ? codedError('IMAGE_DECODER_MISSING', 'Программа обработки изображений не запускается.')
        : new Error('The picture has ended its decoder')
      turns.get(worker)?.reject(error)
    })
    return worker
  }

  function forget(worker: ChildProcess): void {
    clearTimeout(idle.get(worker))
    idle.delete(worker)
  }

  function end(worker: ChildProcess): void {
    // It takes a moment to end, and the next picture may come in that moment.
    forget(worker)
    worker.kill('SIGKILL')
  }

  async function draw(order: ThumbnailOrder, signal: AbortSignal): Promise<DrawnThumbnail> {
    signal.throwIfAborted()
    const [worker = start()] = idle.keys()
    forget(worker)
    const stop = () => end(worker)
    signal.addEventListener('abort', stop)
    const endLimit = limitWork(worker)
    try {
      const answer = await new Promise<ThumbnailAnswer>((resolve, reject) => {
        turns.set(worker, { resolve, reject })
        // When it can't be reached any more, its end is told next.
        worker.send(order, () => undefined)
      })
      if ('fault' in answer) throw new Error(answer.fault)
      return answer
    } finally {
      endLimit()
      turns.delete(worker)
      signal.removeEventListener('abort', stop)
      if (worker.connected && !signal.aborted) idle.set(worker, setTimeout(stop, idleMs))
    }
  }

  return Object.freeze({
    draw,
    dispose(): void {
      for (const worker of idle.keys()) end(worker)
    },
  })
}

export type ThumbnailProcesses = ReturnType<typeof createThumbnailProcesses>
