import { ownField } from '#contracts/core/shape.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'

const DOCUMENT = 'runningQueue'

/**
 * Keeps the step that a queue stands at, and tells of a queue that ended with the page before this one. A power cut must find it on
 * the disk: the page's own storage gets there minutes later.
 */
export function createQueueBookmark(document: Document, preferences: Pick<PreferenceClient, 'get' | 'set'>) {
  const notice = createTroubleNotice({ document, title: 'Очередь' })
  let left = preferences.get(DOCUMENT)
  /** Where the queue ended, until the next one runs. */
  let interruption: { readonly projectId: string; readonly text: string } | undefined

  return Object.freeze({
    keep(projectId: string, step: string): void {
      interruption = undefined
      notice.hide()
      void preferences.set(DOCUMENT, { projectId, step })
    },
    clear: (): void => void preferences.set(DOCUMENT, {}),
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
