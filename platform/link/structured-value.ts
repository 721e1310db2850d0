/**
 * Values on their way between pages, the main process and worker processes, as one block of bytes. What arrives is
 * what a structured copy gives: keys without a value stay, NaN, -0, big integers, dates, maps, sets, errors and typed
 * arrays keep their kind. Functions and objects of the page engine are refused at the sender, damaged bytes at the
 * receiver. Runs in Node and in pages.
 */

const MOST_LEVELS = 256

/** From this size on an array keeps the memory of the message it came in, provided it is most of that message. */
const SHARED_FROM = 64 * 1024

/**
 * The first byte of each value. Sender and receiver must agree on these numbers, and `View` has to
 * stay the highest, because the index of the array type is added to it.
 */
const Tag = {
  Undefined: 0,
  Null: 1,
  False: 2,
  True: 3,
  Integer: 4,
  Float: 5,
  Integer64: 6,
  BigInteger: 7,
  Ascii: 8,
  Wide: 9,
  Array: 10,
  Record: 11,
  Date: 12,
  Map: 13,
  Set: 14,
  Error: 15,
  Buffer: 16,
  /** The first of `VIEWS`; the others follow. */
  View: 17,
} as const

/**
 * The order is part of the format: Float64Array stands at index 8 and travels as tag 17 + 8 = 25,
 * DataView as 28. A new type belongs at the end, or the tags of those behind it shift.
 */
const VIEWS = [
  Uint8Array,
  Int8Array,
  Uint8ClampedArray,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
] as const

/**
 * Looked up by name and not by class, so that arrays made in another frame are found too.
 */
const VIEW_INDEX = new Map<string, number>(VIEWS.map((view, index) => [view.name, index]))

/**
 * An error whose name is missing here arrives as a plain Error that carries the name as its own
 * property.
 */
const ERRORS = new Map(
  [Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError].map((type) => [type.name, type]),
)

/** From this length on the engine's own writer is faster than a loop. */
const LONG_TEXT = 256

const utf8 = new TextDecoder()
const toUtf8 = new TextEncoder()

/** Kept between calls, so that a small message costs one small allocation. */
let spareBytes: Uint8Array<ArrayBuffer> | undefined

/**
 * Throws a TypeError for what can not be copied. The result may be a view on a larger block of
 * memory, so its `buffer` can be longer than the message.
 */
export function encodeValue(value: unknown): Uint8Array<ArrayBuffer> {
  const scratch = spareBytes ?? new Uint8Array(SHARED_FROM)
  // Taken away while in use: a getter of the value may call `encodeValue` again, and that inner
  // call must not write over this message. It then makes a block of its own.
  spareBytes = undefined
  try {
    const writer = new Writer(scratch)
    writer.value(value, 0)
    const written = writer.bytes.subarray(0, writer.at)
    // The scratch block will be written over by the next call, so its content is copied out. A
    // block that the writer had to enlarge belongs to this message alone and goes out as it is.
    return writer.bytes === scratch ? written.slice() : written
  } finally {
    spareBytes = scratch
  }
}

/** `buffers` collects the memory of the binary parts, for handing the value on without a copy. */
export function decodeValue(bytes: Uint8Array, buffers: ArrayBufferLike[] = []): unknown {
  const reader = new Reader(bytes, buffers)
  const value = reader.value(0)
  // A whole value followed by more bytes counts as damaged as well.
  if (reader.at !== bytes.length) throw damaged()
  return value
}

const refused = (what: string) => new TypeError(`${what} could not be cloned.`)
const damaged = () => new TypeError('A message arrived damaged.')

/**
 * Appends values to a block that grows on demand. `at` is the length written so far. Objects are
 * not remembered, only keys: an object that occurs twice is written twice and arrives as two
 * separate copies.
 */
class Writer {
  bytes: Uint8Array<ArrayBuffer>
  at = 0
  private view: DataView
  /** Records of one list share their keys: each key is written once. */
  private readonly keys = new Map<string, number>()

