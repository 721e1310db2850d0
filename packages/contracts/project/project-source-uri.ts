import { namedErrors } from '../core/named-errors.ts'
import { isText } from '../core/shape.ts'

export const projectSourceUriError = namedErrors('ProjectSourceUriError')

/** Where a material's file is: a path inside the project folder, or the id of a known place outside of it. */
export interface ProjectSourceReference {
  readonly scheme: 'project-file' | 'external-file' | 'external-folder'
  readonly value: string
}

export function createProjectFileUri(relativePath: string): string {
  const path = relativePath.replaceAll('\\', '/').replace(/^\.\//, '')
  if (!isSafeRelativePath(path)) throw unsafePath(relativePath)
  return `project-file:${encodeURI(path)}`
}

export function parseProjectSourceUri(uri: unknown): ProjectSourceReference {
  const [, scheme, rest = ''] = (isText(uri) && /^(project-file|external-file|external-folder):(.*)$/s.exec(uri)) || []
  if (scheme === 'project-file') return { scheme, value: decode(rest) }
  if (scheme !== 'external-file' && scheme !== 'external-folder')
    throw projectSourceUriError('PROJECT_SOURCE_SCHEME_UNSUPPORTED', 'Схема ссылки на материал не поддерживается.', { uri })
  if (!rest) throw projectSourceUriError('PROJECT_SOURCE_REFERENCE_INVALID', 'Внешняя ссылка не содержит идентификатор.')
  return { scheme, value: rest }
}

/** Whether a path stays inside the folder that it is read against, with either kind of slash. */
export function isSafeRelativePath(path: string): boolean {
  const segments = path.split(/[\\/]/)
  return !/^[a-z]:/i.test(path) && segments.every((each) => each !== '' && each !== '.' && each !== '..' && !each.includes('\0'))
}

function decode(encoded: string): string {
  try {
    return decodeURI(encoded)
  } catch {
    throw unsafePath(encoded)
  }
}

function unsafePath(relativePath: string) {
  const message = 'Путь материала должен находиться внутри каталога проекта.'
  return projectSourceUriError('PROJECT_SOURCE_PATH_UNSAFE', message, { relativePath })
}
