import type { IncomingMessage, ServerResponse } from 'node:http'
import { MEDIA_ADDRESS, MEDIA_SCHEMES, PLAYER_SCHEME } from '../page/media-address.ts'
import type { MediaSchemes } from '../shell.ts'
import { fetchFile } from './file-body.ts'
import { sendResponse } from './send-response.ts'

type Handler = Parameters<MediaSchemes['handle']>[1]

/** Who asks for a medium: the storage partition of the page, and whether it is the operator page's. */
export interface PageSession {
  readonly partition: string
  readonly operator: boolean
}

/**
 * The browser keeps six connections to one host, and a playing element that has read ahead enough leaves its own half
 * read: six clips on the desk would stop every other request. So elements that ask for "the rest" get a part that the
 * browser takes at once, and ask again for more. Smaller parts would slow down the heaviest files.
 */
const ELEMENT_PART = 1024 * 1024

const isElement = ({ headers }: IncomingMessage): boolean => ['video', 'audio'].includes(String(headers['sec-fetch-dest']))

function wantedRange(request: IncomingMessage): string | undefined {
  const { range } = request.headers
  const [, start] = /^bytes=(\d+)-$/.exec(range ?? '') ?? []
  if (start === undefined || !isElement(request)) return range
  return `bytes=${start}-${Number(start) + ELEMENT_PART - 1}`
}

const notFound = () => new Response('Not found', { status: 404 })

/** The handlers of the media addresses, one set for each partition. Pages reach them as paths of their own origin. */
export function createMediaSchemes() {
  const handlers = new Map<string, Handler>()
  const key = (scheme: string, partition: string) => `${scheme} ${partition}`

  const schemes: MediaSchemes = Object.freeze({
    handle(scheme: string, handler: Handler, partition = '') {
      if (!MEDIA_SCHEMES.includes(scheme)) throw new Error(`Unknown media scheme "${scheme}"`)
      const name = key(scheme, partition)
      if (handlers.has(name)) throw new Error(`The media scheme "${scheme}" has a handler already`)
      handlers.set(name, handler)
      return () => {
        if (handlers.get(name) === handler) handlers.delete(name)
      }
    },
    fetchFile,
  })

  async function answer(session: PageSession, request: IncomingMessage, out: ServerResponse): Promise<void> {
    const [scheme = '', ...rest] = (request.url ?? '').slice(MEDIA_ADDRESS.length).split('/')
    const handler = handlers.get(key(scheme, session.partition))
    // These addresses name any file of the machine: only the page that the operator works in may ask for them.
    if (!handler || (scheme === PLAYER_SCHEME && !session.operator)) {
      await sendResponse(notFound(), out, { headOnly: request.method === 'HEAD' })
      return
    }
    const gone = new AbortController()
    out.once('close', () => gone.abort())
    const headers = new Headers()
    const range = wantedRange(request)
    if (range !== undefined) headers.set('Range', range)
    // The server lets only the studio's own pages in. To the handlers their origin is "null", as for pages out of files.
    if (request.headers.origin !== undefined) headers.set('Origin', 'null')
    const url = `${scheme}://${rest.join('/')}`
    const method = request.method ?? 'GET'
    const given = await handler({ url, method, headers, signal: gone.signal })
    // An element asks only for what it was told is there. If that is gone, its file was cut short: after a 416 the element would
    // wait for the rest for ever, without an error.
    const isCutShort = given.status === 416 && isElement(request)
    await sendResponse(isCutShort ? notFound() : given, out, { headOnly: method === 'HEAD' })
  }

  return { schemes, answer }
}
