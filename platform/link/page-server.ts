import { createHash, randomBytes } from 'node:crypto'
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { join, normalize, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import { MEDIA_ADDRESS } from '../page/media-address.ts'
import type { Page, PageKind } from '../shell.ts'
import { createChannels } from './channels.ts'
import { fetchFile } from './file-body.ts'
import { LINK_ADDRESS, type PageEnvironment, type PagePass, ROAD_ADDRESS } from './frames.ts'
import { type PageSession, createMediaSchemes } from './media-schemes.ts'
import type { TakeRoad } from './message-port.ts'
import { type PageConnection, createPageConnection } from './page-connection.ts'
import { sendResponse } from './send-response.ts'

/** Every page lives here. The browser hosts map this name to the server's port, so that storage survives restarts. */
export const PAGE_HOST = 'studio.localhost'
export const PAGE_ORIGIN = `http://${PAGE_HOST}`

/** Pages of one partition share a host and with it cookies, storage and cache; those of another partition share nothing. */
const hostOf = (partition: string) =>
  partition === '' ? PAGE_HOST : `p${createHash('sha256').update(partition).digest('hex').slice(0, 16)}.${PAGE_HOST}`

const COOKIE_NAME = 'lyr-studio'

/** A page may send a whole picture or sound file at once, but not fill the memory of the main process. */
const LARGEST_MESSAGE = 512 * 1024 * 1024

/** Cross-origin isolation for shared memory and exact clocks; nobody else may embed or read what is served here. */
const HEADERS = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'require-corp',
  'Cross-Origin-Resource-Policy': 'same-origin',
  'X-Content-Type-Options': 'nosniff',
}

export interface PageAdmission {
  readonly page: Page
  readonly kind: PageKind
  readonly pageArguments?: readonly string[]
  readonly environment: PageEnvironment
  readonly partition?: string
  /** Its link broke off: the page was left, or it stands there and nobody hears it. */
  readonly unlinked?: () => void
}

export interface AdmittedPage {
  /** What to open in the browser. */
  readonly address: string
  /** To be set for that address, HttpOnly and SameSite=Strict, before the page is opened. */
  readonly cookie: { readonly name: string; readonly value: string }
  /**
   * Goes into the page's main frame, and into no other frame, under `PASS_NAME` before any script of the page: whoever
   * has it speaks as this page. Good for one load.
   */
  readonly secret: string
  /** A notice to the page. It waits while the page loads, and is dropped once the page is forgotten. */
  readonly send: Page['send']
}

/** Serves the studio's pages, their channels and their media on 127.0.0.1, to nobody but these pages. */
export async function startPageServer({ pagesFolder }: { readonly pagesFolder: string }) {
  const desk = createChannels()
  const media = createMediaSchemes()
  const links = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE, perMessageDeflate: false })
  const sessions = new Map<string, PageSession>()
  const pages = new Map<number, PageConnection>()
  /** Pages that were sent to their address and have not linked up yet. */
  const expected = new Map<string, PageConnection>()
  const roads = new Map<string, TakeRoad>()

  const server = createServer((request, response) => {
    // Where there is no answer to give, the page sees a failed load.
    answer(request, response).catch(() => response.destroy())
  })
  server.on('upgrade', upgrade)
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })

  /** The session of a request that comes from one of the studio's pages; nothing for all others. */
  function sessionOf({ headers }: IncomingMessage): PageSession | undefined {
    const { host = '', origin = `http://${host}` } = headers
    if (origin !== `http://${host}`) return undefined
    const cookies = (headers.cookie ?? '').split('; ')
    const own = cookies.find((cookie) => cookie.startsWith(`${COOKIE_NAME}=`))
    const session = own === undefined ? undefined : sessions.get(own.slice(COOKIE_NAME.length + 1))
    return session && host === hostOf(session.partition) ? session : undefined
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const session = sessionOf(request)
    for (const [name, value] of Object.entries(HEADERS)) response.setHeader(name, value)
    if (!session) response.writeHead(403).end('Forbidden')
    else if (request.url?.startsWith(MEDIA_ADDRESS)) await media.answer(session, request, response)
    else await answerFile(request, response)
  }

  async function answerFile({ url = '/', method }: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = await pageFile(url).catch(() => new Response('Not found', { status: 404 }))
    file.headers.set('Cache-Control', 'no-cache')
    await sendResponse(file, response, { headOnly: method === 'HEAD' })
  }

  async function pageFile(url: string): Promise<Response> {
    const path = normalize(join(pagesFolder, decodeURIComponent(new URL(url, PAGE_ORIGIN).pathname)))
    if (!path.startsWith(pagesFolder + sep)) throw new Error('Outside the pages')
    return fetchFile(path)
  }

  function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // Whoever breaks off here must not end the studio.
    socket.on('error', () => socket.destroy())
    const { url = '' } = request
    const page = take(expected, url, LINK_ADDRESS)
    const takeRoad = take(roads, url, ROAD_ADDRESS)
    const welcome = sessionOf(request) !== undefined && request.headers.origin !== undefined
    if (welcome && page) links.handleUpgrade(request, socket, head, (link) => page.connect(link))
    else if (welcome && takeRoad) takeRoad({ url, headers: request.headers }, socket as Socket)
    else socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
  }

  function openRoad(takeRoad: TakeRoad): string {
    const token = randomToken()
    roads.set(token, takeRoad)
    return token
  }

  function sessionValue(session: PageSession): string {
    const known = [...sessions].find(([, one]) => one.partition === session.partition && one.operator === session.operator)
    if (known) return known[0]
    const value = randomToken()
    sessions.set(value, session)
    return value
  }

  /** To be called before every load of the page. */
  function admitPage({ page, kind, pageArguments = [], environment, partition = '', unlinked }: PageAdmission): AdmittedPage {
    const connection = pages.get(page.id) ?? createPageConnection({ page, desk, openRoad, unlinked })
    pages.set(page.id, connection)
    forgetExpected(connection)
    const secret = randomToken()
    expected.set(secret, connection)
    const pass: PagePass = { secret, pageArguments, environment }
    return {
      address: `http://${hostOf(partition)}/${kind}/index.html`,
      cookie: { name: COOKIE_NAME, value: sessionValue({ partition, operator: kind === 'operator' }) },
      secret: JSON.stringify(pass),
      send: connection.send,
    }
  }

  function forgetPage(id: number): void {
    const connection = pages.get(id)
    if (!connection) return
    pages.delete(id)
    forgetExpected(connection)
    connection.close()
  }

  function forgetExpected(connection: PageConnection): void {
    for (const [secret, one] of expected) if (one === connection) expected.delete(secret)
  }

  async function dispose(): Promise<void> {
    for (const id of pages.keys()) forgetPage(id)
    // Sockets that were passed on to worker processes end with these; there is nothing to wait for.
    server.close()
    server.closeAllConnections()
  }

  const { port } = server.address() as AddressInfo
  return { port, admitPage, forgetPage, channels: desk.channels, schemes: media.schemes, dispose }
}

export type PageServer = Awaited<ReturnType<typeof startPageServer>>

/** What a one-time address leads to. */
function take<Value>(waiting: Map<string, Value>, url: string, folder: string): Value | undefined {
  if (!url.startsWith(folder)) return undefined
  const token = url.slice(folder.length)
  const value = waiting.get(token)
  waiting.delete(token)
  return value
}

const randomToken = () => randomBytes(32).toString('base64url')
