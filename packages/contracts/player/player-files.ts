/** So many chosen files and folders are looked at together. */
export const MOST_CHOSEN_PATHS = 1000

/** A part of what the operator chose to add. */
export type PlayerFileSelection =
  | { readonly kind: 'file'; readonly location: string }
  /** Only a folder that directly holds music, with its files in natural order. */
  | { readonly kind: 'folder'; readonly name: string; readonly location: string; readonly files: readonly string[] }
  | { readonly kind: 'error'; readonly location: string; readonly message: string }

export interface PlayerFileAvailability {
  readonly location: string
  readonly exists: boolean
}

/** A file's sound as it is drawn. */
export interface Waveform {
  /** The peaks of equal parts, each from 0 to 1. */
  readonly waveform: readonly number[]
  /** Seconds. */
  readonly duration: number
}
