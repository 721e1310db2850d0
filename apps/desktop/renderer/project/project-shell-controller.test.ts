import { expect, test, vi } from 'vitest'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { ProjectCommand } from '#contracts/project/project-command.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { createMaterialsUnderWay, type MaterialsUnderWay, type WaitingList } from '../material/materials-under-way.ts'
import {
  createProjectShellController,
  type ProjectCommandResult,
  type ProjectShellActions,
  type SaveDecision,
} from './project-shell-controller.ts'
import { createProjectShellReadModel } from './project-shell-read-model.ts'

const now = () => '2026-01-01T00:00:00.000Z'
const newProject = (projectId: string) => createEmptyProject({ projectId, now })

/** A desk with the open project "first"; the main process answers every command as `answer` says. */
function setUp({
  answer,
  hasChanges = true,
  decision = false,
  location = null,
  underWay = createMaterialsUnderWay(),
  beforeSave = async () => [],
  mayLeaveAir = true,
}: {
  readonly hasChanges?: boolean
  readonly answer: (command: ProjectCommand) => Promise<ProjectCommandResult>
  readonly decision?: SaveDecision
  readonly location?: string | null
  readonly underWay?: MaterialsUnderWay
  readonly beforeSave?: () => Promise<readonly string[]>
  readonly mayLeaveAir?: boolean
}) {
  let send: (event: DomainEvent) => void = () => {}
  const readModel = createProjectShellReadModel({
    service: { subscribe: (listener) => ((send = listener), () => {}) },
    recentProjects: { subscribe: () => () => {} },
  })
  const log: string[] = []
  const actions = {} as ProjectShellActions
  const controller = createProjectShellController({
    view: {
      render: () => {},
      bind: (bound) => void Object.assign(actions, bound),
      reportSaveError: (error) => log.push(`save error: ${(error as Error).message}`),
      reportLeftOut: ({ refused, notAdded }) =>
        log.push(`left out: ${[...refused, ...notAdded.map((one) => one.location)].join()}`),
      reportOpenError: async ({ message }: Error) => log.push(`open error: ${message}`) > 0 && message.includes('повреждён'),
    },
    commandPort: {
      handle(command) {
        log.push(command.type)
        return answer(command)
      },
    },
    readModel,
    dialogs: { openProject: async () => '/second', saveProject: async () => '/chosen' },
    idFactory: () => 'id',
    now,
    hasUnsavedChanges: async () => hasChanges,
    underWay,
    beforeSave,
    confirmClose: async () => log.push('asked') > 0 && decision,
    confirmOnAir: async () => mayLeaveAir,
  })
  const publish = (type: string, project = newProject('first'), more = {}) => send({ type, project, location, ...more })
  publish('project-shell.activated.v1', undefined, { reason: 'created', sessionGeneration: 1 })
  const edit = () => {
    const project = newProject('first')
    project.title = 'Показ'
    project.workspace.catalog.pages.pop()
    publish('project-shell.updated.v1', project)
  }
  return { controller, actions, readModel, log, publish, edit }
}

const done = async () => ({ ok: true, project: newProject('first') })

test('another project replaces an empty new one at once, and one with work only when that may go', async () => {
  const { actions, log, edit } = setUp({ answer: done })
  // A double click is one wish.
  await Promise.all([actions.create(), actions.create()])
  expect(log).toEqual(['project.create.v1'])
  edit()
  await actions.open()
  await actions.openRecent('/third')
  expect(log).toEqual(['project.create.v1', 'asked', 'asked'])
})

test('a saved project on air gives way only when the picture may change, and with unsaved work one question is enough', async () => {
  const onAir = { answer: done, mayLeaveAir: false, decision: 'discard' } as const
  const saved = setUp({ ...onAir, hasChanges: false })
  await saved.actions.create()
  await saved.actions.openRecent('/second')
  expect(saved.log).toEqual([])
  const unsaved = setUp(onAir)
  unsaved.edit()
  await unsaved.actions.create()
  expect(unsaved.log).toEqual(['asked', 'project.create.v1'])
})

test('whoever adds files waits until the next project is there', async () => {
  let finish: (result: ProjectCommandResult) => void = () => {}
  const { controller, actions } = setUp({ answer: () => new Promise((resolve) => (finish = resolve)) })
  const waited = (): Promise<unknown> =>
    Promise.race([controller.whenOpened(), new Promise((resolve) => setTimeout(resolve, 0, 'still waits'))])
  const creating = actions.create()
  await new Promise((resolve) => setTimeout(resolve))
  expect(await waited()).toBe('still waits')
  finish(await done())
  await creating
  expect(await waited()).toMatchObject({ ok: true })

  let fail: (error: Error) => void = () => {}
  const set = controller.announceOpening(new Promise((_, reject) => (fail = reject)))
  expect(await waited()).toBe('still waits')
  fail(new Error('Набор повреждён.'))
  await expect(set).rejects.toThrow('Набор повреждён.')
  expect(await waited()).toBe(null)
})

