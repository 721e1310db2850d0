import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { NO_CAPABILITIES } from '#platform/capabilities.ts'
import { type PageServer, startPageServer } from '#platform/link/page-server.ts'
import { pageAddress } from '#platform/page/media-address.ts'
import type { PageKind } from '#platform/shell.ts'
import { pdfScheme } from './frame-file-scheme.ts'
import { imageFolderScheme, imageScheme } from './image-scheme.ts'
import { documentScheme, overlayFileScheme, playerScheme, videoScheme } from './media-file-scheme.ts'

const LARGE = 4 * 1024 ** 3
const thousand = Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251))

let folder: string
let server: PageServer
/** By which the server knows who asks. */
let askers: Record<string, { readonly host: string; readonly cookie: string }>
let releases = 0

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'lyr-media-'))
  for (const name of ['clip.mp4', 'page.png', 'mark.gif', 'tone.aiff', 'tone.wav']) await writeFile(join(folder, name), thousand)
  await writeFile(join(folder, 'empty.mp4'), '')
  for (const name of ['large.mov', 'large.png']) {
    await writeFile(join(folder, name), '')
    await truncate(join(folder, name), LARGE)
  }
  const inFolder = (name: string) => join(folder, name)

  server = await startPageServer({ pagesFolder: folder })
  const { schemes } = server
  schemes.handle('lyr-video', videoScheme({ getLocation: (id, variant) => (variant === 'source' ? inFolder(id) : null) }))
  schemes.handle('lyr-player', playerScheme({ prepare: async (path) => path.replace(/aiff$/i, 'wav') }))
  schemes.handle('file', overlayFileScheme({ isNamed: (path) => path === inFolder('page.png') }))
  schemes.handle('lyr-image', imageScheme({ getRuntimeLocation: inFolder, motionThumbnail: () => Buffer.from('small') }))
  schemes.handle(
    'lyr-image-folder',
    imageFolderScheme({ getRuntimeLocation: (...parts) => (parts.join() === 'a b,main,2' ? inFolder('page.png') : null) }),
  )
  const release = () => {
    releases++
  }
  const acquire = (runtimeLocation: string) => () => ({ runtimeLocation, release })
  schemes.handle(
    'lyr-pdf',
    pdfScheme({
      fetchFile: schemes.fetchFile,
      getFrame: (id, page) =>
        page === 1 ? { runtimeLocation: '', stageLocation: inFolder('mark.gif'), acquire: acquire(inFolder(id)) } : null,
    }),
  )
  const admit = (id: number, kind: PageKind, partition?: string) => {
    const environment = { capabilities: NO_CAPABILITIES, traceFrames: false }
    const { address, cookie } = server.admitPage({ page: { id } as never, kind, environment, ...(partition && { partition }) })
    return { host: new URL(address).host, cookie: `${cookie.name}=${cookie.value}` }
  }
  askers = { operator: admit(1, 'operator'), output: admit(2, 'output'), alone: admit(3, 'compositor', 'alone') }
})
afterAll(async () => {
  await server.dispose()
  await rm(folder, { recursive: true })
})

interface Question {
  readonly method?: string
  readonly headers?: Record<string, string>
  readonly from?: 'operator' | 'output' | 'alone'
}

function open(url: string, { method = 'GET', headers = {}, from = 'operator' }: Question = {}): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const own = { ...askers[from], ...headers }
    request({ port: server.port, path: pageAddress(url), method, headers: own }, resolve)
      .on('error', reject)
      .end()
  })
}

async function ask(url: string, question?: Question) {
  const answer = await open(url, question)
  const body = Buffer.concat(await answer.toArray())
  return { status: answer.statusCode, headers: answer.headers, body }
}

const player = (name: string) => `lyr-player://media/${Buffer.from(join(folder, name)).toString('base64url')}`

describe('byte ranges', () => {
  it.each([
    ['clip.mp4', 'bytes=0-', 0, 999],
    ['clip.mp4', 'bytes=0-99', 0, 99],
    ['clip.mp4', 'bytes=-100', 900, 999],
    ['clip.mp4', 'bytes=-5000', 0, 999],
    ['clip.mp4', 'bytes=990-5000', 990, 999],
    ['large.mov', 'bytes=-10', LARGE - 10, LARGE - 1],
    ['large.mov', `bytes=${LARGE - 4}-`, LARGE - 4, LARGE - 1],
  ])('%s, %s', async (name, Range, start, end) => {
    const size = name === 'clip.mp4' ? 1000 : LARGE
    const { status, headers, body } = await ask(`lyr-video://media/${name}?surface=main`, { headers: { Range } })
    const length = end - start + 1
    expect([status, headers['content-range'], headers['content-length']]).toEqual([
      206,
      `bytes ${start}-${end}/${size}`,
      String(length),
    ])
    expect(body.equals(size === 1000 ? thousand.subarray(start, end + 1) : Buffer.alloc(length))).toBe(true)
  })

  it.each(['bytes=1000-', 'bytes=5-2', 'bytes=0-1,5-6', 'bytes=-0', 'bytes=-', 'lines=1-2'])('refuses %s', async (Range) => {
    const { status, headers, body } = await ask('lyr-video://media/clip.mp4', { headers: { Range } })
    expect([status, headers['content-range'], headers['accept-ranges'], body.length]).toEqual([416, 'bytes */1000', 'bytes', 0])
    expect((await ask('lyr-video://media/empty.mp4', { headers: { Range } })).status).toBe(416)
  })

  it('gives a media element parts, so that it never holds a connection while it plays', async () => {
    const headers = { Range: 'bytes=10-', 'Sec-Fetch-Dest': 'video' }
    const { status, headers: given, body } = await ask('lyr-video://media/large.mov', { headers })
    expect([status, given['content-range'], body.length]).toEqual([206, `bytes 10-${9 + 1024 ** 2}/${LARGE}`, 1024 ** 2])
    expect((await ask('lyr-video://media/clip.mp4', { headers })).headers['content-range']).toBe('bytes 10-999/1000')
  })

  it('tells a media element as a failure that its file was cut short: it would wait for the rest', async () => {
    const headers = { Range: 'bytes=1000-', 'Sec-Fetch-Dest': 'audio' }
    expect((await ask(player('tone.wav'), { headers })).status).toBe(404)
  })

  it('answers a question for the head alone without reading', async () => {
    const question = { headers: { Range: 'bytes=1-' } }
    const content = await ask('lyr-video://media/clip.mp4', question)
    const head = await ask('lyr-video://media/clip.mp4', { ...question, method: 'HEAD' })
    expect(head).toEqual({ ...content, headers: { ...content.headers, date: head.headers.date }, body: Buffer.alloc(0) })
    expect((await ask('lyr-video://media/large.mov', { method: 'HEAD' })).headers['content-length']).toBe(String(LARGE))
  })

  it('gives the studio pages the origin pair', async () => {
    const { status, headers } = await ask('lyr-video://media/clip.mp4', { headers: { Origin: 'http://studio.localhost' } })
    expect([status, headers['access-control-allow-origin'], headers.vary]).toEqual([200, 'null', 'Origin'])
    const foreign = {
      url: 'lyr-video://media/clip.mp4',
      method: 'GET',
      headers: new Headers({ Origin: 'http://else.where' }),
      signal: new AbortController().signal,
    }
    expect((await videoScheme({ getLocation: () => join(folder, 'clip.mp4') })(foreign)).status).toBe(403)
  })
})