  constructor(bytes: Uint8Array<ArrayBuffer>) {
    this.bytes = bytes
    this.view = new DataView(bytes.buffer)
  }

  value(value: unknown, level: number): void {
    switch (typeof value) {
      case 'undefined':
        return this.byte(Tag.Undefined)
      case 'boolean':
        return this.byte(value ? Tag.True : Tag.False)
      case 'number':
        return this.number(value)
      case 'string':
        return this.text(value)
      case 'bigint':
        return this.bigInteger(value)
      case 'object':
        return value === null ? this.byte(Tag.Null) : this.object(value, level)
      default:
        throw refused(typeof value === 'function' ? 'A function' : String(value))
    }
  }

  private object(value: object, level: number): void {
    // Nothing looks for rings; a ring simply runs into this limit. So does an honest value with
    // more than 256 containers inside each other.
    if (level >= MOST_LEVELS) throw refused('A value that holds itself')
    if (Array.isArray(value)) {
      this.head(Tag.Array, value.length)
      // By index, so that holes are written as undefined and the number of items matches the count
      // in the head.
      for (let index = 0; index < value.length; index++) this.value(value[index], level + 1)
      return
    }
    const prototype: unknown = Object.getPrototypeOf(value)
    // The quick way for ordinary records. It comes before the kind is asked for, so a plain object
    // with a `Symbol.toStringTag` of its own is still a record.
    if (prototype === Object.prototype || prototype === null) return this.record(value, level)
    if (ArrayBuffer.isView(value)) return this.typedArray(value)
    // Tags tell kinds apart across frames and test sandboxes, where "instanceof" fails.
    const kind = Object.prototype.toString.call(value).slice(8, -1)
    // Instances of classes and plain objects from other frames end up here. Their own enumerable
    // keys are kept, their class is lost.
    if (kind === 'Object') return this.record(value, level)
    if (kind === 'ArrayBuffer') {
      const buffer = value as ArrayBuffer
      this.head(Tag.Buffer, buffer.byteLength)
      return this.block(new Uint8Array(buffer))
    }
    if (kind === 'Date') {
      this.byte(Tag.Date)
      return this.float((value as Date).getTime())
    }
    if (kind === 'Map') {
      const map = value as Map<unknown, unknown>
      this.head(Tag.Map, map.size)
      for (const [key, entry] of map) {
        this.value(key, level + 1)
        this.value(entry, level + 1)
      }
      return
    }
    if (kind === 'Set') {
      const set = value as Set<unknown>
      this.head(Tag.Set, set.size)
      for (const entry of set) this.value(entry, level + 1)
      return
    }
    if (kind === 'Error' || kind === 'DOMException') {
      const error = value as Error
      this.byte(Tag.Error)
      this.text(String(error.name))
      return this.text(String(error.message))
    }
    throw refused(`An object of kind ${kind}`)
  }

  private record(value: object, level: number): void {
    const keys = Object.keys(value)
    this.head(Tag.Record, keys.length)
    for (const key of keys) {
      if (key === '__proto__') throw refused('The key "__proto__"')
      // Keys are numbered from 1 in the order of their first appearance, and 0 announces a new
      // one. For [{ a: 1 }, { a: 2 }] the first record writes 0 and the text "a", the second only
      // 1. The number is given before the value is written, since records inside the value number
      // their keys too; the reader counts in the same order.
      const known = this.keys.get(key)
      if (known === undefined) {
        this.keys.set(key, this.keys.size + 1)
        this.count(0)
        this.text(key)
      } else this.count(known)
      this.value((value as Record<string, unknown>)[key], level + 1)
    }
  }

