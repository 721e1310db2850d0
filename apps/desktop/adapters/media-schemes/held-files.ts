import { openMedia, type MediaFile } from '#adapters/files/media-files.ts'

export interface HeldFilesOptions {
  /** The path of what really is played: the file or a copy of it. */
  readonly playable: (path: string) => Promise<string>
}

/** Files that stay open while somebody plays them: he asks for them part by part, and they may be deleted meanwhile. */
export function createHeldFiles({ playable }: HeldFilesOptions) {
  const held = new Map<string, Promise<MediaFile | undefined>>()

  function letGo(path: string): void {
    void held.get(path)?.then((file) => file?.close())
    held.delete(path)
  }

  return Object.freeze({
    hold(path: string): void {
      // One that can't be opened now is asked for in the usual way, which says why.
      if (!held.has(path))
        held.set(
          path,
          playable(path)
            .then(openMedia)
            .catch(() => undefined),
        )
    },
    letGo,
    letAllGo: (): void => [...held.keys()].forEach(letGo),
    /** The open file for one more reader, whose closing it survives. */
    async of(path: string): Promise<MediaFile | undefined> {
      const file = await held.get(path)
      return file && { ...file, close: () => undefined }
    },
  })
}

export type HeldFiles = ReturnType<typeof createHeldFiles>
