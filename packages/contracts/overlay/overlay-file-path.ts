import { isText, ownField } from '../core/shape.ts'

/** Where the file of an overlay was last found, in whatever form its source is given; empty when it names none. */
export function overlayFilePath(overlay: unknown): string {
  const source = ownField(overlay, 'source')
  const path = isText(source) ? source : ownField(source, 'lastKnownPath')
  return isText(path) ? path : ''
}
