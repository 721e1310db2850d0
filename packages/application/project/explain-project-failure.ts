import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'

/** What the operator can do about a failure, by its name, code, message and cause. The first match counts. */
interface Advice {
  readonly error: RegExp
  /** Told instead of the failure's code, when the page decides by it. */
  readonly code?: string
  readonly text: string
  /** Said in place of all this when the project has no previous copy. */
  readonly withoutCopy?: string
  /** The failure's own message names files or fields and is not for him. */
  readonly alone?: true
}

/** A document holds the fields of many contracts, and each names its own faults. */
const DAMAGED =
  /PROJECT_READ_FAILED|PROJECT_(SCHEMA|SOURCE)_|ProjectContractError|TypeError|COMPOSITION_|SHOW_QUEUE_|STREAM_AUDIO_|CAPTURE_MODE_/

const SAVING: readonly Advice[] = [
  { error: /FILE_PLACE_SILENT|EFBIG/, text: 'Сохраните проект на другой диск.' },
  { error: /ENOSPC|EDQUOT/, text: 'На диске нет места. Освободите его или сохраните проект на другой диск.' },
  { error: /EACCES|EPERM|EROFS/, text: 'В эту папку нельзя записывать. Выберите другую папку.' },
  // Some disks refuse names with a colon or a question mark.
  { error: /PROJECT_SYMLINK_FORBIDDEN|EINVAL.*, open /, text: 'Выберите другое имя.' },
  { error: /PROJECT_NAME_TOO_LONG/, text: 'Сохраните проект под именем короче.' },
  { error: /PROJECT_TOO_LARGE/, text: 'Удалите ненужные материалы и страницы.' },
  { error: /PROJECT_ATOMIC_WRITE_FAILED|\bE[A-Z]{3,}\b/, text: 'Проверьте диск или сохраните проект в другую папку.' },
]

const OPENING: readonly Advice[] = [
  { error: /EACCES|EPERM/, text: 'Нет доступа к файлу проекта. Проверьте его разрешения.', alone: true },
  { error: /ENOENT|ENOTDIR/, text: 'Файл проекта не найден. Подключите диск или выберите файл заново.', alone: true },
  { error: /PROJECT_CANDIDATE_STALE/, text: 'Пока читался файл, открытый проект изменился. Откройте файл ещё раз.', alone: true },
  { error: /PROJECT_SCHEMA_NEWER/, text: 'Обновите программу, чтобы его открыть.' },
  { error: /PROJECT_SYMLINK_FORBIDDEN/, text: 'Выберите сам файл, на который она указывает.' },
  { error: /PROJECT_FORMAT_UNSUPPORTED|PROJECT_TOO_LARGE|LEGACY_/, text: 'Выберите другой файл.' },
  {
    error: DAMAGED,
    code: 'PROJECT_FILE_DAMAGED',
    text: 'Файл проекта повреждён. Можно вернуть копию, которая осталась от предыдущего сохранения.',
    withoutCopy: 'Файл проекта повреждён, и предыдущей копии у него нет. Выберите другой файл.',
    alone: true,
  },
]

const RECOVERING: readonly Advice[] = [
  { error: /ENOENT/, text: 'У этого проекта нет предыдущей копии: она появляется со вторым сохранением.', alone: true },
  { error: /PROJECT_CANDIDATE_STALE/, text: 'Пока читался файл, открытый проект изменился. Повторите.', alone: true },
  {
    error: DAMAGED,
    text: 'Предыдущая копия проекта повреждена. Его файл не изменён.',
    alone: true,
  },
  ...SAVING,
]

const ADVICE: Readonly<Record<string, readonly Advice[]>> = {
  'project.save.v1': SAVING,
  'project.save-as.v1': SAVING,
  'project.open.v1': OPENING,
  'project.recover-previous.v1': RECOVERING,
}

/**
 * A failed project command in the operator's words: what happened, and what he can do. The page gets the message alone,
 * so the code stands before it in brackets. A failure that nobody can do anything about is given back as it is.
 */
export function explainProjectFailure(
  commandType: string,
  failure: unknown,
  { hasCopy }: { readonly hasCopy: boolean },
): unknown {
  const { name, details } = (failure ?? {}) as { readonly name?: unknown; readonly details?: { readonly cause?: unknown } }
  const code = errorCode(failure) ?? ''
  const own = errorMessage(failure)
  const all = [name, code, own, details?.cause].join(' ')
  const advice = ADVICE[commandType]?.find(({ error }) => error.test(all))
  if (!advice) return failure
  if (advice.withoutCopy && !hasCopy) return new Error(`[PROJECT_READ_FAILED] ${advice.withoutCopy}`, { cause: failure })
  // A file system's message names the path: folders called in Russian make no sentence of it.
  const isReadable = !advice.alone && /[А-яЁё]/.test(own.replace(/'.*'/gs, ''))
  // The code of a file system would make the page tell of any file.
  const told = advice.code ?? (code.includes('_') ? code : 'PROJECT_OPERATION_FAILED')
  return new Error(`[${told}] ${isReadable ? `${own} ` : ''}${advice.text}`, { cause: failure })
}
