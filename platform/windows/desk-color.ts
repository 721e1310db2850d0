/** What stands wherever a page has not painted yet. */
export const DESK_COLOR = '#1e1e1e'

/** `#rrggbb`; everything else is black. */
export function parseColor(text: string) {
  const [r = 0, g = 0, b = 0] = (/^#(..)(..)(..)$/.exec(text) ?? []).slice(1).map((part) => Number.parseInt(part, 16))
  return { r, g, b, a: 1 }
}
