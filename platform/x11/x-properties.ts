import { words, type XConnection } from './x-connection.ts'

const Request = { InternAtom: 16, GetAtomName: 17, ChangeProperty: 18, GetProperty: 20 } as const

/** The named values that programs and window managers attach to windows. */
export function createXProperties(x: XConnection) {
  const atoms = new Map<string, Promise<number>>()

  function atom(name: string): Promise<number> {
    const known = atoms.get(name)
    if (known) return known
    const text = Buffer.from(name)
    const length = Buffer.alloc(4)
    length.writeUInt16LE(text.length)
    const asked = x.ask(Request.InternAtom, 0, Buffer.concat([length, text])).then((answer) => answer.readUInt32LE(8))
    atoms.set(name, asked)
    return asked
  }

  async function atomName(atom: number): Promise<string> {
    const answer = await x.ask(Request.GetAtomName, 0, words(atom))
    return answer.toString('utf8', 32, 32 + answer.readUInt16LE(8))
  }

  async function readProperty(window: number, name: string): Promise<Buffer> {
    const answer = await x.ask(Request.GetProperty, 0, words(window, await atom(name), 0, 0, 1_024))
    const bytesPerItem = (answer[1] ?? 0) / 8
    return answer.subarray(32, 32 + answer.readUInt32LE(16) * bytesPerItem)
  }

  async function readNumbers(window: number, name: string): Promise<readonly number[]> {
    const value = await readProperty(window, name)
    return Array.from({ length: value.length / 4 }, (_, index) => value.readUInt32LE(index * 4))
  }

  async function writeNumbers(window: number, name: string, type: string, values: ArrayLike<number>): Promise<void> {
    const data = Buffer.from(Uint32Array.from(values).buffer)
    const head = words(window, await atom(name), await atom(type), 32, values.length)
    x.send(Request.ChangeProperty, 0, Buffer.concat([head, data]))
  }

  return { atom, atomName, readProperty, readNumbers, writeNumbers }
}

export type XProperties = ReturnType<typeof createXProperties>
