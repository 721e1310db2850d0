import { rename, writeFile } from 'node:fs/promises'
import sharp from 'sharp'
import { readMedia } from '../files/media-files.ts'
import { isMoving } from './is-moving.ts'

export interface PixelOrder {
  readonly path: string
  /** Where the pixels go. */
  readonly target: string
  /** No more pixels than such a box has use for. */
  readonly width: number
  readonly height: number
  /** The picture fills the box and may stand out of it. */
  readonly fills: boolean
}

export interface PixelSize {
  readonly width: number
  readonly height: number
}

/** Turns a still picture into raw pixels, four bytes each, as it is meant to be seen. */
export async function writePixels({ path, target, width, height, fills }: PixelOrder): Promise<PixelSize> {
  const picture = await readMedia(path)
  if (await isMoving(picture)) throw new Error('The picture moves')
  const { data, info } = await sharp(picture, { failOn: 'error', limitInputPixels: false })
    .autoOrient()
    .resize({ width, height, fit: fills ? 'outside' : 'inside', withoutEnlargement: true })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
  // Whole or not at all: the reader may already look for it.
  await writeFile(`${target}.part`, data)
  await rename(`${target}.part`, target)
  return { width: info.width, height: info.height }
}
