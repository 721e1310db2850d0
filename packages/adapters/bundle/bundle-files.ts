import { fork, type ChildProcess } from 'node:child_process'
import { noSpace } from './bundle-limits.ts'
import { readStudioBundle, type OpenedBundle } from './read-studio-bundle.ts'
import { writeStudioBundle, type WrittenBundle } from './write-studio-bundle.ts'

/** What the process is started for. */
export type BundleTask =
  | { readonly write: string; readonly manifest: unknown; readonly portable: boolean }
  | { readonly read: string; readonly assetDirectory: string }

export type BundleAnswer = { readonly result: WrittenBundle | OpenedBundle } | { readonly fault: string }

/** Time to clear up. A share that never answers would hold the process, and with it the end of the studio, for ever. */
const ENDING_MS = 3_000

/** The process's whole work. */
export const runBundleTask = (task: BundleTask, signal: AbortSignal): Promise<WrittenBundle | OpenedBundle> =>
  'write' in task
    ? writeStudioBundle(task.write, task.manifest, { portable: task.portable, signal })
    : readStudioBundle(task.read, { assetDirectory: task.assetDirectory, signal })

/** Reads and writes bundles in processes of their own: the media of a whole show go through while another is on air. */
export function createBundleFiles({ script, assetDirectory }: { readonly script: string; readonly assetDirectory: string }) {
  const running = new Map<ChildProcess, Promise<unknown>>()
  let writing = 0

  function run<Result>(task: BundleTask): Promise<Result> {
    const worker = fork(script, { stdio: ['ignore', 'inherit', 'inherit', 'ipc'], serialization: 'advanced' })
    const result = new Promise<Result>((resolve, reject) => {
      worker.once('message', (answer: BundleAnswer) => {
        if ('result' in answer) return resolve(answer.result as Result)
        const error = new Error(answer.fault)
        reject(/ENOSPC|EDQUOT/.test(answer.fault) ? noSpace(error) : error)
      })
      worker.once('error', reject)
      worker.once('close', () => {
        running.delete(worker)
        reject(new Error('Работа с набором прервана.'))
      })
    })
    running.set(worker, new Promise((resolve) => worker.once('close', resolve)))
    worker.send(task, () => undefined)
    return result
  }

  async function end(worker: ChildProcess, ended: Promise<unknown>): Promise<void> {
    if (worker.connected) worker.disconnect()
    let timer: NodeJS.Timeout | undefined
    await Promise.race([ended, new Promise((resolve) => (timer = setTimeout(resolve, ENDING_MS)))])
    clearTimeout(timer)
    worker.kill('SIGKILL')
  }

  return Object.freeze({
    write(target: string, manifest: unknown, portable: boolean): Promise<WrittenBundle> {
      writing += 1
      return run<WrittenBundle>({ write: target, manifest, portable }).finally(() => (writing -= 1))
    },
    isWriting: () => writing > 0,
    read: (file: string) => run<OpenedBundle>({ read: file, assetDirectory }),
    /** Stops what is under way and lets it clear up behind itself. */
    async dispose(): Promise<void> {
      await Promise.all([...running].map(([worker, ended]) => end(worker, ended)))
    },
  })
}

export type BundleFiles = ReturnType<typeof createBundleFiles>
