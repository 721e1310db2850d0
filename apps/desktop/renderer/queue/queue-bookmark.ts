import { ownField } from '#contracts/core/shape.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'

const KEY = 'lyr2.running-queue.v1'

function read(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null')
  } catch {
    return null
  }
}

/** Keeps the step that a queue stands at, and tells of a queue that ended with the page before this one. */
export function createQueueBookmark(document: Document, storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
  const notice = createTroubleNotice({ document, title: 'Очередь' })
  let left = read(storage.getItem(KEY))
  /** Where the queue ended, until the next one runs. */
  let interruption: { readonly projectId: string; readonly text: string } | undefined

  return Object.freeze({
    keep(projectId: string, step: string): void {
      interruption = undefined
      notice.hide()
      storage.setItem(KEY, JSON.stringify({ projectId, step }))
    },
    clear: (): void => storage.removeItem(KEY),
    interruption: () => interruption?.text ?? '',
    /** Tells once at which step of this project the page before this one ended. */
    openProject(projectId: string): void {
      if (projectId !== interruption?.projectId) interruption = undefined
      const step = ownField(left, 'projectId') === projectId ? ownField(left, 'step') : undefined
      left = null
      if (typeof step !== 'string') return
      interruption = { projectId, text: `Очередь остановлена на шаге «${step}»: окно студии открылось заново.` }
      notice.show(interruption.text)
    },
    dispose: notice.dispose,
  })
}
