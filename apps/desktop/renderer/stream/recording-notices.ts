import { isRecording, recordedFiles } from '#contracts/record/record-output-snapshot.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import type { OutputStatus } from './stream-output-controls.ts'

/** A recording may end while the operator works elsewhere: nobody would miss it before the show is over. */
export function createRecordingNotices(document: Document) {
  const stopped = createTroubleNotice({ document, title: 'Запись остановлена' })
  const frames = createTroubleNotice({ document, title: 'Запись' })
  const saved = createTroubleNotice({ document, title: 'Запись', shownForMs: 12_000, isGood: true })
  const brokenOff = createTroubleNotice({ document, title: 'Запись' })
  let before = { state: 'idle', trouble: '', endings: 0 }

  return {
    follow({ state, lastError, lastResult, brokenOff: endings = [] }: OutputStatus): void {
      if (state !== 'failed') stopped.hide()
      else if (before.state !== 'failed') stopped.show(userFacingError(lastError))

      const trouble = state === 'recording' ? (lastError ?? '') : ''
      if (trouble === '') frames.hide()
      else if (trouble !== before.trouble) frames.show(userFacingError(trouble))

      if (isRecording(state)) saved.hide()
      else if (state === 'completed' && isRecording(before.state) && lastResult)
        saved.show(...recordedFiles(lastResult).map((path) => `Запись сохранена: ${path}`))

      for (const { files, unfinished } of endings.slice(before.endings)) {
        for (const path of files) brokenOff.add(`Прерванная запись сохранена: ${path}`)
        if (unfinished) brokenOff.add(userFacingError(unfinished))
      }
      before = { state, trouble, endings: endings.length }
    },
    dispose(): void {
      for (const notice of [stopped, frames, saved, brokenOff]) notice.dispose()
    },
  }
}
