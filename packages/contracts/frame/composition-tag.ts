/** Width of the tag strip in pixels: 64 bits of the value, then the same 64 bits inverted. */
export const COMPOSITION_TAG_WIDTH = 128

const BITS = COMPOSITION_TAG_WIDTH / 2
const LARGEST_TAG = 2n ** BigInt(BITS) - 1n

/**
 * One row of RGBA pixels that names the composition a rendered picture shows. The inverted second half lets a reader tell
 * a real strip from any other row: a row of one colour, or a transparent one, never passes for a tag.
 */
export function compositionTagPixels(value: number | bigint | string): Uint8ClampedArray<ArrayBuffer> {
  const tag = tagValue(value)
  if (tag < 0n || tag > LARGEST_TAG) throw new RangeError('Метка кадра не помещается в 64 бита.')
  const pixels = new Uint8ClampedArray(COMPOSITION_TAG_WIDTH * 4).fill(255)
  for (let bit = 0; bit < BITS; bit++) {
    const isSet = (tag >> BigInt(bit)) & 1n
    const black = (isSet ? BITS + bit : bit) * 4
    pixels.fill(0, black, black + 3)
  }
  return pixels
}

function tagValue(value: number | bigint | string): bigint {
  if (typeof value === 'bigint') return value
  if (typeof value === 'number') {
    if (!Number.isSafeInteger(value)) throw new RangeError('Метка кадра должна быть точным целым числом.')
    return BigInt(value)
  }
  if (!/^-?\d+$/.test(value)) throw new SyntaxError(`Not a whole number: ${value}`)
  return BigInt(value)
}