  private typedArray(value: ArrayBufferView): void {
    const name = Object.prototype.toString.call(value).slice(8, -1)
    const index = VIEW_INDEX.get(name)
    if (index === undefined) throw refused(`An object of kind ${name}`)
    // The head holds the length in bytes, not in elements, and comes before the gap, so that the
    // reader can find the same aligned position.
    this.head(Tag.View + index, value.byteLength)
    // Aligned, so that the receiver can read the numbers where they lie.
    this.at = aligned(this.at, VIEWS[index] as (typeof VIEWS)[number])
    this.block(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
  }

  private number(value: number): void {
    // -0 passes the first test, because -0 | 0 is 0 and equals it; as an integer it would lose its
    // sign. NaN, fractions and anything beyond 32 bits fail it and go as floats.
    if ((value | 0) === value && !Object.is(value, -0)) {
      this.byte(Tag.Integer)
      // Folds the sign into the lowest bit, so that small negative numbers stay short: 3 becomes
      // 6, -3 becomes 5. Without the fold -3 would take all five bytes of a count.
      return this.count(((value << 1) ^ (value >> 31)) >>> 0)
    }
    this.byte(Tag.Float)
    this.float(value)
  }

  /**
   * Writes no tag: the caller has done so. A date uses it too, and an invalid one travels as NaN.
   */
  private float(value: number): void {
    this.room(8)
    this.view.setFloat64(this.at, value, true)
    this.at += 8
  }

  private bigInteger(value: bigint): void {
    // What fits into 64 signed bits takes eight bytes; the rest goes as a sign byte and the
    // hexadecimal digits of its absolute value.
    if (BigInt.asIntN(64, value) === value) {
      this.byte(Tag.Integer64)
      this.room(8)
      this.view.setBigInt64(this.at, value, true)
      this.at += 8
      return
    }
    this.byte(Tag.BigInteger)
    this.byte(value < 0n ? 1 : 0)
    this.text((value < 0n ? -value : value).toString(16))
  }

  private text(value: string): void {
    const { length } = value
    // Enough for the wide form as well: two bytes a character and at most six for the head. The
    // block therefore stays the same when the text is begun again from `start`.
    this.room(length * 2 + 8)
    const start = this.at
    this.head(Tag.Ascii, length)
    const { bytes } = this
    let at = this.at
    if (length > LONG_TEXT) {
      // The target is only `length` bytes long. A character beyond ASCII needs two or more, so
      // either not everything is read or the counts differ, and the text is written anew as code
      // units.
      const { read, written } = toUtf8.encodeInto(value, bytes.subarray(at, at + length))
      this.at = at + length
      // Only plain characters take one byte each.
      if (read === length && written === length) return
      this.at = start
      return this.wideText(value)
    }
    for (let index = 0; index < length; index++) {
      const code = value.charCodeAt(index)
      if (code > 127) {
        this.at = start
        return this.wideText(value)
      }
      bytes[at++] = code
    }
    this.at = at
  }

  /** Code units as they are: even half a character pair survives. */
  private wideText(value: string): void {
    this.head(Tag.Wide, value.length)
    this.room(value.length * 2)
    const { bytes } = this
    let at = this.at
    for (let index = 0; index < value.length; index++) {
      const code = value.charCodeAt(index)
      bytes[at++] = code & 255
      bytes[at++] = code >> 8
    }
    this.at = at
  }

  private head(tag: number, count: number): void {
    this.byte(tag)
    this.count(count)
  }

  private byte(value: number): void {
    this.room(1)
    this.bytes[this.at++] = value
  }

  /**
   * Seven bits a byte, lowest first; the high bit says that more follows. 300 becomes 172, 2.
   * Dividing instead of shifting keeps folded integers up to 2 ** 32 - 1 positive.
   */
  private count(value: number): void {
    this.room(5)
    let rest = value
    while (rest > 127) {
      this.bytes[this.at++] = (rest & 127) | 128
      rest = Math.floor(rest / 128)
    }
    this.bytes[this.at++] = rest
  }

  private block(block: Uint8Array): void {
    this.room(block.length)
    this.bytes.set(block, this.at)
    this.at += block.length
  }

  /**
   * May replace `bytes` and `view`, so a local reference to either must be taken after the last
   * call that can grow the block.
   */
  private room(needed: number): void {
    // Eight more than asked for: alignment may skip up to seven bytes.
    const size = this.at + needed + 8
    if (size <= this.bytes.length) return
    // Going by twice the written length keeps copying rare. With 65,000 bytes written and 1,000
    // needed, the new block has 130,000.
    const larger = new Uint8Array(Math.max(size + 1024, this.at * 2))
    larger.set(this.bytes.subarray(0, this.at))
    this.bytes = larger
    this.view = new DataView(larger.buffer)
  }
}

/**
 * Mirrors the writer step by step and trusts no length: reading moves on through `skip`, which
 * stops at the end of the message.
 */
class Reader {
  at = 0
  private readonly bytes: Uint8Array
  private readonly view: DataView
  private readonly buffers: ArrayBufferLike[]
  private readonly keys: string[] = []

