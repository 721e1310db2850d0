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
  { code: /^ENOENT$/, message: /\bENOENT\b|no such file or directory/i, text: 'Файл не найден.' },
  { code: /PASSWORD/, message: /password required/i, text: 'Файл защищён паролем.' },
  { code: /^(EACCES|EPERM)$/, message: /permission denied/i, text: 'Нет доступа к файлу.' },
  {
    message: /invalid pdf|invalid data found|moov atom not found|corrupt/i,
    text: 'Файл повреждён или имеет неверный формат.',
  },
]

/** Why a material cannot be shown, as its card says it. */
export function materialErrorText({ code, message }: MaterialError): string {
  return RULES.find((rule) => rule.code?.test(code ?? '') || rule.message?.test(message))?.text ?? 'Не удалось открыть файл.'
}
