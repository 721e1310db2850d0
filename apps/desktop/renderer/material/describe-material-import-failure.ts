import { fileExtension } from '#contracts/material/file-extensions.ts'
import { MAX_MATERIAL_SELECTIONS, type MaterialFileKind } from '#contracts/material/material-selection.ts'
import { searchableError, userFacingError } from '../toolkit/user-facing-error.ts'

export interface MaterialImportFailure {
  readonly ok: false
  /** Absent when the failure belongs to no single file. */
  readonly location?: string | undefined
  readonly kind?: MaterialFileKind | undefined
  readonly error: { readonly code: string; readonly message: string }
}

const HEADINGS: Readonly<Record<MaterialFileKind, string>> = {
  image: 'Файл изображения недоступен',
  video: 'Файл видео недоступен',
  pdf: 'PDF недоступен',
  presentation: 'Презентация недоступна',
  audio: 'Аудиофайл недоступен',
  'image-folder': 'Папка изображений недоступна',
}

/** Looked for in code and message together. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/EACCES|EPERM|[Pp]ermission denied|Нет доступа/, 'Нет доступа к файлу. Проверьте разрешения.'],
  [
    /ENOENT|SOURCE_UNRESOLVED|FILE_UNAVAILABLE|[Nn]o such file or directory/,
    'Файл не найден. Подключите диск или выберите файл заново.',
  ],
  [/TIMEOUT/, 'Материал не подготовился вовремя. Попробуйте ещё раз.'],
  [/PASSWORD/, 'Файл защищён паролем.'],
  [/VIDEO_FILE_INCOMPLETE/, 'Файл скопирован не полностью. Дождитесь конца копирования и добавьте его снова.'],
  [/IMAGE_FOLDER_ITEMS_INVALID/, 'В папке больше 10 000 изображений. Разделите её на несколько.'],
  [/IMAGE_FOLDER_EMPTY|В папке не найдено/, 'В папке не найдено поддерживаемых изображений.'],
  // These say nothing about the file itself.
  [/MATERIAL_IMPORT_KIND_UNSUPPORTED|No handler registered/, 'Материалы этого вида пока не поддерживаются.'],
  [
    /MATERIAL_IMPORT_PROJECT_REPLACED|Проект изменился во время|уже закрытому проекту/,
    'Проект изменился. Оставшиеся материалы не добавлены.',
  ],
  [/MATERIAL_IMPORT_PAGE_REMOVED/, 'Страница удалена до завершения добавления.'],
  [/MATERIAL_IMPORT_PAGE_REQUIRED/, 'Выберите страницу для добавления материала.'],
  [
    /MATERIAL_SELECTION_INVALID|Неверный список материалов/,
    `За один раз можно добавить не больше ${MAX_MATERIAL_SELECTIONS} файлов. Добавьте их по частям.`,
  ],
]

/** Failures that have the best words for themselves. */
const SELF_EXPLAINING = /MEMORY_LIMIT|DECODER_MISSING|IMAGE_FOLDER_PICTURE_|PPTX?_|FILE_PLACE_SILENT|ENOSPC/

function reasonOf(error: MaterialImportFailure['error']): string {
  const all = searchableError(error)
  const known = REASONS.find(([pattern]) => pattern.test(all))?.[1]
  if (known !== undefined) return known
  const unknown = 'Файл повреждён или имеет неподдерживаемый формат.'
  return SELF_EXPLAINING.test(all) ? userFacingError(error, unknown) : unknown
}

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
  const kind = kindOf(failure)
  return {
    heading: kind ? HEADINGS[kind] : 'Материал недоступен',
    reason: reasonOf(failure.error),
  }
}
