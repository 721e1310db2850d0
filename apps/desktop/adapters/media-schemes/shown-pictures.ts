import { lookAt, readMedia } from '#adapters/files/media-files.ts'
import { patiently } from '#application/core/patiently.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'

const MOST_BYTES = 64 * 1024 * 1024
/** A page has few connections, and films need some, too: a share that is gone must not keep them all. */
const MOST_PATIENT = 2

interface ShownPicture {
  readonly picture: Uint8Array
  /** A file that was written anew is another picture. */
  readonly version: string
}

/**
 * Pictures for pages. Those that were shown last are at hand when they go from stage to stage, also while their share is
 * silent.
 */
export function createShownPictures(read: (path: string) => Promise<Uint8Array> = readMedia, mostBytes = MOST_BYTES) {
  /** The last one shown is the last to go. */
  const known = new Map<string, ShownPicture>()
  const reading = new Map<string, Promise<Uint8Array>>()
  let bytes = 0

  function forget(path: string): void {
    bytes -= known.get(path)?.picture.length ?? 0
    known.delete(path)
  }

  function remember(path: string, shown: ShownPicture): void {
    forget(path)
    known.set(path, shown)
    bytes += shown.picture.length
    for (const oldest of known.keys()) {
      if (bytes <= mostBytes) return
      forget(oldest)
    }
  }

  /** A large one takes its time, and whoever presses a card often asks for what is being drawn ahead already. */
  function readOnce(path: string, version: string): Promise<Uint8Array> {
    const key = `${version} ${path}`
    const picture = reading.get(key) ?? read(path).finally(() => reading.delete(key))
    reading.set(key, picture)
    return picture
  }

  async function find(path: string): Promise<Uint8Array> {
    try {
      const { mtimeMs, size } = await lookAt(path)
      const version = `${mtimeMs} ${size}`
      const last = known.get(path)
      const shown = last?.version === version ? last : { picture: await readOnce(path, version), version }
      remember(path, shown)
      return shown.picture
    } catch (error) {
      const last = isFileSilence(error) && known.get(path)
      if (!last) throw error
      return last.picture
    }
  }

  let patient = 0

  /** Nobody asks again for a picture that did not come: a share gets its time to wake up. */
  return (path: string): Promise<Uint8Array> => {
    if (patient === MOST_PATIENT) return find(path)
    patient++
    return patiently(() => find(path)).finally(() => patient--)
  }
}
