import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import { createProjectCommand, type ProjectCommand } from '#contracts/project/project-command.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { MaterialImportFailure } from '../material/describe-material-import-failure.ts'
import { createMaterialsUnderWay, type MaterialsUnderWay } from '../material/materials-under-way.ts'
import type { ProjectShellReadModel, ProjectShellSnapshot } from './project-shell-read-model.ts'

export interface ProjectCommandResult {
  readonly ok: boolean
  readonly project: ProjectDocument
}

/** How the operator answered a question about unsaved work. */
export type SaveDecision = boolean | 'discard' | { readonly action: 'save' | 'finder'; readonly name?: string }

export interface ProjectShellActions {
  create(): Promise<ProjectCommandResult | null>
  open(): Promise<ProjectCommandResult | null>
  openRecent(location: string): Promise<ProjectCommandResult | null>
  save(): Promise<ProjectCommandResult | null>
  saveAs(): Promise<ProjectCommandResult | null>
  recover(): Promise<ProjectCommandResult | null>
}

export type CatalogActions = ReturnType<typeof catalogActions>

export interface LeftOut {
  /** What panes could not bring, in words. */
  readonly refused: readonly string[]
  readonly notAdded: readonly MaterialImportFailure[]
}

export interface ProjectShellView {
  render(snapshot: ProjectShellSnapshot): void
  bind(actions: ProjectShellActions): void
  bindCatalogActions?(actions: CatalogActions): void
  reportSaveError?(error: unknown): unknown
  /** The project is saved, but not all that belongs to it. */
  reportLeftOut?(leftOut: LeftOut): unknown
  /** Answers whether the operator wants the copy from before the last save instead. */
  reportOpenError?(error: unknown): Promise<boolean>
  dispose?(): void
}

export interface ProjectShellControllerOptions {
  readonly view: ProjectShellView
  readonly commandPort: { handle(command: ProjectCommand): Promise<ProjectCommandResult> }
  readonly readModel: ProjectShellReadModel
  readonly dialogs: { openProject(): Promise<string | null>; saveProject(name: string): Promise<string | null> }
  readonly idFactory: () => string
  readonly now: () => string
  /** Brings edits that still wait in the page's panes to the main process, and says in words what could not be brought. */
  readonly beforeSave?: () => Promise<readonly string[]>
  /** What is still being added is unsaved work, too. */
  readonly underWay?: Pick<MaterialsUnderWay, 'isBusy' | 'whenDone'>
  /** Shows that a save waits for materials. Null when the operator would rather not wait. */
  readonly waitForMaterials?: (
    added: Promise<readonly MaterialImportFailure[]>,
  ) => Promise<readonly MaterialImportFailure[] | null>
  readonly hasUnsavedChanges?: () => Promise<boolean>
  readonly confirmClose?: (snapshot: ProjectShellSnapshot) => Promise<SaveDecision>
  /** The same question, asked before another project takes the place of one with unsaved work. */
  readonly confirmReplace?: (snapshot: ProjectShellSnapshot) => Promise<SaveDecision>
  /** Asked instead where all is saved: the audience may be looking at the project. */
  readonly confirmOnAir?: () => Promise<boolean>
  /** Fails, in words, when there is no copy to go back to. */
  readonly requirePreviousCopy?: (location: string) => Promise<unknown>
  /** Asked before the last save gives way to the copy before it. */
  readonly confirmRecover?: (snapshot: ProjectShellSnapshot) => Promise<boolean>
}

interface SettlingOptions {
  readonly onInteractive?: () => void
  /** Whether a project may go that has no unsaved work. */
  readonly whenSaved?: () => Promise<boolean>
  readonly wanted: 'закрытие' | 'действие'
}

type Send = (type: ProjectCommand['type'], payload: object) => Promise<ProjectCommandResult | null>

const catalogActions = (send: Send) =>
  Object.freeze({
    sendCatalog: send,
    updateCatalogPage: (payload: object) => send('catalog.page.update.v1', payload),
    unlinkCatalogMaterial: (pageId: string, materialId: string) => send('catalog.material.unlink.v1', { pageId, materialId }),
    compactCatalogMaterial: (materialId: string, compact: boolean) =>
      send('catalog.material.compact.v1', { materialId, compact }),
    selectCatalogPage: (pageId: string) => send('catalog.page.select.v1', { pageId }),
    addCatalogPage: () => send('catalog.page.add.v1', {}),
    renameCatalogPage: (pageId: string, name: string) => send('catalog.page.rename.v1', { pageId, name }),
    removeCatalogPage: (pageId: string) => send('catalog.page.remove.v1', { pageId }),
    reorderCatalogPages: (pageId: string, targetId: string, after = false) =>
      send('catalog.page.reorder.v1', { pageId, targetId, after }),
    moveCatalogMaterial: (materialId: string, pageId: string, targetId: string | null = null, after = false) =>
      send('catalog.material.move.v1', { materialId, pageId, targetId, after }),
  })

