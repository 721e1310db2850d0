import type { MissingProjectFile } from './project-state-coordinator.ts'

/** What has come of a save. */
export interface SavedProject {
  readonly location: string
  readonly missingFiles: readonly MissingProjectFile[]
  readonly madeFolder: boolean
  readonly madeFile: boolean
  readonly keptVersion?: string
}

function missingFilesWarning(missing: readonly MissingProjectFile[]): string {
  const named = missing
    .slice(0, 4)
    .map(({ name }) => name)
    .join(', ')
  return missing.length > 4
    ? `Проект сохранён. Недоступные файлы не скопированы: ${named} и ещё ${missing.length - 4}.`
    : `Проект сохранён. Недоступные файлы не скопированы: ${named}.`
}

/** What an operator would not expect of a save that he did not have to choose a place for. */
const changedPlace = ({ location, madeFolder, madeFile, keptVersion }: SavedProject): readonly string[] => [
  // It was moved or renamed, or the disk that it lies on is gone.
  ...(madeFile && !madeFolder ? [`Файла проекта не было на прежнем месте. Проект сохранён заново: ${location}.`] : []),
  ...(madeFolder ? [`Папка проекта исчезла и создана заново. Проект сохранён здесь: ${location}.`] : []),
  ...(keptVersion === undefined ? [] : [`Файл проекта был изменён не в этом окне. Та версия осталась рядом: ${keptVersion}.`]),
]

/** What the operator has to know of a save that went well, by the place that the project had before; mostly nothing. */
export function saveWarning(saved: SavedProject, placeBefore: string | null) {
  const { missingFiles: missing } = saved
  const changes = saved.location === placeBefore ? changedPlace(saved) : []
  const messages = [...changes, ...(missing.length > 0 ? [missingFilesWarning(missing)] : [])]
  if (messages.length === 0) return undefined
  const code = changes.length > 0 ? 'PROJECT_PLACE_CHANGED' : 'PROJECT_FILES_NOT_COPIED'
  return { code, message: messages.join(' '), details: missing }
}
