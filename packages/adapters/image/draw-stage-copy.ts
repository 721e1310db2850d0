import sharp from 'sharp'
import { LARGE_PICTURE } from '#domain/presentation/stage-copy.ts'
import { readMedia } from '../files/media-files.ts'
import { isMoving } from './is-moving.ts'

/** The operator's stages are smaller than this. */
const STAGE = { width: 1600, height: 900 }

/** A large still picture as an operator's stage has use for it. Nothing where the file itself serves as well. */
export async function drawStageCopy(path: string): Promise<Buffer | undefined> {
  const file = await readMedia(path)
  const { width, height, hasAlpha } = await sharp(file).metadata()
  if (width * height < LARGE_PICTURE || (await isMoving(file))) return undefined
  const copy = sharp(file, { failOn: 'error', limitInputPixels: false })
    .autoOrient()
    .resize({ ...STAGE, fit: 'outside', withoutEnlargement: true })
    .toColourspace('srgb')
  return (hasAlpha ? copy.png({ compressionLevel: 1 }) : copy.jpeg({ quality: 92 })).toBuffer()
}
