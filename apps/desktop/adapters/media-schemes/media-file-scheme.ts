import { fileURLToPath } from 'node:url'
import { lookAt, openMedia, type MediaFile } from '#adapters/files/media-files.ts'
import { fileBody } from '#platform/link/file-body.ts'
import type { MediaRequest } from '#platform/shell.ts'
import { parseByteRange } from './byte-range.ts'
import type { PlayedFile } from './held-files.ts'
import { type Maybe, type SchemeHandler, contentType, notFound, orBadRequest } from './scheme-answers.ts'

export interface VideoSchemeLookups {
  readonly getLocation: (materialId: string, variant: string, revision: string | null) => Maybe<string>
  readonly getMotionThumbnail?: (materialId: string) => Maybe<Uint8Array>
}

export interface PlayerSchemeLookups {
  /** Answers the path of what the page engine plays: the file itself or a copy. */
  readonly prepare?: (path: string) => Promise<string>
  /** Where a file lies that was copied since its player began, should it be gone from its old place. */
  readonly newPlaceOf?: (path: string) => string | undefined
  /** The file itself where it is kept open for its player: it may be deleted by now. */
  readonly heldFile?: (path: string) => Promise<PlayedFile | undefined> | undefined
}

const VIDEO_TYPES = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/x-m4v',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
}

const OVERLAY_TYPES = {
  ...VIDEO_TYPES,
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
}

const PLAYER_TYPES = {
  '.mp3': 'audio/mpeg',
  '.mpeg': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.aif': 'audio/aiff',
  '.aiff': 'audio/aiff',
}

/** "lyr-video://media/<material>?surface=…": the file of a video material, its ping-pong proxy or its moving thumbnail. */
export const videoScheme = ({ getLocation, getMotionThumbnail }: VideoSchemeLookups) =>
  mediaScheme(async ({ pathname, searchParams }, request) => {
    const materialId = decodeURIComponent(pathname.slice(1))
    const variant = searchParams.get('variant') ?? 'source'
    if (variant !== 'motion-thumbnail') {
      const path = await getLocation(materialId, variant, searchParams.get('revision'))
      return path ? answerFile(path, VIDEO_TYPES, request) : notFound()
    }
    const bytes = searchParams.get('surface') === 'card' ? await getMotionThumbnail?.(materialId) : null
    if (!bytes?.length) return notFound()
    const headers = { 'Content-Type': 'image/gif', 'Content-Length': String(bytes.length), 'Cache-Control': 'no-store' }
    return new Response(request.method === 'HEAD' ? null : Buffer.from(bytes), {
      headers: { ...headers, ...originPair(request) },
    })
  })

/** "lyr-player://media/<path as base64url>": any sound or video file, for the operator page's media elements. */
export const playerScheme = ({ prepare, newPlaceOf, heldFile }: PlayerSchemeLookups = {}) =>
  mediaScheme(async ({ pathname }, request) => {
    async function answer(path: string): Promise<Response> {
      const held = await heldFile?.(path)
      const playable = held?.path ?? (await prepare?.(path)) ?? path
      return answerFile(playable, PLAYER_TYPES, request, held)
    }
    const path = Buffer.from(pathname.slice(1), 'base64url').toString('utf8')
    return answer(path).catch((error: unknown) => {
      const place = newPlaceOf?.(path)
      if (place === undefined) throw error
      return answer(place)
    })
  })

/** "file:///…": a picture or film of this machine, for the pages that draw overlays. Only what overlays name is given out. */
export const overlayFileScheme =
  ({ isNamed }: { readonly isNamed: (path: string) => boolean }): SchemeHandler =>
  (request) =>
    orBadRequest(async () => {
      const path = fileURLToPath(request.url)
      return isNamed(path) ? answerFile(path, OVERLAY_TYPES, request) : notFound()
    })

/**
 * "lyr-pdf://document/<id>": an open document, for the page that draws it. "?pieces=0-99,500-599" gives these parts of it, one
 * behind the other.
 */
export const documentScheme = (locationOf: (id: string) => string | undefined): SchemeHandler => {
  return (request) =>
    orBadRequest(async () => {
      const { host, pathname, searchParams } = new URL(request.url)
      const path = host === 'document' ? locationOf(pathname.slice(1)) : undefined
      if (!path) return notFound()
      const pieces = searchParams.get('pieces')
      return pieces === null ? answerFile(path, { '.pdf': 'application/pdf' }, request) : answerPieces(path, pieces.split(','))
    })
}

function mediaScheme(answer: (address: URL, request: MediaRequest) => Promise<Response>): SchemeHandler {
  return (request) =>
    orBadRequest(async () => {
      // "null" is the origin of the studio's own pages.
      if ((request.headers.get('Origin') ?? 'null') !== 'null') return new Response('Forbidden', { status: 403 })
      const address = new URL(request.url)
      return address.host === 'media' ? answer(address, request) : notFound()
    })
}

/** Keeps canvases readable and lets the audio graph hear the element. */
function originPair({ headers }: MediaRequest): Record<string, string> {
  return headers.get('Origin') === 'null' ? { 'Access-Control-Allow-Origin': 'null', Vary: 'Origin' } : {}
}

async function answerFile(
  path: string,
  types: Readonly<Record<string, string>>,
  request: MediaRequest,
  held?: MediaFile,
): Promise<Response> {
  const status = await (held ? held.stat() : lookAt(path))
  if (!status.isFile()) throw new Error(`${path} is not a file`)
  const { size } = status
  const wanted = request.headers.get('Range')
  const range = wanted === null ? { start: 0, end: size - 1 } : parseByteRange(wanted, size)
  const common = { 'Accept-Ranges': 'bytes', ...originPair(request) }
  if (!range) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}`, ...common } })

  const { start, end } = range
  const length = end - start + 1
  const headers = {
    'Content-Type': contentType(types, path),
    'Content-Length': String(length),
    'Cache-Control': 'no-store',
    ...(wanted !== null && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    ...common,
  }
  const body = request.method === 'HEAD' || length === 0 ? null : fileBody(held ?? (await openMedia(path)), start, end)
  return new Response(body, { status: wanted === null ? 200 : 206, headers })
}

async function answerPieces(path: string, pieces: readonly string[]): Promise<Response> {
  const file = await openMedia(path)
  try {
    const { size } = await file.stat()
    const ranges = pieces.map((piece) => {
      const range = parseByteRange(`bytes=${piece}`, size)
      if (!range) throw new RangeError(`${path} has no piece ${piece}`)
      return range
    })
    const contents: Buffer[] = []
    for (const { start, end } of ranges) {
      const content = Buffer.allocUnsafe(end - start + 1)
      if ((await file.read(content, start)) < content.length) throw new Error(`${path} ended early`)
      contents.push(content)
    }
    return new Response(Buffer.concat(contents), { headers: { 'Cache-Control': 'no-store' } })
  } finally {
    file.close()
  }
}
