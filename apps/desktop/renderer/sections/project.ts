import { errorMessage } from '#contracts/core/coded-error.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import type { MaterialImportFailure } from '../material/describe-material-import-failure.ts'
import { createMaterialsUnderWay, type MaterialsUnderWay } from '../material/materials-under-way.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import {
  createProjectShellController,
  projectFileName,
  type ProjectShellController,
  type SaveDecision,
} from '../project/project-shell-controller.ts'
import {
  createProjectShellReadModel,
  type ProjectShellReadModel,
  type ProjectShellSnapshot,
} from '../project/project-shell-read-model.ts'
import { createDomProjectShellView, type DomProjectShellView } from '../project/project-shell-view.ts'
import { element } from '../toolkit/element.ts'
import { confirmStudioAction, showStudioDialog, type StudioDialogRequest } from '../toolkit/studio-dialog.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { listLiveOutputs } from './outputs.ts'

declare module '../page-root.ts' {
  interface PageServices {
    projectReadModel: ProjectShellReadModel
    projectView: DomProjectShellView
    projectShell: ProjectShellController
    materialsUnderWay: MaterialsUnderWay
  }
  interface PageRegistries {
    /** Edits that wait in a pane: brought to the main process before a save. Fails with what can't be brought. */
    projectEdits: () => unknown
  }
}

const WRONG_FILE = '[PROJECT_FILE_TYPE_INVALID]'

/** A file that is no project is told in the page, and nothing opens. */
async function openProject({ bridge, document }: PageRoot): Promise<string | null> {
  try {
    return await bridge.projectDialogs.openProject()
  } catch (error) {
    const [, text] = errorMessage(error).split(WRONG_FILE)
    if (text === undefined) throw error
    await showStudioDialog(document, { title: 'Неверный файл', text: text.trim(), notice: true, acceptLabel: 'Понятно' })
    return null
  }
}

const UNTITLED = 'Новый проект'

const askAboutUnsavedWork =
  (root: PageRoot, wording: StudioDialogRequest) =>
  ({ location, title }: ProjectShellSnapshot): Promise<SaveDecision> => {
    const own = projectFileName(location) || title || UNTITLED
    return showStudioDialog(root.document, {
      filename: own === UNTITLED ? root.need('interfaceLanguage').text(own) : own,
      finderLabel: 'Выбрать папку…',
      cancelLabel: 'Отмена',
      ...wording,
    })
  }

const PICTURE_CHANGES = 'Идёт эфир или запись. С другим проектом сменится и картинка.'

const isOnAir = async (root: PageRoot) => (await listLiveOutputs(root)).length > 0

const askOnAir = async (root: PageRoot): Promise<boolean> =>
  !(await isOnAir(root)) || (await confirmStudioAction(root.document, PICTURE_CHANGES, { danger: true })) === true

/** Each take leaves unsaved work, so this is what is asked during a show: it has to speak of the audience, too. */
async function askBeforeReplacing(root: PageRoot, snapshot: ProjectShellSnapshot): Promise<SaveDecision> {
  const { document } = root
  const text = element(document, 'span', {}, 'В нём есть несохранённые изменения. Без сохранения они будут потеряны.')
  if (await isOnAir(root)) text.append('\n', element(document, 'strong', {}, PICTURE_CHANGES))
  const ask = askAboutUnsavedWork(root, {
    title: 'Сохранить открытый проект?',
    text,
    acceptLabel: 'Сохранить и продолжить',
    discardLabel: 'Продолжить без сохранения',
  })
  return ask(snapshot)
}

/** Brings the edits of one pane after another, and says in words what could not be brought: the rest goes on without it. */
export async function bringProjectEdits(root: PageRoot): Promise<readonly string[]> {
  const refused: unknown[] = []
  for (const flush of root.contributions('projectEdits')) {
    try {
      await flush()
    } catch (error) {
      refused.push(...(error instanceof AggregateError ? (error.errors as readonly unknown[]) : [error]))
    }
  }
  return refused.map((error) => userFacingError(error))
}

/** Shows what is still being added, until all of it is there or the operator does not want to wait any more. */
async function waitForMaterials(
  root: PageRoot,
  added: Promise<readonly MaterialImportFailure[]>,
): Promise<readonly MaterialImportFailure[] | null> {
  const underWay = root.need('materialsUnderWay')
  if (!underWay.isBusy()) return added
  const line = element(root.document, 'span')
  const tell = () => {
    const waiting = underWay.waiting().flatMap(({ locations }) => locations)
    line.textContent =
      waiting.length > 0
        ? `Сейчас: ${fileNameOf(waiting[0] ?? '')}. Осталось файлов: ${waiting.length}. После этого проект сохранится.`
        : 'Файлы ещё выбираются.'
  }
  tell()
  const stop = underWay.subscribe(tell)
  const ended = new AbortController()
  const cancelled = showStudioDialog(root.document, {
    title: 'Материалы ещё добавляются',
    text: line,
    notice: true,
    acceptLabel: 'Отмена',
    signal: ended.signal,
  })
  try {
    return await Promise.race([added, cancelled.then(() => null)])
  } finally {
    ended.abort()
    stop()
  }
}

function buildShell(root: PageRoot): void {
  const controller = createProjectShellController({
    view: root.need('projectView'),
    commandPort: root.bridge.projectCommands,
    readModel: root.need('projectReadModel'),
    dialogs: { openProject: () => openProject(root), saveProject: (name) => root.bridge.projectDialogs.saveProject(name) },
    idFactory: root.idFactory,
    now: root.now,
    beforeSave: () => bringProjectEdits(root),
    underWay: root.need('materialsUnderWay'),
    waitForMaterials: (added) => waitForMaterials(root, added),
    hasUnsavedChanges: () => root.bridge.lifecycle.hasUnsavedChanges(),
    confirmClose: askAboutUnsavedWork(root, {
      title: 'Закрыть ЛИР Студию?',
      text: 'Выберите, как сохранить проект перед закрытием.',
      acceptLabel: 'Сохранить и закрыть',
      discardLabel: 'Закрыть без сохранения',
    }),
    confirmReplace: (snapshot) => askBeforeReplacing(root, snapshot),
    confirmOnAir: () => askOnAir(root),
    requirePreviousCopy: root.bridge.projectCommands.requirePreviousCopy,
    confirmRecover: async () =>
      (await showStudioDialog(root.document, {
        title: 'Вернуть предыдущую копию?',
        text: 'Проект вернётся к предыдущему сохранению. Текущий файл и несохранённые изменения останутся рядом в отдельных файлах.',
        acceptLabel: 'Восстановить',
        cancelLabel: 'Отмена',
      })) === true,
  })
  root.provide('projectShell', controller)
  root.atShutdown('interface', 90, () => controller.dispose())
}

export const projectSection: PageSection = {
  name: 'project',
  steps: {
    12(root) {
      const { projectEvents, recentProjects } = root.bridge
      const model = root.provide('projectReadModel', createProjectShellReadModel({ service: projectEvents, recentProjects }))
      root.atShutdown('interface', 91, () => model.dispose())
      root.provide(
        'materialsUnderWay',
        createMaterialsUnderWay(() => root.need('projectShell').whenOpened(), model.session),
      )
    },
    15: (root) => root.provide('projectView', createDomProjectShellView(root.document, root.need('projectReadModel').material)),
    17: buildShell,
  },
}
