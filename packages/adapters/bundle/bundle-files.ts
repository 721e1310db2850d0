import { Worker } from 'node:worker_threads'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { noSpace } from './bundle-limits.ts'
import { readStudioBundle, type OpenedBundle } from './read-studio-bundle.ts'
import { writeStudioBundle, type WrittenBundle } from './write-studio-bundle.ts'

/** What the thread is started for. */
export type BundleTask =
  | { readonly write: string; readonly manifest: unknown; readonly portable: boolean }
  | { readonly read: string; readonly assetDirectory: string }

/** The thread's whole work. */
export const runBundleTask = (task: BundleTask, signal: AbortSignal): Promise<WrittenBundle | OpenedBundle> =>
  'write' in task
    ? writeStudioBundle(task.write, task.manifest, { portable: task.portable, signal })
    : readStudioBundle(task.read, { assetDirectory: task.assetDirectory, signal })

/** Reads and writes bundles on threads of their own: the media of a whole show go through while another is on air. */
export function createBundleFiles({ script, assetDirectory }: { readonly script: string; readonly assetDirectory: string }) {
  const running = new Map<Worker, Promise<unknown>>()

  function run<Result>(task: BundleTask): Promise<Result> {
    const worker = new Worker(script, { workerData: task })
    const result = new Promise<Result>((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', (error) => reject(/ENOSPC|EDQUOT/.test(errorMessage(error)) ? noSpace(error) : error))
      worker.once('exit', () => {
        running.delete(worker)
        reject(new Error('Работа с набором прервана.'))
      })
    })
    running.set(worker, new Promise((resolve) => worker.once('exit', resolve)))
    return result
  }

  return Object.freeze({
    write: (target: string, manifest: unknown, portable: boolean) => run<WrittenBundle>({ write: target, manifest, portable }),
    read: (file: string) => run<OpenedBundle>({ read: file, assetDirectory }),
    /** Stops what is under way and waits until it has cleared up behind itself. */
    async dispose(): Promise<void> {
      for (const worker of running.keys()) worker.postMessage('stop')
      await Promise.all(running.values())
    },
  })
}

export type BundleFiles = ReturnType<typeof createBundleFiles>
