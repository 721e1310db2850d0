import { parentPort, workerData } from 'node:worker_threads'
import { runBundleTask, type BundleTask } from '#adapters/bundle/bundle-files.ts'

const stop = new AbortController()
parentPort?.once('message', () => stop.abort())
parentPort?.postMessage(await runBundleTask(workerData as BundleTask, stop.signal))
parentPort?.close()
