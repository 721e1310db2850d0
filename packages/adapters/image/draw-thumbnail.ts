import sharp from 'sharp'
import type { ImageDimensions } from './image-header-dimensions.ts'
import { THUMBNAIL } from './thumbnail-size.ts'

export interface DrawnThumbnail extends ImageDimensions {
  /** As PNG. Absent when the picture is larger than allowed. */
  readonly thumbnail?: Uint8Array
}

// One picture at a time, and nothing of it afterwards.
sharp.cache(false)
sharp.concurrency(1)
sharp.block({ operation: ['VipsForeignLoad'] })
sharp.unblock({ operation: ['Jpeg', 'Png', 'Webp', 'Nsgif'].map((format) => `VipsForeignLoad${format}`) })

/** Reads a picture that pages can read too: its size as shown, and a small copy. */
export async function drawThumbnail(path: string, maxPixels: number): Promise<DrawnThumbnail> {
  const picture = sharp(path, { failOn: 'error', limitInputPixels: false })
  // Cameras store a photo as the sensor lay and note how to turn it.
  const { width, height } = (await picture.metadata()).autoOrient
  if (width * height > maxPixels) return { width, height }
  const small = picture.autoOrient().resize({ ...THUMBNAIL, fit: 'inside', withoutEnlargement: true })
  return { width, height, thumbnail: await small.png().toBuffer() }
}
