/** The picture is looked at in so many places: five columns for each of seven colours. */
export const USB_SIGNAL_SAMPLE = Object.freeze({ width: 35, height: 5 })

const BANDS: readonly (readonly [red: boolean, green: boolean, blue: boolean])[] = [
  [true, true, true],
  [true, true, false],
  [false, true, true],
  [false, true, false],
  [true, false, true],
  [true, false, false],
  [false, false, true],
]
const COLUMNS = 5

/** Cards with this mark in their names show colour bars when their input has no signal. */
export const usesUsbVideoSignalBars = (text: string | undefined): boolean => /\b534d:2109\b/i.test(text ?? '')

function isBandColour(band: (typeof BANDS)[number], colour: readonly number[]): boolean {
  if (band.every(Boolean)) return Math.min(...colour) >= 150 && Math.max(...colour) - Math.min(...colour) <= 45
  const lit = Math.min(...colour.filter((_, channel) => band[channel]))
  const dark = Math.max(...colour.filter((_, channel) => !band[channel]))
  return lit >= 115 && dark <= 100 && lit - dark >= 65
}

/** Whether the sampled pixels, four bytes each, are the card's colour bars. */
export function isUsbVideoSignalBars(pixels: ArrayLike<number>): boolean {
  const { width, height } = USB_SIGNAL_SAMPLE
  if (pixels.length !== width * height * 4) return false
  return BANDS.every((band, number) => {
    for (let row = 0; row < height; row++)
      // The edges of a band may be blurred.
      for (let column = 1; column < COLUMNS - 1; column++) {
        const at = (row * width + number * COLUMNS + column) * 4
        if (!isBandColour(band, [pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0])) return false
      }
    return true
  })
}
