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

export interface MotionThumbnails {
  /** A small moving picture of an animated one. */
  readonly motionThumbnail?: (path: string) => Maybe<Uint8Array>
}

export interface ImageSchemeLookups extends MotionThumbnails {
  readonly getRuntimeLocation: (materialId: string) => Maybe<string>
}

export interface ImageFolderSchemeLookups extends MotionThumbnails {
  readonly getRuntimeLocation: (materialId: string, surface: string, index: number) => Maybe<string>
}

/** "lyr-image://frame/<material>": the picture of an image material. */
export const imageScheme = ({ getRuntimeLocation, motionThumbnail }: ImageSchemeLookups): SchemeHandler =>
  pictureScheme(motionThumbnail, (path) => getRuntimeLocation(decodeURIComponent(path)))

/** "lyr-image-folder://frame/<material>/<surface>/<index>": one picture of a folder, as that surface shows it. */
export const imageFolderScheme = ({ getRuntimeLocation, motionThumbnail }: ImageFolderSchemeLookups): SchemeHandler =>
  pictureScheme(motionThumbnail, (path) => {
    const [materialId = '', surface = '', index] = path.split('/')
    return getRuntimeLocation(decodeURIComponent(materialId), surface, Number(index))
  })

function pictureScheme(thumbnail: MotionThumbnails['motionThumbnail'], locate: (path: string) => Maybe<string>): SchemeHandler {
  const readPicture = createShownPictures()
  return ({ url }) =>
    orBadRequest(async () => {
      const { host, pathname, searchParams } = new URL(url)
      const path = host === 'frame' ? await locate(pathname.slice(1)) : null
      if (!path) return notFound()
      const moving = searchParams.get('variant') === 'motion-thumbnail'
      const type = contentType(TYPES, path)
      const bytes = moving ? type === 'image/gif' && (await thumbnail?.(path)) : await readPicture(path)
      if (!bytes) return notFound()
      return new Response(Buffer.from(bytes), { headers: { 'Content-Type': type, 'Cache-Control': 'no-store' } })
    })
}
