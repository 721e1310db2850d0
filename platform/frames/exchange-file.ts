/*
 * The page's side of a file in shared memory through which pictures go between a page and native code. Runs in workers:
 * only they may open such files. The other side stands in native/page-frames/exchange.h.
 */

import { openSharedFile } from './shared-file.ts'

export interface PictureSize {
  readonly width: number
  readonly height: number
}

const HEADER_BYTES = 4096
const SLOTS = 3
/** Numbers of the header by their place: the picture being written, the newest, the last one taken, bytes of a slot. */
const WRITING = 0
const NEWEST = 1
const SEEN = 2
const SLOT_BYTES = 3
const SIZES = 4

/** Where picture n differs from the one before it stands at n % 8, as 64 bits: one for each band of its rows. */
const CHANGES = 32
const KNOWN_CHANGES = 8
const BANDS = 64
const EVERYWHERE = 2n ** BigInt(BANDS) - 1n

export interface Rows {
  readonly top: number
  readonly bottom: number
}

const bandHeight = (height: number) => Math.ceil(height / BANDS)

function bandsOf(changes: readonly Rows[], height: number): bigint {
  const rows = bandHeight(height)
  let bands = 0n
  for (const { top, bottom } of changes)
    for (let band = Math.floor(top / rows); band * rows < bottom; band++) bands |= 1n << BigInt(band)
  return bands
}

/** Rows of a picture begin every 64 bytes, as in all shared frames. */
export const strideOf = (width: number) => Math.ceil((width * 4) / 64) * 64

/** @param mark See `openSharedFile`. */
export async function createExchangeFile(mark: string, slotBytes: number) {
  const file = await openSharedFile(mark, mark, HEADER_BYTES + SLOTS * slotBytes)
  const header = new Uint32Array(SIZES + 2 * SLOTS)
  const place = (number: number) => HEADER_BYTES + (number % SLOTS) * slotBytes
  const set = (field: number, ...values: number[]) => void file.write(new Uint32Array(values), { at: field * 4 })
  set(SLOT_BYTES, slotBytes)
  let written = 0
  /** For each place, the bands of its old picture that are not those of the newest. */
  const stale = new BigUint64Array(SLOTS).fill(EVERYWHERE)

  /** Writes bands that lie side by side in one go. */
  function writeBands(pixels: Uint8Array<ArrayBuffer>, at: number, bands: bigint, bytes: number): void {
    const isIn = (band: number) => (bands >> BigInt(band)) % 2n === 1n
    for (let first = 0, next = 1; first < BANDS; first = next++) {
      if (!isIn(first)) continue
      while (next < BANDS && isIn(next)) next++
      file.write(pixels.subarray(first * bytes, next * bytes), { at: at + first * bytes })
    }
  }

  return {
    /** Makes these pixels the newest picture. `changes`: where they may differ from the last one, if not everywhere. */
    write(pixels: Uint8Array<ArrayBuffer>, { width, height }: PictureSize, changes?: readonly Rows[]): void {
      const number = ++written
      const slot = number % SLOTS
      set(WRITING, number)
      const bands = changes ? bandsOf(changes, height) : EVERYWHERE
      for (const place of stale.keys()) stale[place] = (stale[place] ?? 0n) | bands
      if (stale[slot] === EVERYWHERE) file.write(pixels, { at: place(number) })
      else writeBands(pixels, place(number), stale[slot] ?? 0n, bandHeight(height) * strideOf(width))
      stale[slot] = 0n
      set(SIZES + slot * 2, width, height)
      file.write(new BigUint64Array([bands]), { at: (CHANGES + (number % KNOWN_CHANGES) * 2) * 4 })
      set(NEWEST, number)
    },

    /** How many pictures came after number `last`. */
    waiting(last: number): number {
      file.read(header, { at: 0 })
      return (header[NEWEST] ?? 0) - last
    },

    /** As it was when `waiting` looked last. */
    sizeOf(number: number): PictureSize {
      const at = SIZES + (number % SLOTS) * 2
      return { width: header[at] ?? 0, height: header[at + 1] ?? 0 }
    },

    /** Fills `pixels` with that picture. False when it was overwritten meanwhile. */
    read(number: number, pixels: Uint8Array | Uint8ClampedArray): boolean {
      file.read(pixels as Uint8Array<ArrayBuffer>, { at: place(number) })
      file.read(header, { at: 0 })
      return (header[WRITING] ?? 0) < number + SLOTS
    },

    /** Tells the writer that the page is with him. */
    taken: (number: number) => set(SEEN, number),
  }
}

export type ExchangeFile = Awaited<ReturnType<typeof createExchangeFile>>
