import { errorMessage } from '#contracts/core/coded-error.ts'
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
import { showStudioDialog, type StudioDialogRequest } from '../toolkit/studio-dialog.ts'

declare module '../page-root.ts' {
  interface PageServices {
    projectReadModel: ProjectShellReadModel
    projectView: DomProjectShellView
    projectShell: ProjectShellController
  }
  interface PageRegistries {
    /** Edits that wait in a pane: brought to the main process before a save, one pane after another. */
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

const askAboutUnsavedWork =
  ({ document }: PageRoot, wording: StudioDialogRequest) =>
  ({ location, title }: ProjectShellSnapshot): Promise<SaveDecision> =>
    showStudioDialog(document, {
      filename: projectFileName(location) || title || 'Новый проект',
      finderLabel: 'Выбрать в Finder…',
      cancelLabel: 'Отмена',
      ...wording,
    })

function buildShell(root: PageRoot): void {
  const controller = createProjectShellController({
    view: root.need('projectView'),
    commandPort: root.bridge.projectCommands,
    readModel: root.need('projectReadModel'),
    dialogs: { openProject: () => openProject(root), saveProject: (name) => root.bridge.projectDialogs.saveProject(name) },
    idFactory: root.idFactory,
    now: root.now,
    async beforeSave() {
      for (const flush of root.contributions('projectEdits')) await flush()
    },
    hasUnsavedChanges: () => root.bridge.lifecycle.hasUnsavedChanges(),
    confirmClose: askAboutUnsavedWork(root, {
      title: 'Закрыть ЛИР Студию?',
      text: 'Выберите, как сохранить проект перед закрытием.',
      acceptLabel: 'Сохранить и закрыть',
      discardLabel: 'Закрыть без сохранения',
    }),
    confirmReplace: askAboutUnsavedWork(root, {
      title: 'Сохранить открытый проект?',
      text: 'В нём есть несохранённые изменения. Без сохранения они будут потеряны.',
      acceptLabel: 'Сохранить и продолжить',
      discardLabel: 'Продолжить без сохранения',
    }),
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
    },
    15: (root) => root.provide('projectView', createDomProjectShellView(root.document)),
    17: buildShell,
  },
}
