import { readFile } from 'node:fs/promises'
import sharp, { type Sharp } from 'sharp'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { shareOf } from '../files/within-reach.ts'
import type { ImageDimensions } from './image-header-dimensions.ts'
import { isNearlyWhole } from './shortened-jpeg.ts'
import { THUMBNAIL } from './thumbnail-size.ts'

export interface DrawnThumbnail extends ImageDimensions {
  /** As PNG. Absent when the picture is larger than allowed. */
  readonly thumbnail?: Uint8Array
  /** Pages show the file itself turned or in other colours than everybody else: they need a copy. */
  readonly needsCopy?: boolean
}

// One picture at a time, and nothing of it afterwards.
sharp.cache(false)
sharp.concurrency(1)
sharp.block({ operation: ['VipsForeignLoad'] })
sharp.unblock({ operation: ['Jpeg', 'Png', 'Webp', 'Nsgif'].map((format) => `VipsForeignLoad${format}`) })

const CUT_OFF = 'VipsJpeg: premature end'

/** Reads a picture that pages can read too: its size as shown, and a small copy. */
export async function drawThumbnail(path: string, maxPixels: number): Promise<DrawnThumbnail> {
  // Decoders ask for a file bit by bit, and a share takes its time for each answer.
  const source = shareOf(path) === undefined ? path : await readFile(path)
  const open = (failOn: 'error' | 'none') => sharp(source, { failOn, limitInputPixels: false })
  const { autoOrient, format, orientation = 1, height: storedHeight, space, hasProfile } = await open('error').metadata()
  // Cameras store a photo as the sensor lay and note how to turn it.
  const { width, height } = autoOrient
  if (width * height > maxPixels) return { width, height }
  // Browsers follow that note in all formats but this one.
  const isTurned = format === 'webp' && orientation > 1
  // What a print's colours look like on a screen is anybody's guess without a profile.
  const isForPrint = space === 'cmyk' && !hasProfile
  if (isTurned || isForPrint) return { width, height, needsCopy: true }
  const draw = (picture: Sharp) =>
    picture
      .autoOrient()
      .resize({ ...THUMBNAIL, fit: 'inside', withoutEnlargement: true })
      .png()
      .toBuffer()
  const thumbnail = await draw(open('error')).catch(async (error: unknown) => {
    // Files lose their last bytes on the way, and every viewer shows them nevertheless.
    if (!errorMessage(error).startsWith(CUT_OFF) || !(await isNearlyWhole(await readFile(path), storedHeight))) throw error
    return draw(open('none'))
  })
  return { width, height, thumbnail }
}
