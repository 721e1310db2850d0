import { connectX, words } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'

const QUERY_EXTENSION = 98
const Record = { CreateContext: 1, EnableContext: 5 } as const
const CLIENT_MESSAGE = 33

/**
 * Tells when the window manager hands the wish to close to the program that owns the window. The browser keeps it to
 * itself until the window's page has answered, and a page that hangs never does. Returns what ends the recording.
 */
export async function recordCloseWishes(display: string, window: number, wished: () => void): Promise<() => void> {
  // A recording takes its connection for itself.
  const x = await connectX(display)
  const { atom } = createXProperties(x)
  const [protocols, deletion] = await Promise.all([atom('WM_PROTOCOLS'), atom('WM_DELETE_WINDOW')])
  const name = Buffer.from('RECORD')
  const extension = await x.ask(QUERY_EXTENSION, 0, Buffer.concat([Buffer.from([name.length, 0, 0, 0]), name]))
  if (extension[8] === 0) {
    x.close()
    throw new Error('The screen records no events')
  }
  const opcode = extension[9] ?? 0

  // Only messages delivered to the window's owner.
  const range = Buffer.alloc(24)
  range.set([CLIENT_MESSAGE, CLIENT_MESSAGE], 16)
  x.send(opcode, Record.CreateContext, Buffer.concat([words(x.firstResource, 0, 1, 1, window), range]))

  x.onEvent((recording) => {
    for (let start = 32; start + 32 <= recording.length; start += 32) {
      const kind = (recording[start] ?? 0) & 0x7f
      const [about, type, wish] = [4, 8, 12].map((offset) => recording.readUInt32LE(start + offset))
      if (kind === CLIENT_MESSAGE && about === window && type === protocols && wish === deletion) wished()
    }
  })
  await x.ask(opcode, Record.EnableContext, words(x.firstResource))
  return x.close
}
