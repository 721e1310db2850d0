/*
 * Opens a plain window by speaking the X protocol directly, so that tests have a foreign window
 * whose colour they know. It creates the window, describes it with properties, maps it and returns
 * once the window manager lists it. The returned methods use the same connection, which stays open
 * until close.
 */
import { connectX, words } from '#platform/x11/x-connection.ts'
import { createXProperties } from '#platform/x11/x-properties.ts'
import { until } from './studio.ts'

const Request = {
  CreateWindow: 1,
  ChangeAttributes: 2,
  DestroyWindow: 4,
  MapWindow: 8,
  ChangeProperty: 18,
  ClearArea: 61,
} as const
const BACKGROUND = 1 << 1
const STRING = 31
const INPUT_OUTPUT = 1
const ICONIC = 3

export interface ColourWindowOptions {
  readonly title: string
  readonly colour: number
  readonly program?: string
  readonly place?: readonly [x: number, y: number, width: number, height: number]
}

/** A window of another program that is filled with one colour. */
export async function openColourWindow(display: string, { title, colour, program = 'painter', place }: ColourWindowOptions) {
  const x = await connectX(display)
  const { atom, readNumbers } = createXProperties(x)
  // Each window has a connection of its own, so a fixed offset into that connection's ids cannot
  // collide.
  const id = x.firstResource + 1
  const [left = 100, top = 100, width = 640, height = 360] = place ?? []
  // Twelve of the sixteen bytes are sent: left and top signed at 0 and 2, then width, height,
  // border and class unsigned at 4, 6, 8 and 10. Signed places allow a window partly off the
  // screen.
  const geometry = Buffer.alloc(16)
  for (const [index, value] of [left, top].entries()) geometry.writeInt16LE(value, index * 2)
  for (const [index, value] of [width, height, 0, INPUT_OUTPUT].entries()) geometry.writeUInt16LE(value, 4 + index * 2)
  x.send(Request.CreateWindow, 0, Buffer.concat([words(id, x.root), geometry.subarray(0, 12), words(0, BACKGROUND, colour)]))

  async function write(name: string, value: Buffer, type = STRING, format = 8): Promise<void> {
    // X counts units of the format, not bytes: the four bytes of a process id in format 32 have
    // length 1.
    const length = value.length / (format / 8)
    x.send(Request.ChangeProperty, 0, Buffer.concat([words(id, await atom(name), type, format, length), value]))
  }
  await write('WM_NAME', Buffer.from(title))
  await write('WM_CLASS', Buffer.from(`${program}\0${program}\0`))
  await write('_NET_WM_PID', words(process.pid), await atom('CARDINAL'), 32)
  x.send(Request.MapWindow, 0, words(id))
  // Before that no list of windows has it.
  await until(async () => (await readNumbers(x.root, '_NET_CLIENT_LIST')).includes(id), { what: 'The window' })

  return {
    id,
    sourceId: `window:${id}:0`,
    paint(next: number): void {
      x.send(Request.ChangeAttributes, 0, words(id, BACKGROUND, next))
      // A new background is not painted by itself. Clearing with width and height 0 reaches to the
      // window's edges and fills it.
      x.send(Request.ClearArea, 0, words(id, 0, 0))
    },
    async minimize(): Promise<void> {
      // A client message of 32 bytes: type 33 and format 32 share the first word, and zeros fill
      // the rest. It goes to the root window, where the window manager listens for such requests.
      const message = Buffer.concat([words(33 | (32 << 8), id, await atom('WM_CHANGE_STATE'), ICONIC), Buffer.alloc(16)])
      x.send(25, 0, Buffer.concat([words(x.root, (1 << 19) | (1 << 20)), message]))
    },
    close(): void {
      x.send(Request.DestroyWindow, 0, words(id))
      // Its program ends with it.
      setTimeout(x.close, 50)
    },
  }
}
