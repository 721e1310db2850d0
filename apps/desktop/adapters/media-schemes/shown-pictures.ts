import { readMedia } from '#adapters/files/media-files.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'

const MOST_BYTES = 64 * 1024 * 1024

/** Reads pictures for pages. While their share is silent, those that were read last still go from stage to stage. */
export function createShownPictures(mostBytes = MOST_BYTES) {
  /** The last one read is the last to go. */
  const known = new Map<string, Buffer>()
  let bytes = 0

  function forget(path: string): void {
    bytes -= known.get(path)?.length ?? 0
    known.delete(path)
  }

  function remember(path: string, picture: Buffer): void {
    forget(path)
    known.set(path, picture)
    bytes += picture.length
    for (const oldest of known.keys()) {
      if (bytes <= mostBytes) return
      forget(oldest)
    }
  }

  return async (path: string): Promise<Buffer> => {
    try {
      const picture = await readMedia(path)
      remember(path, picture)
      return picture
    } catch (error) {
      const picture = isFileSilence(error) && known.get(path)
      if (!picture) throw error
      return picture
    }
  }
}
