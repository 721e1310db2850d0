import { createHash } from 'node:crypto'
import { resolve } from 'node:path'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { namedErrors } from '#contracts/core/named-errors.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import { fileExtension, IMAGE_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import type { ImageSource, PreparedImage } from '#ports/image/image-sources.ts'
import { assertReadable, lookAt } from '../files/media-files.ts'
import { savedFile } from '../files/saved-file.ts'
import { isPhonePhoto, readImageHeaderDimensions } from './image-header-dimensions.ts'
import { MAX_DECODED_BYTES, type ImageThumbnailer } from './image-thumbnailer.ts'

export interface ImageSourceOptions {
  readonly thumbnailer: Pick<ImageThumbnailer, 'prepare' | 'dispose'>
  readonly maxFileBytes?: number
  readonly maxDecodedBytes?: number
}

const refuse = namedErrors('ImageSourceError')
const isSupported = isOneOf(IMAGE_EXTENSIONS)
/** Pages can't read these: they get a PNG copy. */
const isConverted = isOneOf(['heic', 'heif'] as const)

/** Checks picture files and makes what cards and pages need of them. Sizes are tested before anything is decoded. */
export function createImageSource({
  thumbnailer,
  maxFileBytes = 100 * 1024 * 1024,
  maxDecodedBytes = MAX_DECODED_BYTES,
}: ImageSourceOptions) {
  let closed = false

  async function checkFile(path: string) {
    function unavailable(error: unknown): never {
      if (isFileSilence(error)) throw error
      const isDenied = ['EACCES', 'EPERM'].includes(errorCode(error) ?? '')
      const message = isDenied ? 'Нет доступа к файлу изображения.' : 'Файл изображения недоступен.'
      throw refuse('IMAGE_FILE_UNAVAILABLE', message, { location: path, cause: errorMessage(error) }, error)
    }
    const file = await lookAt(path).catch(unavailable)
    if (!file.isFile()) throw refuse('IMAGE_FILE_UNAVAILABLE', 'Источник изображения не является файлом.', { location: path })
    if (file.size > maxFileBytes)
      throw refuse('IMAGE_MEMORY_LIMIT', 'Файл изображения превышает безопасный размер.', { bytes: file.size })
    await assertReadable(path).catch(unavailable)
    return file
  }

  /** Answers whether the picture needs no converting: many a photo of a phone was only renamed to ".jpg". */
  async function checkDecodedSize(path: string): Promise<boolean> {
    const size = await readImageHeaderDimensions(path).catch(async (error: unknown) => {
      if (isFileSilence(error)) throw error
      if (await isPhonePhoto(path)) return undefined
      const details = { location: path, cause: errorMessage(error) }
      throw refuse('IMAGE_DECODE_CORRUPT', 'Не удалось прочитать размер изображения.', details, error)
    })
    if (!size) return false
    const decodedBytes = size.width * size.height * 4
    if (decodedBytes > maxDecodedBytes)
      throw refuse('IMAGE_MEMORY_LIMIT', 'Изображению требуется слишком много памяти.', { decodedBytes })
    return true
  }

  async function prepare(location: string): Promise<PreparedImage> {
    if (closed) throw refuse('IMAGE_RESOURCE_DISPOSED', 'Ресурсы изображений закрыты.')
    const path = resolve(location)
    const status = await checkFile(path)
    const { size: bytes, mtimeMs } = status
    const format = fileExtension(path)
    if (!isSupported(format))
      throw refuse('IMAGE_FORMAT_UNSUPPORTED', 'Формат изображения не поддерживается.', { extension: format && `.${format}` })
    const normalize = isConverted(format) || !(await checkDecodedSize(path))
    const { width, height, thumbnailUrl, converted } = await thumbnailer.prepare(path, { maxDecodedBytes, normalize })
    const file = savedFile(path, status)
    const placeForPages = () => converted?.runtimeLocation ?? file.place
    return Object.freeze({
      width,
      height,
      format,
      bytes,
      fingerprint: createHash('sha256').update(`${bytes}:${mtimeMs}:${path}`).digest('hex'),
      thumbnailUrl,
      get runtimeLocation() {
        return placeForPages()
      },
      relocate: file.relocate,
      isOutdated: file.isOutdated,
      async assertAvailable() {
        await checkFile(placeForPages()).catch((error: unknown) => {
          // What a silent share holds may well be there, and whoever shows it has it already.
          if (!isFileSilence(error)) throw error
        })
      },
      dispose: async () => converted?.dispose(),
    })
  }

  async function dispose(): Promise<void> {
    closed = true
    await thumbnailer.dispose()
  }

  return Object.freeze({ prepare, dispose }) satisfies ImageSource
}
