import { isText, ownField } from '#contracts/core/shape.ts'
import { MEDIA_ADDRESS, pageAddress } from '#platform/page/media-address.ts'

const DRIVE = /^[a-z]:[\\/]/i
const ADDRESS = /^[a-z][a-z\d+.-]*:/i
const OWN_ADDRESSES = [MEDIA_ADDRESS, 'data:', 'blob:']

/** The address of a picture or film that is named by its path; an address stays as it is. */
export function resolveOverlayImageUrl(value: string): string {
  if (ADDRESS.test(value) && !DRIVE.test(value)) return value
  // In a path from the root a backslash is a letter like any other.
  const path = value.startsWith('/') ? value : `/${value.replaceAll('\\', '/').replace(/^\/+/, '')}`
  const [, drive = '', rest = ''] = /^(\/[a-z]:)?(.*)$/is.exec(path) ?? []
  return `file://${drive}${rest.split('/').map(encodeURIComponent).join('/')}`
}

/**
 * What an element has to load to show the picture or film of an overlay; empty when it has none. An overlay may come with a set
 * or project from elsewhere, and must not make a page ask another machine.
 */
export function overlayPictureAddress(layer: unknown): string {
  const source = ownField(layer, 'source')
  const named = [ownField(layer, 'sourceUrl'), ownField(source, 'lastKnownPath'), source, ownField(layer, 'path')]
  const value = named.find((one) => isText(one) && one !== '')
  const address = isText(value) ? pageAddress(resolveOverlayImageUrl(value)) : ''
  return OWN_ADDRESSES.some((own) => address.startsWith(own)) ? address : ''
}
