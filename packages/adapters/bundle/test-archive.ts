import { crc32, deflateRawSync } from 'node:zlib'

/** An entry of an archive that no archive tool would write. What is absent is as it should be. */
export interface TestEntry {
  readonly name: string
  readonly content?: string
  /** Type and permissions of the file. */
  readonly mode?: number
  readonly flags?: number
  readonly method?: number
  readonly checkSum?: number
  /** What the archive says of the unpacked size. */
  readonly size?: number
}

/** A zip archive, written by hand. Entries of equal content share their data, as those of a bomb do. */
export function zipOf(entries: readonly TestEntry[]): Buffer {
  const data = new Map<string, { readonly offset: number; readonly packed: Buffer }>()
  const parts: Buffer[] = []
  let length = 0
  const append = (part: Buffer) => {
    parts.push(part)
    length += part.length
  }

  const records = entries.map(({ name, content = '', mode = 0, flags = 0x800, method = 8, checkSum, size }) => {
    const text = Buffer.from(name)
    let shared = data.get(content)
    if (!shared) {
      shared = { offset: length, packed: deflateRawSync(content) }
      data.set(content, shared)
      const header = Buffer.alloc(30)
      header.writeUInt32LE(0x04034b50)
      append(Buffer.concat([header, shared.packed]))
    }
    const record = Buffer.alloc(46)
    record.writeUInt32LE(0x02014b50)
    record.writeUInt16LE(flags, 8)
    record.writeUInt16LE(method, 10)
    record.writeUInt32LE(checkSum ?? crc32(content), 16)
    record.writeUInt32LE(shared.packed.length, 20)
    record.writeUInt32LE(size ?? Buffer.byteLength(content), 24)
    record.writeUInt16LE(text.length, 28)
    record.writeUInt32LE(mode * 0x10000, 38)
    record.writeUInt32LE(shared.offset, 42)
    return Buffer.concat([record, text])
  })

  const start = length
  append(Buffer.concat(records))
  const count = Math.min(entries.length, 0xffff)
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50)
  end.writeUInt16LE(count, 10)
  end.writeUInt32LE(start, 16)
  if (entries.length <= 0xffff) return Buffer.concat([...parts, end])

  const wide = Buffer.alloc(56)
  wide.writeUInt32LE(0x06064b50)
  wide.writeBigUInt64LE(BigInt(entries.length), 32)
  wide.writeBigUInt64LE(BigInt(start), 48)
  const locator = Buffer.alloc(20)
  locator.writeUInt32LE(0x07064b50)
  locator.writeBigUInt64LE(BigInt(length), 8)
  return Buffer.concat([...parts, wide, locator, end])
}
