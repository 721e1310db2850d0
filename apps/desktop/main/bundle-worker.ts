import { runBundleTask, type BundleAnswer, type BundleTask } from '#adapters/bundle/bundle-files.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'

const stop = new AbortController()
// The studio needs it no longer, or is gone.
process.once('disconnect', () => stop.abort())

function answer(message: BundleAnswer): void {
  if (process.connected) process.send?.(message, undefined, undefined, () => process.connected && process.disconnect())
}

process.once('message', (task: BundleTask) => {
  runBundleTask(task, stop.signal).then(
    (result) => answer({ result }),
    (error: unknown) => answer({ fault: errorMessage(error) }),
  )
})
