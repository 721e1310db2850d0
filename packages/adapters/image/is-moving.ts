import sharp from 'sharp'

/** Whether a picture has several frames. Of a PNG, the reader knows only the first one: a chunk before its pixels tells of others. */
export async function isMoving(file: Buffer): Promise<boolean> {
  const { format, pages = 1 } = await sharp(file).metadata()
  return pages > 1 || (format === 'png' && file.subarray(0, file.indexOf('IDAT')).includes('acTL'))
}
