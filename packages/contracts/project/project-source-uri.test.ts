import { expect, test } from 'vitest'
import { createProjectFileUri, parseProjectSourceUri } from './project-source-uri.ts'

test.each([
  ['assets\\a b.png', 'project-file:assets/a%20b.png', 'assets/a b.png'],
  ['./100%23 Ёж #1?.png', 'project-file:100%2523%20%D0%81%D0%B6%20#1?.png', '100%23 Ёж #1?.png'],
])('%s becomes a URI that reads back exactly', (path, uri, value) => {
  expect(createProjectFileUri(path)).toBe(uri)
  expect(parseProjectSourceUri(uri)).toEqual({ scheme: 'project-file', value })
})

test.each(['../x', '/x', 'C:/x', 'c:x', 'a//b', 'a/./b', '', 'a/..', 'a\0b', '..\\x'])(
  'the path %j is refused',
  (relativePath) => {
    expect(() => createProjectFileUri(relativePath)).toThrow(
      expect.objectContaining({
        name: 'ProjectSourceUriError',
        code: 'PROJECT_SOURCE_PATH_UNSAFE',
        message: 'Путь материала должен находиться внутри каталога проекта.',
        details: { relativePath },
      }),
    )
  },
)

test.each([
  ['external-file:', 'PROJECT_SOURCE_REFERENCE_INVALID', 'Внешняя ссылка не содержит идентификатор.'],
  ['file:///x', 'PROJECT_SOURCE_SCHEME_UNSUPPORTED', 'Схема ссылки на материал не поддерживается.'],
  [undefined, 'PROJECT_SOURCE_SCHEME_UNSUPPORTED', 'Схема ссылки на материал не поддерживается.'],
  ['project-file:%', 'PROJECT_SOURCE_PATH_UNSAFE', 'Путь материала должен находиться внутри каталога проекта.'],
])('%s is refused', (uri, code, message) => {
  expect(() => parseProjectSourceUri(uri)).toThrow(expect.objectContaining({ code, message }))
})

test('an outside reference keeps its id as it is', () => {
  expect(parseProjectSourceUri('external-folder:a%20b:c')).toEqual({ scheme: 'external-folder', value: 'a%20b:c' })
})
