/** A text as it is, a number or a flag written out, anything else as the empty text. */
export function toText(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' || typeof value === 'boolean' ? String(value) : ''
}