  constructor(bytes: Uint8Array, buffers: ArrayBufferLike[]) {
    this.buffers = buffers
    // Node's own byte blocks cut slices without copying; plain ones copy.
    this.bytes = new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  value(level: number): unknown {
    if (level > MOST_LEVELS) throw damaged()
    const tag = this.byte()
    switch (tag) {
      case Tag.Undefined:
        return undefined
      case Tag.Null:
        return null
      case Tag.False:
        return false
      case Tag.True:
        return true
      case Tag.Integer: {
        const folded = this.count()
        // Undoes the fold: 5 gives 2 ^ -1, which is -3, and 6 gives 3 ^ 0, which is 3.
        return (folded >>> 1) ^ -(folded & 1)
      }
      case Tag.Float:
        // `skip` runs first, so a message that ends too early is reported as damaged and not as a
        // RangeError of the view.
        return this.view.getFloat64(this.skip(8), true)
      case Tag.Integer64:
        return this.view.getBigInt64(this.skip(8), true)
      case Tag.BigInteger: {
        const negative = this.byte() === 1
        const digits = this.text()
        // BigInt would answer bad or missing digits with a SyntaxError; callers are to see a
        // TypeError.
        if (!/^[0-9a-f]+$/.test(digits)) throw damaged()
        const size = BigInt(`0x${digits}`)
        return negative ? -size : size
      }
      case Tag.Ascii:
      case Tag.Wide:
        return this.textOf(tag)
      case Tag.Array: {
        const list: unknown[] = []
        for (let left = this.items(); left > 0; left--) list.push(this.value(level + 1))
        return list
      }
      case Tag.Record:
        return this.record(level)
      case Tag.Date:
        return new Date(this.view.getFloat64(this.skip(8), true))
      case Tag.Map: {
        const map = new Map<unknown, unknown>()
        for (let left = this.items(); left > 0; left--) {
          const key = this.value(level + 1)
          map.set(key, this.value(level + 1))
        }
        return map
      }
      case Tag.Set: {
        const set = new Set<unknown>()
        for (let left = this.items(); left > 0; left--) set.add(this.value(level + 1))
        return set
      }
      case Tag.Error:
        return this.error()
      case Tag.Buffer: {
        const length = this.count()
        return this.copy(this.skip(length), length)
      }
      default:
        return this.typedArray(tag - Tag.View)
    }
  }

  private record(level: number): Record<string, unknown> {
    const record: Record<string, unknown> = {}
    for (let left = this.items(); left > 0; left--) {
      const known = this.count()
      // For a new key this finds nothing and the text is read instead. A number that was never
      // given out also finds nothing and is refused below.
      let key = this.keys[known - 1]
      if (known === 0) {
        key = this.text()
        this.keys.push(key)
      }
      // Assigning to "__proto__" would change the prototype of the record instead of adding a key.
      if (key === undefined || key === '__proto__') throw damaged()
      record[key] = this.value(level + 1)
    }
    return record
  }

  private error(): Error {
    const name = this.text()
    const message = this.text()
    const error = new (ERRORS.get(name) ?? Error)(message)
    if (error.name !== name) Object.defineProperty(error, 'name', { value: name, configurable: true, writable: true })
    return error
  }

  private typedArray(index: number): ArrayBufferView {
    const type = VIEWS[index]
    if (type === undefined) throw damaged()
    const length = this.count()
    this.at = aligned(this.at, type)
    const start = this.skip(length)
    const size = elementSize(type)
    if (length % size !== 0) throw damaged()
    const offset = this.bytes.byteOffset + start
    // Sharing saves the copy but keeps the whole message in memory, hence the demand for more than
    // half of it. At most one array per message can meet that, so the same buffer is never listed
    // twice. The offset is checked again because the message itself may begin at an odd place in
    // its memory.
    const shares = length >= SHARED_FROM && length * 2 > this.bytes.length && offset % size === 0
    const create = type as new (buffer: ArrayBufferLike, offset: number, length: number) => ArrayBufferView
    if (!shares) return new create(this.copy(start, length), 0, length / size)
    this.buffers.push(this.bytes.buffer)
    // For a DataView the element size is 1, so the third argument is its length in bytes, as its
    // constructor expects.
    return new create(this.bytes.buffer, offset, length / size)
  }

  private copy(start: number, length: number): ArrayBufferLike {
    // The slice gets memory of exactly this length, so handing its buffer on takes nothing else
    // along.
    const { buffer } = this.bytes.slice(start, start + length)
    this.buffers.push(buffer)
    return buffer
  }

  private text(): string {
    return this.textOf(this.byte())
  }

  private textOf(tag: number): string {
    const length = this.count()
    if (tag === Tag.Ascii) {
      const start = this.skip(length)
      if (length > 24) return utf8.decode(this.bytes.subarray(start, start + length))
      let text = ''
      for (let at = start; at < start + length; at++) text += String.fromCharCode(this.bytes[at] as number)
      return text
    }
    if (tag !== Tag.Wide) throw damaged()
    const start = this.skip(length * 2)
    let text = ''
    if (length <= 24) {
      for (let at = start; at < start + length * 2; at += 2) text += String.fromCharCode(this.view.getUint16(at, true))
      return text
    }
    // Copied first, since a Uint16Array can only begin at an even offset and the text may lie at
    // an odd one.
    const units = new Uint16Array(this.bytes.slice(start, start + length * 2).buffer)
    // As many at once as an engine surely takes as arguments.
    for (let at = 0; at < length; at += 8192) text += Reflect.apply(String.fromCharCode, undefined, units.subarray(at, at + 8192))
    return text
  }

  private byte(): number {
    return this.bytes[this.skip(1)] as number
  }

  private count(): number {
    let value = 0
    // Five rounds at most, with scales from 1 to 2 ** 28. A fifth byte that still announces
    // another is damage, so junk can not keep the loop going.
    for (let scale = 1; scale <= 2 ** 28; scale *= 128) {
      const byte = this.byte()
      value += (byte & 127) * scale
      if (byte < 128) return value
    }
    throw damaged()
  }

  /** Every item takes a byte at least: a count beyond the rest of the message is a lie. */
  private items(): number {
    const count = this.count()
    if (count > this.bytes.length - this.at) throw damaged()
    return count
  }

  private skip(length: number): number {
    const start = this.at
    this.at += length
    if (this.at > this.bytes.length) throw damaged()
    return start
  }
}

function elementSize(type: (typeof VIEWS)[number]): number {
  return 'BYTES_PER_ELEMENT' in type ? type.BYTES_PER_ELEMENT : 1
}

/**
 * The next multiple of the element size, counted from the start of the message: 13 becomes 16 for
 * Float64Array and stays 13 for bytes. Writer and reader must both use it, or they disagree about
 * where the numbers begin.
 */
function aligned(at: number, type: (typeof VIEWS)[number]): number {
  const size = elementSize(type)
  return Math.ceil(at / size) * size
}
