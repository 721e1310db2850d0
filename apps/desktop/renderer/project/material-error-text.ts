import { userFacingError } from '../toolkit/user-facing-error.ts'

interface MaterialError {
  readonly code?: string | null | undefined
  readonly message: string
}

interface Rule {
  readonly code?: RegExp
  readonly message?: RegExp
  readonly text: string
}

const RULES: readonly Rule[] = [
  { code: /^FILE_PLACE_SILENT$/, text: 'Диск не отвечает.' },
  { code: /^(EACCES|EPERM)$/, message: /permission denied|^нет доступа/i, text: 'Нет доступа к файлу.' },
  { code: /^ENOENT$|_(FILE|ITEM)_UNAVAILABLE$/, message: /\bENOENT\b|no such file or directory/i, text: 'Файл не найден.' },
  { code: /^VIDEO_FILE_INCOMPLETE$/, text: 'Файл скопирован не полностью.' },
  { code: /PASSWORD/, message: /password required/i, text: 'Файл защищён паролем.' },
  {
    message: /invalid pdf|invalid data found|moov atom not found|corrupt/i,
    text: 'Файл повреждён или имеет неверный формат.',
  },
]

const UNKNOWN = 'Не удалось открыть файл.'
/** These have the best words for themselves. */
const SELF_EXPLAINING = /^PPTX?_|^IMAGE_FOLDER_PICTURE_/

/** Why a material cannot be shown, as its card says it. */
export function materialErrorText(error: MaterialError): string {
  const { code, message } = error
  const known = RULES.find((rule) => rule.code?.test(code ?? '') || rule.message?.test(message))?.text
  return known ?? (SELF_EXPLAINING.test(code ?? '') ? userFacingError(error, UNKNOWN) : UNKNOWN)
}
