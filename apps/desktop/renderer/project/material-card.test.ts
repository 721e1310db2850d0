// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { MaterialStatus } from '../material/paint-material-thumbnail.ts'
import { createMaterialCard, drawMaterialCard, type MaterialCardEntry } from './material-card.ts'
import { materialErrorText } from './material-error-text.ts'

const film = (settings: object, hasAudio = true, fields: Partial<MaterialCardEntry> = {}): MaterialCardEntry => ({
  material: { id: 'film', name: '<b>Ролик</b>', kind: 'video', settings: { ...settings }, metadata: { hasAudio } },
  status: 'ready',
  frame: { duration: 3725.9, thumbnailUrl: 'data:,' },
  ...fields,
})
const control = (card: HTMLElement, name: string) =>
  card.querySelector<HTMLButtonElement>(`[data-material-control="${name}"]`) ?? expect.fail(name)

test.each([
  [{}, true, { disabled: false, active: true, title: 'Заглушить VIDEO' }],
  [{ muted: true }, true, { disabled: false, active: false, title: 'Включить звук VIDEO' }],
  [
    { muted: true, pingPong: true },
    true,
    { disabled: true, active: false, title: 'В режиме футажа звук отключается автоматически.' },
  ],
  [{}, false, { disabled: true, active: false, title: 'Звук недоступен для этого материала' }],
])('the sound of a film with %o, its file having sound: %s', (settings, hasAudio, expected) => {
  // The same rules hold for a new card and for one that changes.
  const changed = createMaterialCard(document, film({ muted: true }, !hasAudio), { video: true })
  drawMaterialCard(changed, film(settings, hasAudio), 'video')
  for (const card of [changed, createMaterialCard(document, film(settings, hasAudio), { video: true })]) {
    const sound = control(card, 'sound')
    const { disabled, title } = sound
    expect({ disabled, active: sound.classList.contains('active'), title }).toEqual(expected)
    expect(control(card, 'mixer').dataset['materialAudioStrip']).toBe(hasAudio ? 'film' : undefined)
  }
})

test('a card follows its material through failure and back, and a name is never markup', () => {
  const card = createMaterialCard(document, film({}), { video: true })
  const text = (selector: string) => card.querySelector(selector)?.textContent
  expect([text('.media-title-name'), text('.media-title-duration')]).toEqual(['<b>Ролик</b>', '62:05'])

  const failed: MaterialStatus = 'failed'
  drawMaterialCard(card, film({}, true, { status: failed, frame: null, error: { code: 'ENOENT', message: '' } }), 'video')
  expect([text('.media-title-name'), text('[data-material-error]'), text('.media-title-duration')]).toEqual([
    '<b>Ролик</b>',
    'Файл не найден.',
    undefined,
  ])
  expect(card.className).toBe('media-item failed')

  drawMaterialCard(card, film({}), 'video')
  expect([text('.media-title-name'), text('[data-material-error]')]).toEqual(['<b>Ролик</b>', undefined])
  expect(card.className).toBe('media-item ready')
})

test.each([
  ['X', 'open failed: ENOENT', 'Файл не найден.'],
  ['X', 'ENOENTRY', 'Не удалось открыть файл.'],
  ['IMAGE_FILE_UNAVAILABLE', 'Файл изображения недоступен.', 'Файл не найден.'],
  ['IMAGE_FILE_UNAVAILABLE', 'Нет доступа к файлу изображения.', 'Нет доступа к файлу.'],
  ['PDF_PASSWORD_REQUIRED', '', 'Файл защищён паролем.'],
  ['EACCES_OTHER', '', 'Не удалось открыть файл.'],
  ['EPERM', '', 'Нет доступа к файлу.'],
  ['X', 'Invalid PDF structure', 'Файл повреждён или имеет неверный формат.'],
])('an error with code %s and message "%s" reads "%s"', (code, message, text) => {
  expect(materialErrorText({ code, message })).toBe(text)
})
