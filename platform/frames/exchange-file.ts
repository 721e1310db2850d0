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

/** What changes in a picture is written in bands of this size. */
const BAND_BYTES = 128 * 1024

export interface ByteRange {
  readonly start: number
  readonly end: number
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
  const stale = Array.from({ length: SLOTS }, () => new Set<number>())
  let isWhole = 0

  /** Writes bands that lie side by side in one go. */
  function writeBands(pixels: Uint8Array<ArrayBuffer>, at: number, bands: readonly number[]): void {
    for (let first = 0, next = 1; first < bands.length; first = next++) {
      while (bands[next] === (bands[next - 1] ?? 0) + 1) next++
      const start = (bands[first] ?? 0) * BAND_BYTES
      const end = ((bands[next - 1] ?? 0) + 1) * BAND_BYTES
      file.write(pixels.subarray(start, end), { at: at + start })
    }
  }

  return {
    /**
     * Makes these pixels the newest picture. Where only some of them have changed since the last one, `changes` says from
     * which byte to which.
     */
    write(pixels: Uint8Array<ArrayBuffer>, { width, height }: PictureSize, changes?: readonly ByteRange[]): void {
      const number = ++written
      set(WRITING, number)
      const old = stale[number % SLOTS]
      if (!changes) isWhole = number
      for (const { start, end } of changes ?? [])
        for (let band = Math.floor(start / BAND_BYTES); band * BAND_BYTES < end; band++)
          for (const bands of stale) bands.add(band)
      // A place that was written before the last whole picture holds nothing that could stay.
      if (number - isWhole < SLOTS || !old) file.write(pixels, { at: place(number) })
      else
        writeBands(
          pixels,
          place(number),
          [...old].toSorted((a, b) => a - b),
        )
      old?.clear()
      set(SIZES + (number % SLOTS) * 2, width, height)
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
