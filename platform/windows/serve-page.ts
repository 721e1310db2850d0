import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'
import type { ProtocolSession } from '../browser/protocol.ts'

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}

/** The page's files reach the browser through its pipe; no server is asked and nobody else can read them. */
export async function servePage(session: ProtocolSession, origin: string, folder: string): Promise<void> {
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    const path = join(folder, normalize(decodeURIComponent(new URL(request.url).pathname)))
    void readFile(path)
      .then(
        (body) => ({ responseCode: 200, body }),
        () => ({ responseCode: 404, body: Buffer.alloc(0) }),
      )
      .then(({ responseCode, body }) => {
        const responseHeaders = [{ name: 'Content-Type', value: CONTENT_TYPES[extname(path)] ?? 'application/octet-stream' }]
        return session.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body: body.toString('base64') })
      })
      // The page was left while it loaded.
      .catch(() => undefined)
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: `${origin}/*` }] })
}
