import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import { missingFilesText } from '#domain/project/missing-files-text.ts'
import { describeMaterialImportFailure, failedFileName } from '../material/describe-material-import-failure.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import { projectFileName, type LeftOut, type ProjectShellActions } from './project-shell-controller.ts'
import type { ProjectShellSnapshot, RecentProject } from './project-shell-read-model.ts'

const UNTITLED = 'Новый проект'

type Problem = NonNullable<ProjectShellSnapshot['error']>

/** Its own message is the file system's, and would sound as if the project had not been saved. */
const RECENT_LIST_FAILED = 'Список недавних проектов не обновлён. Проверьте место на диске и разрешения.'

/** Warnings are written for the operator, but this one repeats what others said of their failures. */
const RESTORE_FAILED = 'PROJECT_RUNTIME_RESTORE_FAILED'

function warningText(warning: Problem): string {
  if (warning.code === 'RECENT_PROJECTS_UPDATE_FAILED') return RECENT_LIST_FAILED
  return warning.code === RESTORE_FAILED ? userFacingError(warning) : warning.message
}

/** A project of the previous generation was opened, and this is what of it did not come along. */
const CONVERTED = 'LEGACY_PROJECT_IMPORTED'

function leftBehind(report: unknown): readonly string[] {
  const [captures, notes] = [ownField(report, 'sessionSources'), ownField(report, 'notes')]
  return [
    ...(Number(captures) > 0 ? [`Камеры и захваты не перенесены: ${toText(captures)}. Добавьте их заново.`] : []),
    ...(Array.isArray(notes) ? notes.map(toText) : []),
  ]
}

/** What of a warning the operator has to read in full, line by line. */
function warningLines(warning: Problem & { readonly details?: unknown }): readonly string[] {
  if (warning.code === CONVERTED) return [warning.message, ...leftBehind(warning.details)]
  const failures = ownField(warning.details, 'failures')
  if (warning.code !== RESTORE_FAILED || !Array.isArray(failures)) return [warningText(warning)]
  return failures.map((failure: unknown) => {
    const missing = ownField(failure, 'details')
    if (ownField(failure, 'code') !== 'PROJECT_FILES_UNAVAILABLE' || !Array.isArray(missing)) return userFacingError(failure)
    return missingFilesText(missing.map((file: unknown) => toText(ownField(file, 'name'))))
  })
}

function problemText({ error, warning }: ProjectShellSnapshot): string | undefined {
  if (error) return userFacingError(error)
  return warning ? warningText(warning) : undefined
}

function statusText(snapshot: ProjectShellSnapshot): string {
  if (snapshot.status === 'busy') return 'Выполняется…'
  return problemText(snapshot) ?? (snapshot.runtimeStatus === 'restoring' ? 'Восстановление источников…' : 'Готово')
}

/** Every project starts with the same title; once it has a file, the operator knows it by the file's name. */
const shownTitle = (title: string, location: string | null) =>
  location !== null && (title === '' || title === UNTITLED) ? projectFileName(location) : title

/** Projects from several people are often called alike: those are told apart by their folders. */
function recentNames(projects: readonly RecentProject[]): readonly string[] {
  const names = projects.map(({ location, title }) => shownTitle(title, location))
  return projects.map(({ location }, index) => {
    const name = names[index] ?? ''
    if (names.indexOf(name) === names.lastIndexOf(name)) return name
    return `${name} · ${fileNameOf(location.slice(0, -fileNameOf(location).length - 1))}`
  })
}

/** The one message that only tells what went well. */
const RESUMED = 'PROJECT_UNSAVED_WORK_RESUMED'

/** Most commands are over before anybody could read that one runs. */
const BUSY_SHOWN_AFTER = 250

