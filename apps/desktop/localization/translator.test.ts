import { expect, test, vi } from 'vitest'
import { createInterfaceTranslators, normalizeInterfaceLanguage } from './interface-translators.ts'
import { createTranslator, sourceTranslator } from './translator.ts'

const { text } = createTranslator('en', [
  ['Отмена', 'Cancel'],
  ['Закрыть без сохранения', 'Close without saving'],
  ['Эфир', 'Air'],
  ['Выход в зал', 'Hall output'],
  ['Выход {0}', 'Output {0}'],
  ['Выход {0} · {1}', 'Output {0} · {1}'],
  ['Выход {0} · {1} · {2}', 'Output {0} · {1} · {2}'],
  ['Уровень {3}', 'Level {3}'],
  ['Уровень {4}', 'wrong {4}'],
  ['{0} — Громкость', 'Volume of {0}'],
  ['Аудиовход {0}{1}', 'Audio input <{0}><{1}>'],
  ['Файл «{0}» (1 + 1).', '{7}: file “{0}”'],
  ['{0}: {1}', 'never'],
  ['Не вышло.', 'It failed.'],
  ['Диск полон. Освободите его.', 'The disk is full. Make room.'],
  ['Ошибка записи: {0}', 'Recording error: {0}'],
  ['Удалить «{0}»?', 'Delete “{0}”?'],
  ['Композиция {0}', 'Composition {0}'],
  ['Пробел', 'Space'],
  ['{0} · {1} фото', '{0} · {1} photos'],
  ['Очередь {0}', 'Queue {0}'],
  ['Страница {0}', 'Page {0}'],
  ['На страницу «{0}»: {1}', 'To the page “{0}”: {1}'],
  ['{0} — копия', '{0} — copy'],
])

test.each([
  ['VIDEO', 'VIDEO'],
  ['Нет такого', 'Нет такого'],
  ['  Отмена\n', '  Cancel\n'],
  ['Закрыть  без\n   сохранения', 'Close without saving'],
  ['Выход в зал', 'Hall output'],
  ['Выход 3', 'Output 3'],
  ['Выход 1 · Зал · Эфир', 'Output 1 · Зал · Air'],
  ['Уровень 4', 'Level 4'],
  ['Эфир — Громкость', 'Volume of Air'],
  ['Камера\nвторая — Громкость', 'Volume of Камера\nвторая'],
  ['Аудиовход ab', 'Audio input <><ab>'],
  ['Файл «$& $1» (1 + 1).', '{7}: file “$& $1”'],
  ['Имя: Эфир', 'Имя: Эфир'],
  ['Ошибка записи: Диск полон. Освободите его.', 'Recording error: The disk is full. Make room.'],
  ['Не вышло. Диск полон. Освободите его. Не вышло.', 'It failed. The disk is full. Make room. It failed.'],
  ['Эфир: Не вышло.; Выход 2: Камера Анны', 'Air: It failed.; Output 2: Камера Анны'],
  ['Ctrl + Пробел', 'Ctrl + Space'],
  ['Удалить «Эфир»?', 'Delete “Эфир”?'],
  ['Удалить «Композиция 2»?', 'Delete “Composition 2”?'],
  ['Удалить «Отпуск · 12 фото»?', 'Delete “Отпуск · 12 photos”?'],
  ['Удалить «Interview — копия»?', 'Delete “Interview — copy”?'],
  ['Очередь 1 — копия — копия', 'Queue 1 — copy — copy'],
  ['На страницу «Страница 2»: a.mp4', 'To the page “Page 2”: a.mp4'],
  ['Выход в зал: Диск полон. Освободите его.', 'Hall output: The disk is full. Make room.'],
  ['Динамик Анны: Диск полон. Освободите его.', 'Динамик Анны: The disk is full. Make room.'],
  ['Композиция 2 — Громкость', 'Volume of Composition 2'],
])('"%s" reads "%s"', (source, expected) => {
  expect(text(source)).toBe(expected)
  // What was looked for in vain is remembered, and reads the same.
  expect(text(source)).toBe(expected)
})

test('a language is read once, also by two at the same time, and anew when that failed', async () => {
  const read = vi
    .fn()
    .mockRejectedValueOnce(new Error('gone'))
    .mockResolvedValue([['Да', 'Ja']])
  const load = createInterfaceTranslators(read)
  await expect(load('de')).rejects.toThrow('gone')
  const [one, other] = await Promise.all([load('de'), load('de')])
  expect([one.text('Да'), other === one, read.mock.calls.length]).toEqual(['Ja', true, 2])
  expect(await load('DE')).toBe(sourceTranslator)
  expect(['pt', 'PT', '', 5, undefined].map(normalizeInterfaceLanguage)).toEqual(['pt', 'ru', 'ru', 'ru', 'ru'])
})
