import { errorCode } from '../core/coded-error.ts'

export const FILE_SILENCE = 'FILE_PLACE_SILENT'

/** A disk or a share gives no answer about its files. They may well be there. */
export interface FileSilence extends Error {
  readonly since: number
  /** Settles when the place answers again. */
  readonly heard: Promise<void>
}

export const isFileSilence = (error: unknown): error is FileSilence => errorCode(error) === FILE_SILENCE
