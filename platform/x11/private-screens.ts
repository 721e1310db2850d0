import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { codedError } from '#contracts/core/coded-error.ts'
import type { CapturedPlace, ScreenCaptureComponent } from '#native/screen-capture/index.ts'
import type { CapturedSpot } from '../capture-producers.ts'
import type { PrivateScreen, PrivateScreens } from '../shell.ts'
import { connectX, words, type XConnection } from './x-connection.ts'

/** Programs that fill a screen with a picture of its shape may leave the last rows and columns black. */
const MARGIN = 8

const GET_WINDOW_ATTRIBUTES = 3
const GET_GEOMETRY = 14
const QUERY_TREE = 15
const CHANGE_HOSTS = 109
const ADD = 0
const REMOVE = 1
const VIEWABLE = 2

/** Kinds of addresses that the screen may let in. */
const INTERPRETED = 5
const LOCAL = 252

const COMMAND_NOT_FOUND = 127

/** On a busy machine the server may sleep through the signal that ends it. Its show would then count as running for ever. */
const END_LIMIT_MS = 2_000

/** Other people on this machine must neither see nor touch what is prepared for an audience. */
function admitOnlyThisUser(x: XConnection): void {
  const host = (family: number, name: string) => {
    const head = Buffer.from([family, 0, name.length, 0])
    return Buffer.concat([head, Buffer.from(name.padEnd(Math.ceil(name.length / 4) * 4, '\0'))])
  }
  x.send(CHANGE_HOSTS, ADD, host(INTERPRETED, `localuser\0#${process.getuid?.() ?? 0}`))
  x.send(CHANGE_HOSTS, REMOVE, host(LOCAL, ''))
}

/** The uppermost window that covers the whole screen. */
async function coveringWindow(x: XConnection, width: number, height: number): Promise<number | undefined> {
  const tree = await x.ask(QUERY_TREE, 0, words(x.root))
  const windows = Array.from({ length: tree.readUInt16LE(16) }, (_, index) => tree.readUInt32LE(32 + index * 4))
  for (const window of windows.toReversed()) {
    const [geometry, attributes] = await Promise.all([
      x.ask(GET_GEOMETRY, 0, words(window)),
      x.ask(GET_WINDOW_ATTRIBUTES, 0, words(window)),
    ])
    if (attributes[26] === VIEWABLE && geometry.readUInt16LE(16) >= width && geometry.readUInt16LE(18) >= height) return window
  }
  return undefined
}

async function startServer(width: number, height: number) {
  // The office never gives back the memory of a slide that it has faded with OpenGL: a show that goes round by itself takes gigabytes an hour.
  const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset', '-extension', 'GLX']
  // It ends with the studio, however that ends.
  const server = spawn('setpriv', ['--pdeathsig', 'TERM', 'Xvfb', '-displayfd', '3', ...screen], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    detached: true,
  })
  const ended = new Promise<number | null>((resolve) => {
    server.once('exit', resolve)
    server.once('error', () => resolve(COMMAND_NOT_FOUND))
  })
  const [number] = await Promise.race([
    once(server.stdio[3] as NodeJS.ReadableStream, 'data'),
    ended.then((code) => {
      throw code === COMMAND_NOT_FOUND
        ? codedError('PRIVATE_SCREEN_MISSING', 'Для показа сложных презентаций установите пакет xvfb.')
        : codedError('PRIVATE_SCREEN_FAILED', 'Не удалось открыть отдельный экран для показа.')
    }),
  ])
  return {
    display: `:${String(number).trim()}`,
    async end(): Promise<void> {
      server.kill()
      const limit = setTimeout(() => server.kill('SIGKILL'), END_LIMIT_MS)
      await ended
      clearTimeout(limit)
    },
  }
}

/** Screens that nobody sees, each for one program whose window the studio captures. */
export function createPrivateScreens(component: ScreenCaptureComponent) {
  const spots = new Map<string, CapturedSpot>()
  let count = 0

  async function open(size: { readonly width: number; readonly height: number }): Promise<PrivateScreen> {
    const width = size.width + MARGIN
    const height = size.height + Math.ceil((MARGIN * size.height) / size.width)
    const server = await startServer(width, height)
    const { display } = server
    const x = await connectX(display).catch(async (error: unknown) => {
      await server.end()
      throw error
    })
    admitOnlyThisUser(x)
    const number = ++count
    const sourceIds = new Set<string>()

    return Object.freeze({
      display,
      async capture(thumbnailWidth: number) {
        const window = await coveringWindow(x, width, height)
        if (window === undefined) return undefined
        // Windows of the operator's desk end with 0.
        const sourceId = `window:${window}:${number}`
        const place: CapturedPlace = { window, ...size }
        spots.set(sourceId, { display, place })
        sourceIds.add(sourceId)
        const png = await component.readThumbnail(display, place, thumbnailWidth).catch(() => null)
        return { sourceId, thumbnailUrl: png ? `data:image/png;base64,${Buffer.from(png).toString('base64')}` : '' }
      },
      async close(): Promise<void> {
        for (const id of sourceIds) spots.delete(id)
        x.close()
        await server.end()
      },
    })
  }

  const screens: PrivateScreens = Object.freeze({ open })
  return { screens, findSpot: (sourceId: string) => spots.get(sourceId) }
}
