import { readMedia } from '#adapters/files/media-files.ts'
import { type Maybe, type SchemeHandler, contentType, notFound, orBadRequest } from './scheme-answers.ts'
import { createShownPictures } from './shown-pictures.ts'

const TYPES = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
}

export interface PictureVariants {
  /** A small moving picture of an animated one. */
  readonly motionThumbnail?: (path: string) => Maybe<Uint8Array>
  /** A large picture as the operator's stages have use for it; nothing where the file serves as well. */
  readonly stageCopy?: (path: string) => Maybe<Uint8Array>
}

export interface ImageSchemeLookups extends PictureVariants {
  readonly getRuntimeLocation: (materialId: string) => Maybe<string>
}

export interface ImageFolderSchemeLookups extends PictureVariants {
  readonly getRuntimeLocation: (materialId: string, surface: string, index: number) => Maybe<string>
}

/** "lyr-image://frame/<material>": the picture of an image material. What follows only tells its versions apart. */
export const imageScheme = ({ getRuntimeLocation, ...variants }: ImageSchemeLookups): SchemeHandler =>
  pictureScheme(variants, (path) => getRuntimeLocation(decodeURIComponent(path.split('/')[0] ?? '')))

/** "lyr-image-folder://frame/<material>/<surface>/<index>": one picture of a folder, as that surface shows it. */
export const imageFolderScheme = ({ getRuntimeLocation, ...variants }: ImageFolderSchemeLookups): SchemeHandler =>
  pictureScheme(variants, (path) => {
    const [materialId = '', surface = '', index] = path.split('/')
    return getRuntimeLocation(decodeURIComponent(materialId), surface, Number(index))
  })

function pictureScheme(variants: PictureVariants, locate: (path: string) => Maybe<string>): SchemeHandler {
  const { motionThumbnail, stageCopy = () => null } = variants
  const readPicture = createShownPictures()
  // Pages read more kinds of files than whoever draws copies.
  const readForStage = createShownPictures(async (path) => {
    const copy = await Promise.resolve(stageCopy(path)).catch(() => null)
    return copy ?? readMedia(path)
  })

  function readVariant(path: string, variant: string | null): Maybe<Uint8Array> {
    if (variant === 'stage') return readForStage(path)
    if (variant !== 'motion-thumbnail') return readPicture(path)
    return path.toLowerCase().endsWith('.gif') ? motionThumbnail?.(path) : null
  }

  return ({ url }) =>
    orBadRequest(async () => {
      const { host, pathname, searchParams } = new URL(url)
      const path = host === 'frame' ? await locate(pathname.slice(1)) : null
      const bytes = path && (await readVariant(path, searchParams.get('variant')))
      if (!bytes) return notFound()
      // A copy may be of another type than its picture: pages look at the bytes.
      const headers = { 'Content-Type': contentType(TYPES, path), 'Cache-Control': 'no-store' }
      return new Response(Buffer.from(bytes), { headers })
    })
}
