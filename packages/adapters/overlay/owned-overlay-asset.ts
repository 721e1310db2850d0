import { createHash, randomUUID } from 'node:crypto'
import { lstat, mkdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import { flushFolder, writeNewFile } from '../files/private-files.ts'

export const MAX_OVERLAY_IMAGE_BYTES = 32 * 1024 * 1024
const isExtension = isOneOf(['.png', '.jpg', '.webp', '.gif'])

/** A picture that the studio keeps for its overlays, named by its content. */
export interface OwnedOverlayAsset {
  /** SHA-256 of the bytes. */
  readonly assetId: string
  readonly location: string
  readonly extension: string
}

const digest = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

async function isStored(location: string, { length }: Uint8Array, assetId: string): Promise<boolean> {
  try {
    const known = await lstat(location)
    if (known.isSymbolicLink())
      throw codedError('OVERLAY_ASSET_SYMLINK_FORBIDDEN', 'OVERLAY_ASSET_SYMLINK_FORBIDDEN', { details: { location } })
    return known.isFile() && known.size === length && digest(await readFile(location)) === assetId
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}

/** Keeps a picture once, however often it is given. A damaged file of its name is replaced. */
export async function writeOwnedOverlayAsset(
  directory: string,
  bytes: Uint8Array,
  extension = '.png',
): Promise<OwnedOverlayAsset> {
  if (bytes.length === 0 || bytes.length > MAX_OVERLAY_IMAGE_BYTES)
    throw codedError('OVERLAY_ASSET_SIZE_INVALID', 'Недопустимый размер изображения оверлея.')
  if (!isExtension(extension)) throw codedError('OVERLAY_ASSET_FORMAT_INVALID', 'OVERLAY_ASSET_FORMAT_INVALID')
  const assetId = digest(bytes)
  const location = join(directory, assetId + extension)
  const asset = { assetId, location, extension }
  await mkdir(directory, { recursive: true, mode: 0o700 })
  if (await isStored(location, bytes, assetId)) return asset

  const temporary = join(directory, `.${assetId}.${randomUUID()}.tmp`)
  try {
    await writeNewFile(temporary, bytes)
    await rename(temporary, location)
  } finally {
    await rm(temporary, { force: true }).catch(() => {})
  }
  await flushFolder(directory)
  return asset
}
