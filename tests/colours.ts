import type { Page } from 'playwright-core'

/** In percent of an element's sides. */
export type Place = readonly [x: number, y: number]

export const RED = '255,0,0'
export const BLUE = '0,0,255'
export const BLACK = '0,0,0'

/** What is drawn at places of an element, whoever draws it. */
export async function coloursOf(page: Page, selector: string, places: readonly Place[]): Promise<readonly string[]> {
  const shot = await page.locator(selector).screenshot()
  return page.evaluate(
    async ([data, all]) => {
      const bitmap = await createImageBitmap(new Blob([Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0))]))
      const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')
      context?.drawImage(bitmap, 0, 0)
      return all.map(([x, y]) => {
        const left = Math.round((x / 100) * (bitmap.width - 1))
        const top = Math.round((y / 100) * (bitmap.height - 1))
        const colour = [...(context?.getImageData(left, top, 1, 1).data.slice(0, 3) ?? [])]
        // Compressed pictures miss pure colours by a hair.
        return colour.map((part) => (part < 4 ? 0 : part > 251 ? 255 : part)).join()
      })
    },
    [shot.toString('base64'), places] as const,
  )
}

/** A colour in the short form of style sheets: films and some devices don't keep it to the last bit. */
export const roughly = (colour: string): string =>
  (colour.match(/../g) ?? []).map((part) => Math.round(parseInt(part, 16) / 17).toString(16)).join('')