/** The file's name as the operator knows it: without folder and ending. */
export const projectFileName = (location: string | null): string => fileNameOf(location ?? '').replace(/\.lyrstudio2?$/i, '')

/** One task at a time: whoever asks while it runs gets the same answer. */
function singleFlight<Result>() {
  let running: Promise<Result> | undefined
  return {
    running: () => running,
    run(task: () => Promise<Result>): Promise<Result> {
      if (running) return running
      const current = task().finally(() => {
        if (running === current) running = undefined
      })
      running = current
      return current
    },
  }
}

const NOTHING: LeftOut = { refused: [], notAdded: [] }

/** Turns the operator's project and page actions into commands, and decides whether unsaved work may go. */
export function createProjectShellController({
  view,
  commandPort,
  readModel,
  dialogs,
  idFactory,
  now,
  beforeSave = async () => [],
  underWay = createMaterialsUnderWay(),
  waitForMaterials = (added) => added,
  hasUnsavedChanges,
  confirmClose = async () => false,
  confirmReplace = confirmClose,
  confirmOnAir = async () => true,
  requirePreviousCopy = async () => {},
  confirmRecover = async () => true,
}: ProjectShellControllerOptions) {
  const saving = singleFlight<ProjectCommandResult | null>()
  const closing = singleFlight<boolean>()
  let isAskedToClose = false
  const replacing = singleFlight<boolean>()
  const creating = singleFlight<ProjectCommandResult | null>()
  /** The opening asked for last; those before it end unheard. */
  let opening: Promise<ProjectCommandResult | null> = Promise.resolve(null)

  /** Of the last save. */
  let leftOut = NOTHING

  /** A film takes its time to be copied: edits made meanwhile must not make the save look done. */
  let isWriting = false
  const render = (snapshot = readModel.snapshot()) => view.render(isWriting ? { ...snapshot, status: 'busy' } : snapshot)

  const generation = () => readModel.snapshot().generation
  const superseded = (message: string) => codedError('PROJECT_SAVE_SUPERSEDED', message)

  const send: Send = async (type, payload) => {
    readModel.setBusy()
    try {
      return await commandPort.handle(createProjectCommand({ type, commandId: idFactory(), createdAt: now(), payload }))
    } catch (error) {
      readModel.setError(error)
      return null
    }
  }

  async function runSave(
    withDialog: boolean,
    suggestion: string,
    finishAdding: () => Promise<readonly MaterialImportFailure[] | null>,
  ): Promise<ProjectCommandResult | null> {
    const before = generation()
    const requireSame = () => {
      if (generation() !== before) throw superseded('Проект изменился до сохранения.')
    }
    leftOut = NOTHING
    try {
      const location = withDialog ? await dialogs.saveProject(suggestion) : undefined
      if (location === null) return null
      if (generation() !== before) throw superseded('За время выбора файла был открыт другой проект. Повторите сохранение.')
      const notAdded = await finishAdding()
      if (notAdded === null) return null
      requireSame()
      isWriting = true
      render()
      const refused = await beforeSave()
      requireSame()
      const result = await (location === undefined ? send('project.save.v1', {}) : send('project.save-as.v1', { location }))
      const { error } = readModel.snapshot()
      if (!result && error) view.reportSaveError?.(error)
      if (result && refused.length + notAdded.length > 0) {
        leftOut = { refused, notAdded }
        view.reportLeftOut?.(leftOut)
      }
      return result
    } catch (error) {
      readModel.setError(error)
      view.reportSaveError?.(error)
      return null
    } finally {
      isWriting = false
      render()
    }
  }

  /** A save that was asked for by itself takes what is there; the rest stays unsaved. */
  const save = (
    withDialog = readModel.snapshot().location === null,
    suggestion = readModel.snapshot().title,
    finishAdding: () => Promise<readonly MaterialImportFailure[] | null> = async () => [],
  ) => saving.run(() => runSave(withDialog, suggestion, finishAdding))

  async function isUnsaved(): Promise<boolean> {
    // In this order: what is added by now is in the project.
    if (underWay.isBusy() || !hasUnsavedChanges) return true
    // What could not be brought over is certainly not in the file.
    if ((await beforeSave()).length > 0) return true
    return (await hasUnsavedChanges()) || underWay.isBusy()
  }

  /** Whether the open project may go: it is saved, or the operator lets it go. */
  async function settleUnsavedWork(
    ask: (snapshot: ProjectShellSnapshot) => Promise<SaveDecision>,
    { onInteractive = () => {}, whenSaved = async () => true, wanted }: SettlingOptions,
  ): Promise<boolean> {
    await saving.running()
    const snapshot = readModel.snapshot()
    if (snapshot.projectId === null) return true
    const replaced = () => generation() !== snapshot.generation
    const added = underWay.whenDone()
    const unsaved = await isUnsaved()
    if (replaced()) return false
    if (!unsaved) return (await whenSaved()) && !replaced()

    onInteractive()
    const decision = await ask(snapshot)
    if (replaced()) return false
    if (decision === 'discard') return true
    const action = typeof decision === 'object' ? decision?.action : decision === true ? 'save' : undefined
    if (action !== 'save' && action !== 'finder') return false

    const name = (typeof decision === 'object' ? decision.name?.trim() : '') ?? ''
    const renamed = name !== '' && name !== projectFileName(snapshot.location)
    const withDialog = snapshot.location === null || action === 'finder' || renamed
    const result = await save(withDialog, name || snapshot.title, () => waitForMaterials(added))
    if (result?.ok !== true || leftOut !== NOTHING || replaced()) return false

    const stillUnsaved = hasUnsavedChanges ? await hasUnsavedChanges() : false
    if (replaced()) return false
    if (stillUnsaved || underWay.isBusy() || (readModel.snapshot().revision ?? 0) > result.project.revision) {
      const message = `После сохранения проект изменился. Повторите ${wanted}, чтобы сохранить последние изменения.`
      view.reportSaveError?.({ message })
      return false
    }
    return true
  }

  /** Nobody is asked about a new project that is still empty. */
  const askBeforeReplacing = async (snapshot: ProjectShellSnapshot): Promise<SaveDecision> =>
    readModel.isUntouched() && !underWay.isBusy() ? 'discard' : confirmReplace(snapshot)

  // A second press while the question stands means the same question.
  const mayReplace = (whenSaved?: () => Promise<boolean>) =>
    replacing.run(() => settleUnsavedWork(askBeforeReplacing, { whenSaved, wanted: 'действие' }))

  /** Another project takes the place of the open one only when its work is safe or let go. */
  async function replace(command: () => Promise<ProjectCommandResult | null>): Promise<ProjectCommandResult | null> {
    try {
      if (!(await mayReplace(confirmOnAir))) return null
    } catch (error) {
      readModel.setError(error)
      return null
    }
    return command()
  }

  /** From here on another project is on its way. */
  const sendOpening: Send = (type, payload) => (opening = send(type, payload))

  /** The operator waits for another project to appear: he is told when none does. */
  async function sendAloud(type: ProjectCommand['type'], location: string): Promise<ProjectCommandResult | null> {
    const own = sendOpening(type, { location })
    const result = await own
    const { error } = readModel.snapshot()
    if (result || !error || opening !== own) return result
    const wantsCopy = await view.reportOpenError?.(error)
    // It says nothing of the project that is still open.
    if (readModel.snapshot().error?.message === error.message) readModel.clearError()
    return wantsCopy ? sendAloud('project.recover-previous.v1', location) : null
  }

  const actions: ProjectShellActions = {
    create: () => creating.run(() => replace(() => sendOpening('project.create.v1', { title: 'Новый проект' }))),
    async open() {
      const location = await dialogs.openProject()
      return location === null ? null : replace(() => sendAloud('project.open.v1', location))
    },
    openRecent: (location) => replace(() => sendAloud('project.open.v1', location)),
    save: () => save(),
    saveAs: () => save(true),
    async recover() {
      const snapshot = readModel.snapshot()
      if (snapshot.location === null) return null
      try {
        await requirePreviousCopy(snapshot.location)
      } catch (error) {
        await view.reportOpenError?.(error)
        return null
      }
      if (!(await confirmRecover(snapshot))) return null
      if (generation() !== snapshot.generation) return null
      return sendAloud('project.recover-previous.v1', snapshot.location)
    },
  }

  view.bind(actions)
  view.bindCatalogActions?.(catalogActions(send))
  const unsubscribe = readModel.subscribe(render)

  async function decideClose(onInteractive: () => void): Promise<boolean> {
    const ask = (snapshot: ProjectShellSnapshot) => {
      isAskedToClose = true
      return confirmClose(snapshot)
    }
    try {
      return await settleUnsavedWork(ask, { onInteractive, wanted: 'закрытие' })
    } finally {
      isAskedToClose = false
    }
  }

  return Object.freeze({
    /** `onInteractive` says that the operator, or a save, takes his time: the page is not to be given up. */
    requestClose({ onInteractive = () => {} }: { readonly onInteractive?: () => void } = {}): Promise<boolean> {
      if (saving.running() || isAskedToClose) onInteractive()
      return closing.run(() => decideClose(onInteractive))
    },
    /** For whatever else replaces the open project and tells itself of the picture: true when nothing would be lost. */
    confirmReplacement: () =>
      mayReplace().catch((error: unknown) => {
        view.reportSaveError?.({ message: errorMessage(error) })
        return false
      }),
    /** For whatever else opens a project: nothing is added until it is there. */
    async announceOpening<Answer>(other: Promise<Answer>): Promise<Answer> {
      opening = other.then(
        () => null,
        () => null,
      )
      return other
    },
    /** Settles when no other project is on its way. */
    whenOpened: () => opening,
    dispose() {
      unsubscribe()
      view.dispose?.()
    },
  })
}

export type ProjectShellController = ReturnType<typeof createProjectShellController>