/** What the header says of the open project, and its buttons. */
export function createProjectHeaderView(document: Document) {
  const title = pageElement(document, '#projectTitle')
  const meta = pageElement(document, '#projectMeta')
  const status = pageElement(document, '#projectStatus')
  const recentList = pageElement(document, '#recentProjects')
  const button = (id: string) => pageElement<HTMLButtonElement>(document, `#${id}`)
  const [create, open, save, saveAs, recover] = [
    button('projectCreate'),
    button('projectOpen'),
    button('projectSave'),
    button('projectSaveAs'),
    button('projectRecover'),
  ]
  const warningNotice = createTroubleNotice({ document, title: 'Проект' })
  const resumedNotice = createTroubleNotice({ document, title: 'Проект', shownForMs: 12_000, isGood: true })
  const leftOutNotice = createTroubleNotice({ document, title: 'Сохранено не всё' })
  const bindings = new AbortController()
  const { signal } = bindings
  let reported = ''
  let shownWarning: ProjectShellSnapshot['warning'] = null
  let shownProjects: readonly RecentProject[] = []
  let busyTimer: ReturnType<typeof setTimeout> | undefined
  /** The button that had the focus when it was switched off: it gets it back. */
  let left: HTMLElement | null = null

  /** One problem is reported once, however many snapshots carry it. */
  function reportProblem(snapshot: ProjectShellSnapshot): void {
    const { code = '', message = '' } = snapshot.error ?? snapshot.warning ?? {}
    const text = problemText(snapshot)
    const key = `${code}:${message}`
    if (text !== undefined && key !== reported)
      reportRuntimeError(document, { source: 'project', code, message: text, isReadable: true })
    reported = key
  }

  /** The line in the header has room for a few words only. What is over goes by itself. */
  function showWarning({ warning }: ProjectShellSnapshot): void {
    if (deepEqual(warning, shownWarning)) return
    shownWarning = warning
    const lines = warning ? warningLines(warning) : []
    // These two end an opening: what it has just told of missing files stays.
    if (warning?.code === RESUMED) return resumedNotice.show(...lines)
    if (warning?.code === CONVERTED) return lines.forEach(warningNotice.add)
    for (const notice of [warningNotice, resumedNotice]) notice.hide()
    if (warning) warningNotice.show(...lines)
  }

  function renderRecent(projects: readonly RecentProject[]): void {
    // A button must not vanish between being pressed and let go.
    if (deepEqual(projects, shownProjects)) return
    shownProjects = projects
    const names = recentNames(projects)
    recentList.replaceChildren(
      ...projects.map(({ location }, index) =>
        element(
          document,
          'button',
          { type: 'button', translate: 'no', title: location, 'data-location': location },
          element(document, 'span', { class: 'one-line' }, names[index] ?? ''),
        ),
      ),
    )
  }

  function setEnabled(target: HTMLButtonElement, enabled: boolean): void {
    if (!enabled && target === document.activeElement) left = target
    target.disabled = !enabled
    if (!enabled || left !== target) return
    left = null
    if (document.activeElement === document.body) target.focus({ preventScroll: true })
  }

  function renderState(snapshot: ProjectShellSnapshot): void {
    const idle = snapshot.status !== 'busy'
    const words = statusText(snapshot)
    // Written anew, the same words would be read aloud again.
    if (status.textContent !== words) {
      status.textContent = words
      // The line has room for a few words only.
      status.title = words
    }
    setEnabled(save, snapshot.canSave && idle)
    setEnabled(recover, snapshot.location !== null && idle)
  }

  return {
    render(snapshot: ProjectShellSnapshot): void {
      const { location, revision, recentProjects } = snapshot
      reportProblem(snapshot)
      showWarning(snapshot)
      title.textContent = shownTitle(snapshot.title, location)
      title.translate = title.textContent === UNTITLED
      meta.title = location ?? ''
      meta.textContent = location ? `${location} · ревизия ${revision}` : 'Проект ещё не сохранён'
      if (snapshot.status === 'busy') busyTimer ??= setTimeout(() => renderState(snapshot), BUSY_SHOWN_AFTER)
      else {
        clearTimeout(busyTimer)
        busyTimer = undefined
        renderState(snapshot)
      }
      renderRecent(recentProjects)
    },
    bind(actions: ProjectShellActions): void {
      create.addEventListener('click', () => void actions.create(), { signal })
      open.addEventListener('click', () => void actions.open(), { signal })
      save.addEventListener('click', () => void actions.save(), { signal })
      saveAs.addEventListener('click', () => void actions.saveAs(), { signal })
      recover.addEventListener('click', () => void actions.recover(), { signal })
      recentList.addEventListener(
        'click',
        ({ target }) => {
          const location = target instanceof Element && target.closest<HTMLElement>('[data-location]')?.dataset.location
          if (!location) return
          recentList.hidePopover()
          void actions.openRecent(location)
        },
        { signal },
      )
    },
    reportSaveError: (error: unknown) =>
      showStudioDialog(document, {
        title: 'Не удалось сохранить проект',
        text: userFacingError(error),
        notice: true,
        acceptLabel: 'Понятно',
      }),
    reportLeftOut: ({ refused, notAdded }: LeftOut) =>
      leftOutNotice.show(
        ...refused,
        ...notAdded.map(
          (failure) => `Файл ${failedFileName(failure)} не добавлен. ${describeMaterialImportFailure(failure).reason}`,
        ),
      ),
    /** Answers whether the operator wants the copy from before the last save instead. */
    async reportOpenError(error: unknown): Promise<boolean> {
      const isDamaged = failureCode(error) === 'PROJECT_FILE_DAMAGED'
      const answer = await showStudioDialog(document, {
        title: 'Не удалось открыть проект',
        text: userFacingError(error),
        ...(isDamaged ? { acceptLabel: 'Вернуть копию' } : { notice: true, acceptLabel: 'Понятно' }),
      })
      return isDamaged && answer === true
    },
    dispose(): void {
      clearTimeout(busyTimer)
      warningNotice.dispose()
      resumedNotice.dispose()
      leftOutNotice.dispose()
      bindings.abort()
    },
  }
}
