import { readFile, stat } from 'node:fs/promises'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import { readImageHeaderDimensions } from '../image/image-header-dimensions.ts'
import { MAX_OVERLAY_IMAGE_BYTES, writeOwnedOverlayAsset } from './owned-overlay-asset.ts'

export interface OverlayAssetStoreOptions {
  readonly directory: string
  /** The rendered page of a document; without a location while it is not rendered. */
  readonly getPdfFrame: (
    materialId: string,
    page: number,
  ) => Promise<{ readonly runtimeLocation?: string | undefined } | null | undefined>
  /** A phone's photo, which pages can't read, as a PNG or JPEG; nothing where there is none. */
  readonly readPhoto: (path: string) => Promise<Uint8Array | null | undefined>
}

interface Picture {
  readonly bytes: Uint8Array
  readonly extension: string
}

const MOST_BASE64 = 44 * 1024 * 1024
const MOST_DECODED_BYTES = 512 * 1024 * 1024
const JPEG_START = 0xff
const IMAGE_DATA = /^data:image\/(png|jpeg|webp|gif);base64,/

const refusal = (code: string, message = code) => codedError(code, message)

function readDataUrl(url: string): Picture {
  const [head, type] = IMAGE_DATA.exec(url.slice(0, 40)) ?? []
  const body = url.slice(head?.length)
  if (!head || !type || body.length > MOST_BASE64 || !/^[\d+/A-Za-z\s]+=*\s*$/.test(body))
    throw refusal('OVERLAY_DATA_IMAGE_INVALID')
  return { bytes: Buffer.from(body, 'base64'), extension: type === 'jpeg' ? '.jpg' : `.${type}` }
}

/** Keeps pictures that pages hand over by value, of documents and of phones in files of the studio's own. */
export function createOverlayAssetStore({ directory, getPdfFrame, readPhoto }: OverlayAssetStoreOptions) {
  async function readPage(url: string): Promise<Picture> {
    const [, materialId, page] = /^lyr-pdf:\/\/frame\/+([^/?#]+)\/+([^/?#]+)(?:[/?#]|$)/.exec(url) ?? []
    if (materialId === undefined || page === undefined) throw refusal('OVERLAY_PDF_REFERENCE_INVALID')
    const location = (await getPdfFrame(decodeURIComponent(materialId), Number(page)))?.runtimeLocation
    if (!location) throw refusal('OVERLAY_PDF_NOT_READY', 'Страница PDF для оверлея не готова.')
    if ((await stat(location)).size > MAX_OVERLAY_IMAGE_BYTES) throw refusal('OVERLAY_ASSET_SIZE_INVALID')
    return { bytes: await readFile(location), extension: '.png' }
  }

  async function readPicture(overlay: unknown): Promise<Picture | undefined> {
    const url = toText(ownField(overlay, 'sourceUrl'))
    if (url.startsWith('lyr-pdf:')) return readPage(url)
    if (url.startsWith('data:image/')) return readDataUrl(url)
    const path = overlayFilePath(overlay)
    const bytes = ['heic', 'heif'].includes(fileExtension(path)) ? await readPhoto(path) : undefined
    return bytes ? { bytes, extension: bytes[0] === JPEG_START ? '.jpg' : '.png' } : undefined
  }

  async function prepare<Overlay>(overlay: Overlay): Promise<Overlay> {
    const picture = await readPicture(overlay)
    if (!picture) return deepCopy(overlay)
    const { bytes, extension } = picture
    const { assetId, location } = await writeOwnedOverlayAsset(directory, bytes, extension)
    const { width, height } = await readImageHeaderDimensions(location)
    if (width * height * 4 > MOST_DECODED_BYTES) throw refusal('OVERLAY_ASSET_MEMORY_LIMIT')
    const uri = `external-file:overlay-asset-${assetId}`
    const source = { uri, lastKnownPath: location, assetId, assetExtension: extension }
    return { ...deepCopy(overlay), sourceUrl: '', source }
  }

  return Object.freeze({ prepare })
}

export type OverlayAssetStore = ReturnType<typeof createOverlayAssetStore>
