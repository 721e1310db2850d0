import { errorCode } from '#contracts/core/coded-error.ts'

export const UNKNOWN_FAILURE = 'Не удалось выполнить действие. Подробности доступны в журнале событий.'

/** What an operator can do something about, by what the error's code or message says. The first match counts. */
const KNOWN: readonly (readonly [RegExp, string])[] = [
  [/STREAM_DESTINATION_REQUIRED/, 'Выберите и настройте хотя бы одну площадку трансляции.'],
  [/STREAM_DESTINATION_CREDENTIALS_REQUIRED/, 'Укажите адрес и ключ каждой включённой площадки.'],
  [/STREAM_DESTINATION_ENDPOINT_INVALID/, 'Адрес площадки должен начинаться с rtmp:// или rtmps://.'],
  [
    /STREAM_(?:WIDTH|HEIGHT|DIMENSIONS)/,
    'Проверьте размер картинки: ширина от 320 до 7680, высота от 180 до 4320, оба числа чётные.',
  ],
  [/STREAM_(?:VIDEO|AUDIO)_BITRATE/, 'Проверьте скорость: видео от 500 до 100000 Кбит/с, звук от 64 до 512 Кбит/с.'],
  [/STREAM_DESTINATION_LIMIT/, 'Трансляция идёт не более чем на 16 площадок сразу.'],
  [/STREAM_PROGRAM_REQUIRED/, 'Сначала выведите материал на основной экран.'],
  [/STREAM_FFMPEG_UNAVAILABLE/, 'Для трансляции нужна программа ffmpeg. Установите её и начните снова.'],
  [/RECORD_FFMPEG_UNAVAILABLE/, 'Для записи нужна программа ffmpeg. Установите её и начните снова.'],
  [/RECORD_DIRECTORY_REQUIRED/, 'Выберите папку для записей.'],
  [/AUDIO_SOURCE_ENDED/, 'Звук студии прервался из-за сбоя.'],
  [
    /OUTPUT_PCM_QUEUE_FULL|AUDIO_OUTPUT_BACKPRESSURE_TIMEOUT/,
    'Компьютер перегружен: звук не успевает за картинкой. Закройте лишние программы.',
  ],
  [
    /RECORD_FRAMES_LOST/,
    'Компьютер перегружен: в записи пропадают кадры. Закройте лишние программы или снизьте качество записи.',
  ],
  [/NATIVE_PROGRAM_\w+_TIMEOUT/, 'Компьютер перегружен: картинка не успела подготовиться. Повторите действие.'],
  // A busy machine, or a source that stands still.
  [/NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT/, 'Источник не передал готовый кадр за отведённое время. Повторите действие.'],
  [/OUTPUT_QUEUE_LIMIT|Очередь выходного потока/, 'Сеть или диск не успевают принимать картинку и звук.'],
  [/NETWORK_UNAVAILABLE|fetch failed/, 'Нет связи с сервером. Проверьте подключение к интернету.'],
  [/RECORD_DISK_SPACE_LOW|ENOSPC|EDQUOT|no space left/i, 'На диске закончилось место. Освободите его или выберите другую папку.'],
  // Sticks take no films of more than 4 GB, and no names with a colon.
  [/EFBIG/, 'Этот диск не принимает такие большие файлы. Выберите другой диск.'],
  [/EINVAL.*, open /, 'Выберите другое имя.'],
  [/\bEIO\b|EROFS|ENODEV|ENXIO/, 'Диск не принимает данные: он отключён, неисправен или защищён от записи.'],
  [
    /STREAM_SECURE_STORAGE_UNAVAILABLE/,
    'Системное хранилище ключей недоступно: ключ трансляции нельзя ни сохранить, ни прочитать.',
  ],
  [
    /Requested device not found|NotFoundError|DEVICE_(?:NOT_FOUND|UNAVAILABLE)/i,
    'Выбранное устройство не подключено. Подключите его или выберите другое.',
  ],
  [
    /NotReadableError|could not start (?:video|audio) source/i,
    'Устройство занято другой программой или не отвечает. Закройте её или выберите другое устройство.',
  ],
  [
    /PPTX_ACCESSIBILITY_REQUIRED|-25211/,
    'Для управления PowerPoint нужен доступ в разделе «Универсальный доступ» macOS. Разрешите его текущей Студии и повторите подготовку.',
  ],
  [/PPTX_AUTOMATION_REQUIRED|-1743/, 'Разрешите Студии управление PowerPoint в разделе «Автоматизация» macOS.'],
  [
    /следующего видеодекодера/,
    'Открыто слишком много видео. Уберите часть из них с экранов или из композиции: каждый экран открывает её видео заново.',
  ],
  [/MEDIA_ELEMENT_ERROR|PipelineStatus::/, 'Файл не читается. Проверьте его и диск, на котором он лежит.'],
  [/PDF_FILE_UNREADABLE/, 'Файл PDF недоступен.'],
  [/ENOENT|no such file or directory/i, 'Файл не найден. Подключите диск или выберите файл заново.'],
  [/EACCES|EPERM|permission denied/i, 'Нет доступа. Проверьте права на этот файл или папку.'],
  [
    /CAPTURE_SOURCE_UNAVAILABLE|CAPTURE_SOURCE_ENDED|CAPTURE_SOURCE_AMBIGUOUS|CAPTURE_FIRST_FRAME/,
    'Источник захвата временно недоступен. Восстанавливаем изображение.',
  ],
]

/** The main process can name a failure only in its message: "[CODE] sentence". */
const TAG = /\[([A-Z0-9_]+)\]\s*/

/** The code of any failure, also of one that came over the link without it. */
export function failureCode(error: unknown): string | undefined {
  return errorCode(error) ?? TAG.exec(textOf(error))?.[1]
}

/** What the page's link to the main process puts before the message of a failed request, once for each way that it has gone. */
const PREFIXES = /^(?:Error invoking remote method '[^']*':\s*|Error:\s*|\[[A-Z0-9_]+\]\s*)+/
const PATH = /file:\/\/|\/(?:Users|private|var|Volumes|tmp)\/|[A-Z]:\\/

/** A composition names the layer that failed before it says why. That decoders run out is the fault of no single one. */
const LAYER = /^(?:Не удалось подготовить слой «[^»]*»\. )+(?!Для следующего видеодекодера)/

/** Names of files and materials: what they are called says nothing about a failure. */
const NAMES = /«[^»]*»|\S+\.\p{L}[\p{L}\d]{1,4}(?![\p{L}\d])/gu

/** Code and message of an error, to look for what is known. */
export const searchableError = (error: unknown): string => `${errorCode(error) ?? ''} ${textOf(error).replace(NAMES, '')}`

/** The text an operator may read about any error: Russian, without paths and codes. Never fails. */
export function userFacingError(error: unknown, fallback = UNKNOWN_FAILURE): string {
  const all = searchableError(error)
  const known = KNOWN.find(([pattern]) => pattern.test(all))
  const own = textOf(error).replace(PREFIXES, '')
  if (known) return (LAYER.exec(own)?.[0] ?? '') + known[1]
  return /[А-яЁё]/.test(own) && !PATH.test(own) ? own : fallback
}

function textOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message ?? error
  try {
    return String(message)
  } catch {
    return ''
  }
}
