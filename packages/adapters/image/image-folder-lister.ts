import { lstat, readdir } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import { fileExtension, IMAGE_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { naturalOrder } from '#domain/media/natural-order.ts'
import { isLeftover, lookAt, passOverClosed } from '../files/media-files.ts'
import { askPlace, withinReach } from '../files/within-reach.ts'
import type { ImageFolderListing, ImageFolderSource } from '#ports/image/image-sources.ts'

/** What a project can name of one folder. */
const MAX_ITEMS = 10_000

const isPicture = isOneOf(IMAGE_EXTENSIONS)
const unavailable = () => codedError('IMAGE_FOLDER_ITEM_UNAVAILABLE', 'Фотография проекта недоступна.')
const invalidList = () => codedError('IMAGE_FOLDER_ITEMS_INVALID', 'Неверный список фотографий проекта.')

/** Finds the pictures of a folder and its subfolders, or checks those that a project has chosen. */
export const imageFolderLister: ImageFolderSource = Object.freeze({
  async list(location: string, { itemPaths = null }: { readonly itemPaths?: readonly string[] | null } = {}) {
    const folder = resolve(location)
    if (!(await lookAt(folder)).isDirectory())
      throw codedError('IMAGE_FOLDER_NOT_DIRECTORY', 'Выбранный путь не является папкой.')
    const paths = itemPaths === null ? await findPictures(folder) : await checkPictures(folder, itemPaths)
    if (paths.length === 0) throw codedError('IMAGE_FOLDER_EMPTY', 'В папке не найдено поддерживаемых изображений.')
    const items = paths.map((path) =>
      Object.freeze({ name: basename(path), location: path, relativePath: relative(folder, path) }),
    )
    return Object.freeze({ location: folder, name: basename(folder), items: Object.freeze(items) }) satisfies ImageFolderListing
  },
})

async function findPictures(folder: string): Promise<string[]> {
  const found: string[] = []
  await collectPictures(folder, found)
  return found.sort(naturalOrder)
}

async function collectPictures(folder: string, found: string[]): Promise<void> {
  const entries = await askPlace(folder, () => readdir(folder, { withFileTypes: true }))
  for (const entry of entries.sort((one, other) => naturalOrder(one.name, other.name))) {
    const path = join(folder, entry.name)
    if (entry.name.startsWith('.') || isLeftover(entry.name)) continue
    if (entry.isDirectory()) await collectPictures(path, found).catch(passOverClosed)
    else if (entry.isFile() && isPicture(fileExtension(path))) found.push(path)
    // A longer list could be saved, but never opened again.
    if (found.length > MAX_ITEMS) throw invalidList()
  }
}

async function checkPictures(folder: string, itemPaths: readonly string[]): Promise<string[]> {
  if (!Array.isArray(itemPaths) || itemPaths.length === 0 || itemPaths.length > MAX_ITEMS) throw invalidList()
  const paths = itemPaths.map((path) => resolve(path))
  let isAnyThere = false
  for (const path of paths) {
    const within = relative(folder, path)
    const isOutside = within === '' || within === '..' || within.startsWith(`..${sep}`) || isAbsolute(within)
    if (isOutside || !isPicture(fileExtension(path)))
      throw codedError('IMAGE_FOLDER_ITEM_OUTSIDE_ROOT', 'Фотография находится за пределами папки проекта.')
    const file = await withinReach(path, () => lstat(path)).catch((error: unknown) => {
      if (isFileSilence(error)) throw error
    })
    if (file && !file.isFile()) throw unavailable()
    isAnyThere ||= file !== undefined
  }
  // One that is gone keeps its place in the show, which passes over it.
  if (!isAnyThere) throw unavailable()
  return paths
}
