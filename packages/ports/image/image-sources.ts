/** A picture file that was checked and can be shown. Nothing of it stays in memory but its thumbnail. */
export interface PreparedImage {
  /** As shown: a photo taken upright is higher than wide. */
  readonly width: number
  readonly height: number
  /** The ending of the file, in lower case. */
  readonly format: string
  readonly bytes: number
  /** Changes with the file's size, time or place. */
  readonly fingerprint: string
  /** A PNG data address. */
  readonly thumbnailUrl: string
  /** The file that pages read: the picture itself, or its converted copy. */
  readonly runtimeLocation: string
  /** The picture's file lies somewhere else now. */
  relocate(location: string): void
  /** Whether somebody has saved its file anew since. */
  isOutdated(): Promise<boolean>
  /** Fails when that file has gone meanwhile. */
  assertAvailable(): Promise<void>
  /** Removes the converted copy, if there is one. May be called twice. */
  dispose(): Promise<void>
}

export interface ImageSource {
  prepare(location: string): Promise<PreparedImage>
}

export interface ImageFolderItem {
  readonly name: string
  readonly location: string
  /** Within the folder. */
  readonly relativePath: string
}

export interface ImageFolderListing {
  readonly location: string
  readonly name: string
  /** In the order they are shown. */
  readonly items: readonly ImageFolderItem[]
}

export interface ImageFolderSource {
  /** All pictures of a folder, or exactly the chosen ones. */
  list(location: string, options?: { readonly itemPaths?: readonly string[] | null }): Promise<ImageFolderListing>
}
