import { expect, test } from 'vitest'
import { resolveProjectFileUri } from './resolve-project-file-uri.ts'

test('a project file lies below the project folder', () => {
  expect(resolveProjectFileUri('project-file:assets/a%20b.png', '/shows/./one')).toBe('/shows/one/assets/a b.png')
})

test.each([
  ['project-file:%2E%2E/x', 'PROJECT_SOURCE_ESCAPES_ROOT', 'Ссылка выходит за каталог проекта.'],
  ['project-file:..%5Cx', 'PROJECT_SOURCE_ESCAPES_ROOT', 'Ссылка выходит за каталог проекта.'],
  ['project-file:/etc/passwd', 'PROJECT_SOURCE_ESCAPES_ROOT', 'Ссылка выходит за каталог проекта.'],
  ['external-file:1', 'PROJECT_SOURCE_EXTERNAL_REQUIRES_INDEX', 'Внешняя ссылка должна разрешаться через FileReferenceIndex.'],
])('%s is refused', (uri, code, message) => {
  expect(() => resolveProjectFileUri(uri, '/shows/one')).toThrow(expect.objectContaining({ code, message }))
})
