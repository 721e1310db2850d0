import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { ImageFolderItem, ImageSource, PreparedImage } from '#ports/image/image-sources.ts'

/** Beside those that are needed. */
const MAX_KEPT = 8

export interface FolderPicturesOptions {
  readonly items: readonly ImageFolderItem[]
  readonly images: ImageSource
  /** The pictures that surfaces show, from 1. */
  readonly shown: () => ReadonlySet<number>
}

/** The pictures of one folder, prepared when they are asked for. The first and those shown stay; of the others the last few. */
export function createFolderPictures({ items, images, shown }: FolderPicturesOptions) {
  /** The least recently used first. */
  const prepared = new Map<number, PreparedImage>()
  const pending = new Map<number, Promise<PreparedImage>>()
  let locations = items.map(({ location }) => location)
  let closed = false

  const closedError = () => codedError('IMAGE_FOLDER_NOT_READY', 'Папка изображений закрыта.')

  async function prepare(index: number): Promise<PreparedImage> {
    if (closed) throw closedError()
    const known = prepared.get(index)
    if (known) {
      keep(index, known)
      return known
    }
    const preparation = pending.get(index) ?? load(index).finally(() => pending.delete(index))
    pending.set(index, preparation)
    return preparation
  }

  async function load(index: number): Promise<PreparedImage> {
    const item = items[index - 1]
    if (!item) throw codedError('IMAGE_FOLDER_INDEX_OUT_OF_RANGE', 'Изображение отсутствует.', { details: { index } })
    const image = await images.prepare(locations[index - 1] ?? '').catch((cause: unknown) => {
      if (errorCode(cause) !== 'IMAGE_DECODE_CORRUPT') throw cause
      throw codedError('IMAGE_FOLDER_PICTURE_DAMAGED', `Изображение «${item.name}» повреждено.`, { cause })
    })
    image.relocate(locations[index - 1] ?? '')
    if (closed) {
      await image.dispose()
      throw closedError()
    }
    keep(index, image)
    forgetOldest(index)
    return image
  }

  function keep(index: number, image: PreparedImage): void {
    prepared.delete(index)
    prepared.set(index, image)
  }

  function forgetOldest(latest: number): void {
    const needed = new Set([1, latest, ...shown()])
    for (const [index, image] of prepared) {
      if (prepared.size <= MAX_KEPT) return
      if (needed.has(index)) continue
      prepared.delete(index)
      void image.dispose()
    }
  }

  /** The same pictures, in the same order, lie somewhere else now. */
  function relocate(places: readonly string[]): void {
    locations = [...places]
    for (const [index, image] of prepared) image.relocate(places[index - 1] ?? '')
  }

  function close(): void {
    closed = true
    for (const image of prepared.values()) void image.dispose()
    prepared.clear()
  }

  return Object.freeze({ prepare, get: (index: number) => prepared.get(index), relocate, close })
}

export type FolderPictures = ReturnType<typeof createFolderPictures>
