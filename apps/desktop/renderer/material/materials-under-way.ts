import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import type { MaterialImportFailure } from './describe-material-import-failure.ts'

/** Files for one tray that are not materials yet; none while they are still being chosen. */
export interface WaitingFiles {
  readonly catalogScope: MaterialImportScope
  /** The page on which they were dropped or chosen; none where the catalogue has no pages. */
  readonly pageId?: string | undefined
  readonly locations: readonly string[]
  /** The main process has been asked for the first of them. */
  readonly isFirstBegun: boolean
}

/**
 * Knows what all trays together are still adding: work of the operator that no save could take along yet. `whenOpened` settles
 * when no other project is being opened: every import would disturb the opening. `getSession` names the open project.
 */
export function createMaterialsUnderWay(
  whenOpened: () => Promise<unknown> = async () => {},
  getSession: () => string | null = () => null,
) {
  const lists = new Map<symbol, { readonly session: string | null; readonly files: WaitingFiles }>()
  const listeners = new Set<() => void>()
  let failures: MaterialImportFailure[] = []
  let waiters: ((failures: readonly MaterialImportFailure[]) => void)[] = []

  function tell(): void {
    for (const listener of listeners) listener()
  }

  /** A film for the project before this one may still be read: that is no work of the open one. */
  const waiting = (): readonly WaitingFiles[] =>
    [...lists.values()].flatMap(({ session, files }) => (session === getSession() ? [files] : []))
  const isBusy = () => waiting().length > 0

  return Object.freeze({
    whenOpened,
    isBusy,
    waiting,
    /** Settles when nothing is left, with all that could not be added since the first of it began. */
    whenDone: (): Promise<readonly MaterialImportFailure[]> =>
      new Promise((resolve) => (isBusy() ? waiters.push(resolve) : resolve([]))),
    /** Called with every change of what waits. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    begin(place: Pick<WaitingFiles, 'catalogScope' | 'pageId'>, locations: readonly string[], session = getSession()) {
      const key = Symbol('list')
      if (!isBusy()) failures = []
      const left = (rest: readonly string[], isFirstBegun = false) => {
        lists.set(key, { session, files: { ...place, locations: rest, isFirstBegun } })
        tell()
      }
      left(locations)
      return {
        left,
        failed(failure: MaterialImportFailure): void {
          if (session === getSession()) failures.push(failure)
        },
        end(): void {
          lists.delete(key)
          tell()
          if (isBusy()) return
          for (const resolve of waiters) resolve(failures)
          waiters = []
        },
      }
    },
  })
}

export type MaterialsUnderWay = ReturnType<typeof createMaterialsUnderWay>
export type WaitingList = ReturnType<MaterialsUnderWay['begin']>
