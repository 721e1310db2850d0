import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ImageFolderLister } from './asset-batch.ts'

/** Lists the files of one folder as its pictures: enough of a lister for the tests of what is copied. */
export const testImageFolders: ImageFolderLister = {
  async list(folder, { itemPaths }) {
    const locations = itemPaths ?? (await readdir(folder)).sort().map((name) => join(folder, name))
    if (locations.length === 0) throw codedError('IMAGE_FOLDER_EMPTY', 'В папке не найдено поддерживаемых изображений.')
    return { items: locations.map((location) => ({ location })) }
  },
}
