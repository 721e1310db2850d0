import { resolve } from 'node:path'
import { isSafeRelativePath, parseProjectSourceUri, projectSourceUriError } from '#contracts/project/project-source-uri.ts'

/** The absolute path of a file that lies in the project folder. */
export function resolveProjectFileUri(uri: string, projectDirectory: string): string {
  const { scheme, value } = parseProjectSourceUri(uri)
  if (scheme !== 'project-file')
    throw projectSourceUriError(
      'PROJECT_SOURCE_EXTERNAL_REQUIRES_INDEX',
      'Внешняя ссылка должна разрешаться через FileReferenceIndex.',
    )
  if (!isSafeRelativePath(value)) throw projectSourceUriError('PROJECT_SOURCE_ESCAPES_ROOT', 'Ссылка выходит за каталог проекта.')
  return resolve(projectDirectory, value)
}
