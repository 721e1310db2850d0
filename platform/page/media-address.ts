/** Where the studio's own pages find media: "lyr-video://media/7?surface=main" is "/media/lyr-video/media/7?surface=main". */
export const MEDIA_ADDRESS = '/media/'

/** Names absolute paths, so only the operator page gets an answer. */
export const PLAYER_SCHEME = 'lyr-player'

/** Names files of the machine by their path. Whoever answers it decides which of them a page may have. */
export const FILE_SCHEME = 'file'

export const MEDIA_SCHEMES: readonly string[] = [
  'lyr-image',
  'lyr-image-folder',
  'lyr-pdf',
  'lyr-pptx',
  'lyr-video',
  PLAYER_SCHEME,
  FILE_SCHEME,
]

/** The address to give an element or `fetch`. Data, events and records hold the media address itself. */
export function pageAddress(mediaUrl: string): string {
  const [, scheme, rest] = /^([a-z-]+):\/\/(.*)$/s.exec(mediaUrl) ?? []
  return scheme !== undefined && MEDIA_SCHEMES.includes(scheme) ? `${MEDIA_ADDRESS}${scheme}/${rest}` : mediaUrl
}

/** The media address behind what an element's `src` says, for comparing it with data. */
export function mediaUrl(address: string): string {
  const [, scheme, rest] = /^(?:[a-z]+:\/\/[^/]+)?\/media\/([a-z-]+)\/(.*?)(?:\?variant=stage)?$/s.exec(address) ?? []
  return scheme !== undefined && MEDIA_SCHEMES.includes(scheme) ? `${scheme}://${rest}` : address
}

/** Where an operator's stage finds a picture: it has no use for all pixels of a large one. */
export const stageAddress = (mediaUrl: string): string =>
  pageAddress(/^lyr-(?:image|image-folder|pdf|pptx):[^?]*$/.test(mediaUrl) ? `${mediaUrl}?variant=stage` : mediaUrl)
