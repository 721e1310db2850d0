import { fileExtension } from '#contracts/material/file-extensions.ts'
import type { MaterialFileKind } from '#contracts/material/material-selection.ts'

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

const REASONS: readonly { readonly code: RegExp; readonly message?: RegExp; readonly text: string }[] = [
  {
    code: /ENOENT|SOURCE_UNRESOLVED/,
    message: /no such file or directory/i,
    text: 'Файл не найден. Подключите диск или выберите файл заново.',
  },
  { code: /EACCES|EPERM/, message: /permission denied/i, text: 'Нет доступа к файлу. Проверьте разрешения.' },
  { code: /TIMEOUT/, text: 'Материал не подготовился вовремя. Попробуйте ещё раз.' },
  { code: /PASSWORD/, text: 'Файл защищён паролем.' },
]

function kindOf({ kind, location = '' }: MaterialImportFailure): MaterialFileKind | undefined {
  if (kind) return kind
  const extension = fileExtension(location)
  if (extension === 'pdf') return 'pdf'
  return ['mov', 'mp4', 'mkv', 'webm', 'avi'].includes(extension) ? 'video' : undefined
}

/** A failed import in the operator's words: what is missing, and what he can do about it. */
export function describeMaterialImportFailure(failure: MaterialImportFailure): {
  readonly heading: string
  readonly reason: string
} {
  const { code, message } = failure.error
  const kind = kindOf(failure)
  return {
    heading: `${kind ? KIND_WORDS[kind] : 'Материал'} недоступен`,
    reason:
      REASONS.find((rule) => rule.code.test(code) || rule.message?.test(message))?.text ??
      'Файл повреждён или имеет неподдерживаемый формат.',
  }
}
