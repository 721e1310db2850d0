import { createSerialQueue } from '#application/core/serial-queue.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import type { MaterialFileKind, MaterialSelection } from '#contracts/material/material-selection.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'
import type { MaterialImportFailure } from './describe-material-import-failure.ts'
import type { ImportSelection } from './material-import-command-router.ts'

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
  showMaterialImport?(location: string | null): void
  reportMaterialImportFailure?(failure: MaterialImportFailure): void
}

export interface MaterialImportControllerOptions {
  readonly view: MaterialImportView
  readonly dialogs: {
    openMaterial(): Promise<readonly MaterialSelection[]>
    resolvePaths(paths: readonly string[]): Promise<readonly MaterialSelection[]>
  }
  readonly importSelection: ImportSelection
  readonly catalogScope?: MaterialImportScope
  /** Names the open project: what was chosen for one project never lands in the next. */
  readonly getSession?: () => string | null
  /** Settles when no other project is being opened: every import would disturb the opening. */
  readonly whenOpened?: () => Promise<unknown>
  readonly filePath: (file: File) => string
  readonly onResult?: (result: MaterialImportResult) => unknown
}

const failureOf = (error: unknown, about: Partial<MaterialSelection> = {}): MaterialImportFailure => ({
  ok: false,
  ...(about.location !== undefined && { location: about.location }),
  ...(about.kind && { kind: about.kind }),
  error: { code: failureCode(error) ?? 'MATERIAL_IMPORT_FAILED', message: errorMessage(error) },
})

/** Brings chosen and dropped files into the project, one after another and in the operator's order. */
export function createMaterialImportController({
  view,
  dialogs,
  importSelection,
  catalogScope = 'studio',
  getSession = () => null,
  whenOpened = async () => {},
  filePath,
  onResult = () => {},
}: MaterialImportControllerOptions) {
  const queue = createSerialQueue()
  let disposed = false
  let opening: Promise<readonly unknown[]> | undefined

  function publish(result: MaterialImportResult): void {
    try {
      if (!result.ok) view.reportMaterialImportFailure?.(result)
      onResult(result)
    } catch (error) {
      console.error('Ошибка сообщения об импорте.', error)
    }
  }

  function fail(error: unknown, about?: Partial<MaterialSelection>): MaterialImportFailure {
    const failure = failureOf(error, about)
    publish(failure)
    return failure
  }

  async function importOne(selection: MaterialSelection): Promise<unknown> {
    try {
      if (selection.error) throw codedError(selection.error.code, selection.error.message)
      const { location, kind } = selection
      if (typeof location !== 'string') throw new Error('Формат материала не поддерживается.')
      const result = await importSelection({ location, kind }, { catalogScope })
      if (!result) throw new Error('Материал не удалось добавить.')
      publish({ ok: true, location, kind })
      return result
    } catch (error) {
      return fail(error, selection)
    }
  }

  async function importAll(selections: readonly MaterialSelection[], session: string | null): Promise<readonly unknown[]> {
    const results: unknown[] = []
    for (const selection of selections) {
      await whenOpened()
      if (disposed) break
      if (getSession() !== session) {
        const message = 'Проект изменился. Оставшиеся материалы не добавлены.'
        results.push(fail(codedError('MATERIAL_IMPORT_PROJECT_REPLACED', message), { location: selection.location }))
        break
      }
      view.showMaterialImport?.(selection.location)
      results.push(await importOne(selection))
    }
    view.showMaterialImport?.(null)
    return results
  }

  async function importSelections(selections: readonly MaterialSelection[], session = getSession()): Promise<readonly unknown[]> {
    return disposed ? [] : queue.run(() => importAll(selections, session))
  }

  async function importLocations(paths: readonly string[]): Promise<readonly unknown[]> {
    if (disposed) return []
    const session = getSession()
    return queue.run(async () => {
      try {
        return await importAll(await dialogs.resolvePaths(paths), session)
      } catch (error) {
        return [fail(error)]
      }
    })
  }

  async function openDialog(): Promise<readonly unknown[]> {
    const session = getSession()
    try {
      const selections = await dialogs.openMaterial().finally(() => (opening = undefined))
      return await importSelections(selections, session)
    } catch (error) {
      return [fail(error)]
    }
  }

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
    importSelections: (selections: readonly MaterialSelection[]) => importSelections(selections),
    dispose(): void {
      disposed = true
      for (const end of unbind) end?.()
    },
  })
}

export type MaterialImportController = ReturnType<typeof createMaterialImportController>
