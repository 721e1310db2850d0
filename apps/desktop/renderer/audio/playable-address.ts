import { pageAddress } from '#platform/page/media-address.ts'

function base64url(text: string): string {
  const bytes = String.fromCharCode(...new TextEncoder().encode(text))
  return btoa(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

/** Where the page's own players get a file of this machine from. */
export const playableAddress = (path: string): string => pageAddress(`lyr-player://media/${base64url(path)}`)
