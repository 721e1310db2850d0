import { expect, test } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { userFacingError } from './user-facing-error.ts'

const UNKNOWN = 'Не удалось выполнить действие. Подробности доступны в журнале событий.'
const NO_FILE = 'Файл не найден. Подключите диск или выберите файл заново.'

test.each([
  [codedError('STREAM_DESTINATION_REQUIRED', 'x'), 'Выберите и настройте хотя бы одну площадку трансляции.'],
  [codedError('AUDIO_DEVICE_UNAVAILABLE', 'x'), 'Выбранное устройство не подключено. Подключите его или выберите другое.'],
  [
    new DOMException('Could not start video source', 'NotReadableError'),
    'Устройство занято другой программой или не отвечает. Закройте её или выберите другое устройство.',
  ],
  [
    'Не удалось подготовить слой «Гимн.mp4». Для следующего видеодекодера недостаточно выделенного бюджета памяти.',
    'Открыто слишком много видео. Уберите часть из них с экранов или из композиции: каждый экран открывает её видео заново.',
  ],
  [
    codedError('AUDIO_PREPARATION_FAILED', 'PipelineStatus::DEMUXER_ERROR_COULD_NOT_OPEN: open context failed'),
    'Файл не читается. Проверьте его и диск, на котором он лежит.',
  ],
  [new Error("ENOENT: no such file, open '/Users/anna/слайд.png'"), NO_FILE],
  [
    "Error: [ENOENT] Не удалось подготовить слой «Гимн.mp4». ENOENT: no such file, stat '/Volumes/Показ/Гимн.mp4'",
    `Не удалось подготовить слой «Гимн.mp4». ${NO_FILE}`,
  ],
  [
    "Error invoking remote method 'lyr2:bundle:save': Error: EFBIG: file too large, write",
    'Этот диск не принимает такие большие файлы. Выберите другой диск.',
  ],
  [new Error('[NETWORK_UNAVAILABLE] fetch failed'), 'Нет связи с сервером. Проверьте подключение к интернету.'],
  [new Error("EINVAL: invalid argument, open '/media/anna/STICK/.Вечер 19:30.lyrset.7.tmp'"), 'Выберите другое имя.'],
  ["Error invoking remote method 'lyr2:pdf:command': Error: Страница 7 не найдена.", 'Страница 7 не найдена.'],
  [
    "Error invoking remote method 'a': Error: [ONE] Error invoking remote method 'b': Error: [TWO] Повторите выбор источника.",
    'Повторите выбор источника.',
  ],
  [new Error('[PROJECT_BUSY] Проект занят.'), 'Проект занят.'],
  [new Error('Не удалось записать /Volumes/Показ/форум.lyrstudio2'), UNKNOWN],
  [new Error('Cannot read properties of undefined'), UNKNOWN],
  [
    'Не удалось показать материал «Форум -1743». Проверьте его файл.',
    'Не удалось показать материал «Форум -1743». Проверьте его файл.',
  ],
  ['Файл IMG-1743.jpg повреждён.', 'Файл IMG-1743.jpg повреждён.'],
  [null, UNKNOWN],
])('%s reads "%s"', (error, text) => expect(userFacingError(error)).toBe(text))

test('a caller can say what did not work', () => {
  expect(userFacingError(new Error('boom'), 'Не удалось добавить файл.')).toBe('Не удалось добавить файл.')
})