test('a project that does not open is told, and a damaged one gives way to its previous copy', async () => {
  const { actions, log, readModel } = setUp({
    async answer({ type }) {
      if (type === 'project.open.v1') throw new Error('[PROJECT_FILE_DAMAGED] Файл повреждён.')
      throw new Error('Копии нет.')
    },
  })
  await actions.openRecent('/second')
  expect(log).toEqual([
    'project.open.v1',
    'open error: [PROJECT_FILE_DAMAGED] Файл повреждён.',
    'project.recover-previous.v1',
    'open error: Копии нет.',
  ])
  expect(readModel.snapshot()).toMatchObject({ status: 'ready', error: null })
})

test('two presses on save are one save, and a close during it waits and asks about later edits', async () => {
  let finish: (result: ProjectCommandResult) => void = () => {}
  const promise = new Promise<ProjectCommandResult>((resolve) => (finish = resolve))
  const { controller, actions, log } = setUp({ answer: () => promise, location: '/first', decision: true })
  const saves = [actions.save(), actions.save()]
  const onInteractive = vi.fn()
  const closing = controller.requestClose({ onInteractive })
  void controller.requestClose({ onInteractive })
  expect(onInteractive).toHaveBeenCalledTimes(2)
  await new Promise((settle) => setTimeout(settle))
  expect(log).toEqual(['project.save.v1'])
  finish(await done())
  await Promise.all(saves)
  // Somebody goes on editing: what the save of the close left out keeps the studio open.
  expect(await closing).toBe(false)
  expect(log.slice(1)).toEqual([
    'asked',
    'project.save.v1',
    expect.stringMatching(/^save error: После сохранения проект изменился/),
  ])
})

test('what a save warned of is over with the next save that has nothing to warn of', () => {
  const { publish, readModel } = setUp({ answer: done })
  const warning = { code: 'PROJECT_FILES_NOT_COPIED', message: 'Не скопированы: a.' }
  const save = (missing: boolean) => {
    if (missing) publish('project-shell.profile-warning.v1', undefined, { warning: { ...warning } })
    publish('project-shell.saved.v1')
    return readModel.snapshot().warning
  }
  expect([save(true), save(true), save(false)]).toEqual([warning, warning, null])
})

test('files that are still being added are unsaved work: a save asked for waits for them, and one that fails keeps the studio open', async () => {
  const underWay = createMaterialsUnderWay()
  const setting = { answer: done, location: '/first', decision: true, hasChanges: false, underWay } as const
  const { controller, actions, log } = setUp(setting)
  const closeWhileAdding = async (end: (list: WaitingList) => void) => {
    const list = underWay.begin({ catalogScope: 'studio' }, ['/a.mp4'])
    const closing = controller.requestClose()
    await new Promise((settle) => setTimeout(settle))
    log.push('all there')
    end(list)
    return closing
  }
  expect(await closeWhileAdding((list) => list.end())).toBe(true)
  const failure = { ok: false, location: '/a.mp4', error: { code: 'X', message: 'X' } } as const
  expect(await closeWhileAdding((list) => (list.failed(failure), list.end()))).toBe(false)
  const waited = ['asked', 'all there', 'project.save.v1']
  expect(log.splice(0)).toEqual([...waited, ...waited, 'left out: /a.mp4'])

  // The new project that they go to is no empty one.
  underWay.begin({ catalogScope: 'stream' }, ['/b.png'])
  void actions.create()
  await new Promise((settle) => setTimeout(settle))
  expect(log).toEqual(['asked'])
})

test('what a pane cannot bring is named, the rest is saved, and closing asks about it', async () => {
  const beforeSave = async () => ['Обрезка слоя 1']
  const { controller, actions, log } = setUp({ answer: done, location: '/first', decision: true, hasChanges: false, beforeSave })
  await actions.save()
  expect(log.splice(0)).toEqual(['project.save.v1', 'left out: Обрезка слоя 1'])
  expect(await controller.requestClose()).toBe(false)
  expect(log).toEqual(['asked', 'project.save.v1', 'left out: Обрезка слоя 1'])
})
