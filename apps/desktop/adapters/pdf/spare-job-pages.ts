import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { PdfJobPage } from './pdf-job-page.ts'

/** So long the others wait for one that is slow. */
const PATIENCE_MS = 1_500

/**
 * Pages for what nobody waits for, one work after another. One that takes long keeps its page to itself, and the next ones
 * get another.
 */
export function createSpareJobPages(createJobPage: () => PdfJobPage) {
  const queue = createSerialQueue()
  const busy = new Set<PdfJobPage>()
  let spare = createJobPage()
  let disposed = false

  function run(work: (jobs: PdfJobPage) => Promise<unknown>): void {
    void queue.run(async () => {
      const own = spare
      // What has not begun by then may be wanted: it is drawn elsewhere sooner.
      if (!disposed) await own.start().catch(() => undefined)
      if (disposed) return
      let patience: NodeJS.Timeout | undefined
      const done = work(own).then(
        () => true,
        () => true,
      )
      const isDone = await Promise.race([
        done,
        new Promise<false>((resolve) => (patience = setTimeout(resolve, PATIENCE_MS, false))),
      ])
      clearTimeout(patience)
      if (isDone || disposed) return
      busy.add(own)
      spare = createJobPage()
      void spare.start().catch(() => undefined)
      void done.then(() => {
        busy.delete(own)
        own.stop()
      })
    })
  }

  return Object.freeze({
    run,
    close: (documentId: string): void => void spare.close(documentId).catch(() => undefined),
    dispose(): void {
      disposed = true
      for (const page of [spare, ...busy]) page.stop()
    },
  })
}

export type SpareJobPages = ReturnType<typeof createSpareJobPages>
