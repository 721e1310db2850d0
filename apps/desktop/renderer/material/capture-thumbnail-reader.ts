/** Delivers pictures of a live source until it is stopped. */
export type CaptureThumbnailReader = (source: CaptureThumbnailSource, onThumbnail: (url: string) => void) => () => void

export interface CaptureThumbnailSource {
  readonly id: string
  readonly kind?: unknown
  readonly materialId?: string
  readonly [field: string]: unknown
}

const readers = new WeakMap<Document, CaptureThumbnailReader>()

/** The page has one reader at most: whoever owns the live captures. */
export function installCaptureThumbnailReader(document: Document, reader: CaptureThumbnailReader): () => void {
  readers.set(document, reader)
  return () => {
    if (readers.get(document) === reader) readers.delete(document)
  }
}

export function readCaptureThumbnails(
  document: Document,
  source: CaptureThumbnailSource,
  onThumbnail: (url: string) => void,
): () => void {
  return readers.get(document)?.(source, onThumbnail) ?? (() => {})
}
