import { createSerialQueue } from '#application/core/serial-queue.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import type { MaterialFileKind, MaterialSelection } from '#contracts/material/material-selection.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'
import type { MaterialImportFailure } from './describe-material-import-failure.ts'
import type { ImportSelection } from './material-import-command-router.ts'
import { createMaterialsUnderWay, type MaterialsUnderWay, type WaitingFiles, type WaitingList } from './materials-under-way.ts'

export interface MaterialImportSuccess {
  readonly ok: true
  readonly location: string
  readonly kind: MaterialFileKind
}

export type MaterialImportResult = MaterialImportSuccess | MaterialImportFailure

export interface MaterialImportView {
  bindMaterialImportAction(add: () => unknown): () => void
  bindMaterialDropAction?(receive: (files: readonly File[]) => unknown): () => void
  /** The file that is on its way now; null when there is none any more. */
  showMaterialImport?(location: string | null, pageId?: string): void
}

export interface MaterialImportControllerOptions {
  readonly view: MaterialImportView
  readonly dialogs: {
    openMaterial(): Promise<readonly MaterialSelection[]>
    resolvePaths(paths: readonly string[]): Promise<readonly MaterialSelection[]>
  }
  readonly importSelection: ImportSelection
  /** The tray that gets what is chosen or dropped now. */
  readonly catalogScope?: () => MaterialImportScope
  /** The page that gets it. What was dropped on one page never lands on another that is turned to meanwhile. */
  readonly receivingPage?: () => string | undefined
  /** Names the open project: what was chosen for one project never lands in the next. */
  readonly getSession?: () => string | null
  readonly filePath: (file: File) => string
  /** Shared by all trays. */
  readonly underWay?: MaterialsUnderWay
  readonly onResult?: (result: MaterialImportResult) => unknown
}

const failureOf = (error: unknown, about: Partial<MaterialSelection> = {}): MaterialImportFailure => ({
  ok: false,
  ...(about.location !== undefined && { location: about.location }),
  ...(about.kind && { kind: about.kind }),
  error: { code: failureCode(error) ?? 'MATERIAL_IMPORT_FAILED', message: errorMessage(error) },
})

const locationsOf = (selections: readonly MaterialSelection[]) => selections.map(({ location }) => location)

/** What was chosen or dropped at one time. */
interface Batch {
  readonly session: string | null
  readonly place: Pick<WaitingFiles, 'catalogScope' | 'pageId'>
  readonly waiting: WaitingList
}

/** Brings chosen and dropped files into the project, one after another and in the operator's order. */
export function createMaterialImportController({
  view,
  dialogs,
  importSelection,
  catalogScope: currentScope = () => 'studio',
  receivingPage = () => undefined,
  getSession = () => null,
  filePath,
  underWay = createMaterialsUnderWay(),
  onResult = () => {},
}: MaterialImportControllerOptions) {
  const queue = createSerialQueue()
  let disposed = false
  let opening: Promise<readonly unknown[]> | undefined

  function publish(result: MaterialImportResult): void {
    try {
      onResult(result)
    } catch (error) {
      console.error('Ошибка сообщения об импорте.', error)
    }
  }

  function fail({ waiting }: Batch, error: unknown, about?: Partial<MaterialSelection>): MaterialImportFailure {
    const failure = failureOf(error, about)
    waiting.failed(failure)
    publish(failure)
    return failure
  }

  async function importOne(selection: MaterialSelection, batch: Batch): Promise<unknown> {
    try {
      if (selection.error) throw codedError(selection.error.code, selection.error.message)
      const { location, kind } = selection
      if (typeof location !== 'string') throw new Error('Формат материала не поддерживается.')
      const result = await importSelection({ location, kind }, batch.place)
      if (!result) throw new Error('Материал не удалось добавить.')
      publish({ ok: true, location, kind })
      return result
    } catch (error) {
      return fail(batch, error, selection)
    }
  }

  async function importAll(selections: readonly MaterialSelection[], batch: Batch): Promise<readonly unknown[]> {
    const results: unknown[] = []
    for (const [index, selection] of selections.entries()) {
      // Before the wait: whoever sees nothing of his files drops them once more.
      if (getSession() === batch.session) view.showMaterialImport?.(selection.location, batch.place.pageId)
      await underWay.whenOpened()
      if (disposed) break
      if (getSession() !== batch.session) {
        const message = 'Проект изменился. Оставшиеся материалы не добавлены.'
        results.push(fail(batch, codedError('MATERIAL_IMPORT_PROJECT_REPLACED', message), { location: selection.location }))
        break
      }
      batch.waiting.left(locationsOf(selections.slice(index)), true)
      results.push(await importOne(selection, batch))
    }
    view.showMaterialImport?.(null)
    return results
  }

  async function inBatch(
    locations: readonly string[],
    run: (batch: Batch) => Promise<readonly unknown[]>,
    place: Batch['place'] = { catalogScope: currentScope(), pageId: receivingPage() },
    session = getSession(),
  ): Promise<readonly unknown[]> {
    if (disposed) return []
    const batch = { session, place, waiting: underWay.begin(place, locations, session) }
    try {
      return await run(batch)
    } catch (error) {
      return [fail(batch, error)]
    } finally {
      batch.waiting.end()
    }
  }

  const importSelections = (selections: readonly MaterialSelection[]) =>
    inBatch(locationsOf(selections), (batch) => queue.run(() => importAll(selections, batch)))

  /** `session` is given where they were dropped before this page came: none of them lands in another project. */
  const importLocations = (paths: readonly string[], place?: Batch['place'], session?: string | null) =>
    inBatch(paths, (batch) => queue.run(async () => importAll(await dialogs.resolvePaths(paths), batch)), place, session)

  const openDialog = () =>
    inBatch([], async (batch) => {
      const selections = await dialogs.openMaterial().finally(() => (opening = undefined))
      batch.waiting.left(locationsOf(selections))
      return queue.run(() => importAll(selections, batch))
    })

  /** One dialog at a time: a second press joins the first. */
  async function open(): Promise<readonly unknown[]> {
    if (disposed) return []
    return (opening ??= openDialog())
  }

  const unbind = [
    view.bindMaterialImportAction(open),
    view.bindMaterialDropAction?.((files) => importLocations(files.map(filePath).filter((path) => path !== ''))),
  ]

  return Object.freeze({
    open,
    importLocations,
    importSelections,
    dispose(): void {
      disposed = true
      for (const end of unbind) end?.()
    },
  })
}

export type MaterialImportController = ReturnType<typeof createMaterialImportController>
