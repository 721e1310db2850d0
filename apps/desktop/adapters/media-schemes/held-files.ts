import { openMedia, type MediaFile } from '#adapters/files/media-files.ts'

export interface HeldFilesOptions {
  /** The path of what really is played: the file or a copy of it. */
  readonly playable: (path: string) => Promise<string>
}

/** An open file and the path it was opened by, which says of what type it is. */
export interface PlayedFile extends MediaFile {
  readonly path: string
}

interface HeldFile {
  /** Nothing when it can't be opened: then it is asked for in the usual way, which says why. */
  readonly file: Promise<PlayedFile | undefined>
  players: number
}

/** Files that stay open while somebody plays them: he asks for them part by part, and they may be deleted meanwhile. */
export function createHeldFiles({ playable }: HeldFilesOptions) {
  const held = new Map<string, HeldFile>()

  async function open(location: string): Promise<PlayedFile | undefined> {
    try {
      const path = await playable(location)
      return { ...(await openMedia(path)), path }
    } catch {
      return undefined
    }
  }

  const close = ({ file }: HeldFile) => void file.then((opened) => opened?.close())

  return Object.freeze({
    hold(path: string): void {
      const entry = held.get(path) ?? { file: open(path), players: 0 }
      entry.players++
      held.set(path, entry)
    },
    letGo(path: string): void {
      const entry = held.get(path)
      if (!entry || --entry.players > 0) return
      held.delete(path)
      close(entry)
    },
    letAllGo(): void {
      for (const entry of held.values()) close(entry)
      held.clear()
    },
    /** The open file for one more reader, whose closing it survives. */
    async of(path: string): Promise<PlayedFile | undefined> {
      const file = await held.get(path)?.file
      return file && { ...file, close: () => undefined }
    },
  })
}

export type HeldFiles = ReturnType<typeof createHeldFiles>
