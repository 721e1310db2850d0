import { stat as statWithCallback, type Stats } from 'node:fs'
import { constants, open, realpath } from 'node:fs/promises'
import { promisify } from 'node:util'
import { errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { fileExtension, MATERIAL_EXTENSIONS } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { withinReach } from './within-reach.ts'

/** So much a slow share hands over in time. */
const PART_BYTES = 256 * 1024

/** Asked of every file of a project at each save: the promises' own `stat` costs four times as much. */
const stat = promisify(statWithCallback)

export const lookAt = (path: string): Promise<Stats> => withinReach(path, () => stat(path))

/** Disks and shares have folders that only the system may open, like "lost+found": whoever looks through a whole one goes on. */
export function passOverClosed(error: unknown): void {
  if (errorCode(ownField(error, 'cause') ?? error) !== 'EACCES') throw error
}

/** What computers keep on a disk beside its owner's files: what he has deleted, and a Mac's notes on each of them. */
export const isLeftover = (name: string) => /^(\._.*|\.Trash(es|-\d+)?|\$RECYCLE\.BIN)$/i.test(name)

const MEDIA = new Set<string>([...MATERIAL_EXTENSIONS, 'tif', 'tiff'])
const isNamedLikeMedia = (path: string) => MEDIA.has(fileExtension(path))

/**
 * Whether a file may be copied into what others get. A project or set from elsewhere can name any file of this machine, also by
 * a link that is called like a picture.
 */
export const isMedium = async (path: string): Promise<boolean> =>
  isNamedLikeMedia(path) && isNamedLikeMedia(await withinReach(path, () => realpath(path)))

/** Opens the file: shares remember for a while what a look at one gave, whether they still answer or not. */
export const assertReadable = async (path: string): Promise<void> => (await openMedia(path)).close()

/** An open file of media, wherever it lies. */
export interface MediaFile {
  stat(): Promise<Stats>
  /** Fills the buffer from this place on, and answers how far: less than the whole only at the end of the file. */
  read(buffer: Uint8Array, position: number): Promise<number>
  /** Nobody has to wait for that: where nobody answers now, it happens as soon as somebody does. */
  close(): void
}

export async function openMedia(path: string): Promise<MediaFile> {
  const file = await withinReach(
    path,
    () => open(path, constants.O_RDONLY | constants.O_NONBLOCK),
    (late) => late.close(),
  )
  const end = (): Promise<unknown> =>
    withinReach(path, () => file.close()).catch((error: unknown) => isFileSilence(error) && error.heard.then(end))

  return {
    stat: () => withinReach(path, () => file.stat()),
    async read(buffer, position) {
      let length = 0
      while (length < buffer.length) {
        const part = Math.min(PART_BYTES, buffer.length - length)
        const { bytesRead } = await withinReach(path, () => file.read(buffer, length, part, position + length))
        if (bytesRead === 0) break
        length += bytesRead
      }
      return length
    },
    close: () => void end(),
  }
}

export async function readMedia(path: string): Promise<Buffer> {
  const file = await openMedia(path)
  try {
    const content = Buffer.allocUnsafe((await file.stat()).size)
    return content.subarray(0, await file.read(content, 0))
  } finally {
    file.close()
  }
}