it.each([
  ['lyr-video://media/missing.mp4', 400, 'Bad request'],
  ['lyr-video://frame/clip.mp4', 404, 'Not found'],
  ['lyr-video://media/clip.mp4?variant=pingpong', 404, 'Not found'],
  ['lyr-video://media/clip.mp4?variant=motion-thumbnail', 404, 'Not found'],
  ['lyr-image://frame/page.png?variant=motion-thumbnail', 404, 'Not found'],
  ['lyr-image://frame/mark.gif?variant=motion-thumbnail', 200, 'small'],
  ['lyr-image://frame/%', 400, 'Bad request'],
  ['lyr-image-folder://frame/a%20b/main/3', 404, 'Not found'],
  ['lyr-pdf://frame/page.png/2', 404, 'PDF frame not ready'],
  ['lyr-pptx://frame/page.png/2', 404, 'Not found'],
])('%s gives %i %s', async (url, status, text) => {
  const answer = await ask(url)
  expect([answer.status, answer.body.toString()]).toEqual([status, text])
})

it('sends pictures whole, with their type', async () => {
  const { headers, body } = await ask('lyr-image-folder://frame/a%20b/main/2')
  expect([headers['content-type'], headers['cache-control'], body.equals(thousand)]).toEqual(['image/png', 'no-store', true])
})

it('names files of the machine to the operator page only, and keeps partitions apart', async () => {
  expect((await ask(player('tone.AIFF'))).headers['content-type']).toBe('audio/wav')
  expect((await ask(player('clip.mp4'), { from: 'output' })).status).toBe(404)
  expect((await ask('lyr-video://media/clip.mp4', { from: 'output' })).status).toBe(200)
  expect((await ask('lyr-video://media/clip.mp4', { from: 'alone' })).status).toBe(404)
})

it('gives out those files of the machine that overlays name', async () => {
  const { status, headers } = await ask(pathToFileURL(join(folder, 'page.png')).href, { from: 'output' })
  expect([status, headers['content-type']]).toEqual([200, 'image/png'])
  expect((await ask(pathToFileURL(join(folder, 'mark.gif')).href)).status).toBe(404)
})

it('holds the lease of a page until its last byte, or until its reader goes away', async () => {
  releases = 0
  expect((await ask('lyr-pdf://frame/page.png/1')).body.equals(thousand)).toBe(true)
  expect((await ask('lyr-pdf://frame/page.png/1?variant=stage')).headers['content-type']).toBe('image/gif')
  expect((await ask('lyr-pdf://frame/page.png/1', { method: 'HEAD' })).status).toBe(200)
  expect(releases).toBe(3)

  const reading = await open('lyr-pdf://frame/large.png/1')
  await new Promise((resolve) => reading.once('data', resolve))
  reading.pause()
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(releases).toBe(3)
  reading.destroy()
  await vi.waitFor(() => expect(releases).toBe(4))

  // Retired meanwhile: the load fails, and what was leased is given back.
  await expect(ask('lyr-pdf://frame/gone.png/1')).rejects.toThrow()
  expect(releases).toBe(5)
})

it('gives several parts of a document in one answer, and nothing instead of half of them', async () => {
  const scheme = documentScheme((id) => (id === '1' ? join(folder, 'clip.mp4') : undefined))
  const read = async (url: string) => {
    const answer = await scheme({ url, method: 'GET', headers: new Headers(), signal: new AbortController().signal })
    return [answer.status, Buffer.from(await answer.arrayBuffer())] as const
  }
  const parts = Buffer.concat([thousand.subarray(990), thousand.subarray(0, 2)])
  expect(await read('lyr-pdf://document/1?pieces=990-999,0-1')).toEqual([200, parts])
  for (const [url, status] of [
    ['lyr-pdf://document/1?pieces=0-1,1000-1001', 400],
    ['lyr-pdf://document/2?pieces=0-1', 404],
  ] as const)
    expect((await read(url))[0]).toBe(status)
})
