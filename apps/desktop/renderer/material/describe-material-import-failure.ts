import { fileExtension } from '#contracts/material/file-extensions.ts'
import { MAX_MATERIAL_SELECTIONS, type MaterialFileKind } from '#contracts/material/material-selection.ts'

export interface MaterialImportFailure {
  readonly ok: false
  /** Absent when the failure belongs to no single file. */
  readonly location?: string | undefined
  readonly kind?: MaterialFileKind | undefined
  readonly error: { readonly code: string; readonly message: string }
}

const KIND_WORDS: Readonly<Record<MaterialFileKind, string>> = {
  image: 'Файл изображения',
  video: 'Файл видео',
  pdf: 'PDF',
  presentation: 'Презентация',
  audio: 'Аудиофайл',
  'image-folder': 'Папка изображений',
}

/** Looked for in code and message together: errors of the main process arrive without their code. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/ENOENT|SOURCE_UNRESOLVED|[Nn]o such file or directory/, 'Файл не найден. Подключите диск или выберите файл заново.'],
  [/EACCES|EPERM|[Pp]ermission denied/, 'Нет доступа к файлу. Проверьте разрешения.'],
  [/TIMEOUT/, 'Материал не подготовился вовремя. Попробуйте ещё раз.'],
  [/PASSWORD/, 'Файл защищён паролем.'],
  [/IMAGE_FOLDER_EMPTY|В папке не найдено/, 'В папке не найдено поддерживаемых изображений.'],
  // These say nothing about the file itself.
  [/MATERIAL_IMPORT_KIND_UNSUPPORTED|No handler registered/, 'Материалы этого вида пока не поддерживаются.'],
  [
    /MATERIAL_IMPORT_PROJECT_REPLACED|Проект изменился во время|уже закрытому проекту/,
    'Проект изменился. Оставшиеся материалы не добавлены.',
  ],
  [
    /MATERIAL_SELECTION_INVALID|Неверный список материалов/,
    `За один раз можно добавить не больше ${MAX_MATERIAL_SELECTIONS} файлов. Добавьте их по частям.`,
  ],
]

function kindOf({ kind, location = '' }: MaterialImportFailure): MaterialFileKind | undefined {
  if (kind) return kind
  const extension = fileExtension(location)
  if (extension === 'pdf') return 'pdf'
  return ['mov', 'mp4', 'mkv', 'webm', 'avi'].includes(extension) ? 'video' : undefined
}

/** The name of the file that a failure belongs to, in quotation marks; empty when it belongs to none. */
export function failedFileName({ location = '' }: MaterialImportFailure): string {
  const name = location.split(/[\\/]/).findLast((part) => part !== '')
  return name === undefined ? '' : `«${name}»`
}

/** A failed import in the operator's words: what is missing, and what he can do about it. */
export function describeMaterialImportFailure(failure: MaterialImportFailure): {
  readonly heading: string
  readonly reason: string
} {
  const error = `${failure.error.code} ${failure.error.message}`
  const kind = kindOf(failure)
  return {
    heading: `${kind ? KIND_WORDS[kind] : 'Материал'} недоступен`,
    reason: REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? 'Файл повреждён или имеет неподдерживаемый формат.',
  }
}
