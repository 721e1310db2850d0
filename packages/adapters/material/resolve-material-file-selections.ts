import { isAbsolute } from 'node:path'
import { patiently } from '#application/core/patiently.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { toText } from '#contracts/core/to-text.ts'
import { materialKindOfFile, MAX_MATERIAL_SELECTIONS, type MaterialSelection } from '#contracts/material/material-selection.ts'
import { assertReadable, lookAt } from '../files/media-files.ts'

async function resolveSelection(path: unknown): Promise<MaterialSelection> {
  const location = path === null || path === undefined ? '' : toText(path)
  try {
    if (typeof path !== 'string' || !isAbsolute(path)) throw codedError('MATERIAL_PATH_INVALID', 'Неверный путь материала.')
    const found = await patiently(() => lookAt(path))
    const kind = found.isDirectory() ? 'image-folder' : found.isFile() ? materialKindOfFile(path) : undefined
    if (!kind) throw codedError('MATERIAL_FORMAT_UNSUPPORTED', 'Этот формат материала пока не поддерживается.')
    await patiently(() => assertReadable(path))
    return { location, kind }
  } catch (error) {
    const code = errorCode(error) ?? 'MATERIAL_FILE_UNAVAILABLE'
    const message = code === 'ENOENT' ? 'Файл материала не найден.' : errorMessage(error)
    return { location, error: { code, message } }
  }
}

/** Says of every path which kind of material it is, or why it is none. Refuses only the list as a whole. */
export async function resolveMaterialFileSelections(paths: unknown): Promise<readonly MaterialSelection[]> {
  if (!Array.isArray(paths) || paths.length > MAX_MATERIAL_SELECTIONS) {
    throw codedError('MATERIAL_SELECTION_INVALID', 'Неверный список материалов.')
  }
  return Promise.all(paths.map(resolveSelection))
}
