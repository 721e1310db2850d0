/** An element as the pieces it is written from. Large payloads are copied once, when the whole chunk is put together. */
export type EbmlElement = readonly Uint8Array[]

/** A size field that promises nothing: the element goes on to the end of the stream. */
const UNKNOWN_SIZE = Buffer.from('01ffffffffffffff', 'hex')

/** One element from its ID in hexadecimal and its payload or children. */
export function ebml(id: string, ...content: readonly (Uint8Array | EbmlElement)[]): EbmlElement {
  const pieces = content.flat()
  let length = 0
  for (const piece of pieces) length += piece.length
  return [Buffer.from(id, 'hex'), sizeField(length), ...pieces]
}

/** The beginning of an element whose end is not known yet. */
export function openEbml(id: string, ...content: readonly EbmlElement[]): EbmlElement {
  return [Buffer.from(id, 'hex'), UNKNOWN_SIZE, ...content.flat()]
}

/** The fewest bytes that hold the length beside their marker bit; a field of ones is kept for "unknown". */
function sizeField(length: number): Uint8Array {
  let bytes = 1
  while (length >= 2 ** (7 * bytes) - 1) bytes += 1
  if (bytes > 8) throw new RangeError('MATROSKA_ELEMENT_TOO_LARGE')
  return bigEndian(BigInt(length) | (1n << BigInt(7 * bytes)), bytes)
}

export function unsigned(value: number): Uint8Array {
  if (value < 0) throw new RangeError('MATROSKA_UNSIGNED_NEGATIVE')
  let bytes = 1
  while (value >= 2 ** (8 * bytes)) bytes += 1
  return bigEndian(BigInt(value), bytes)
}

export function signed(value: number): Uint8Array {
  let bytes = 1
  while (value < -(2 ** (8 * bytes - 1)) || value >= 2 ** (8 * bytes - 1)) bytes += 1
  if (bytes > 8) throw new RangeError('MATROSKA_SIGNED_TOO_LARGE')
  return bigEndian(BigInt.asUintN(64, BigInt(value)), bytes)
}

export function float(value: number): Uint8Array {
  const bytes = Buffer.alloc(8)
  bytes.writeDoubleBE(value)
  return bytes
}

export const text = (value: string): Uint8Array => Buffer.from(value, 'utf8')

function bigEndian(value: bigint, bytes: number): Uint8Array {
  const whole = Buffer.alloc(8)
  whole.writeBigUInt64BE(value)
  return whole.subarray(8 - bytes)
}
