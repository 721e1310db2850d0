import { isText } from './shape.ts'

/** "#" and six hexadecimal digits. */
export function isColour(value: unknown): value is string {
  return isText(value) && /^#[0-9a-f]{6}$/i.test(value)
}
