import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isOneOf } from '#contracts/core/shape.ts'

export const isRecordingContainer = isOneOf(['mkv', 'mp4'])
export type RecordingContainer = 'mkv' | 'mp4'

const SPOOL_END = '.part.mkv'
const SPOOL_NAME = /^\.(ЛИР-Запись-\d{4}-\d{2}-\d{2}T\d{2}-\d{2}-\d{2}-\d{3}Z-\d+-[0-9a-f]{8})\.part\.mkv$/u

/** A recording's own name, unlike every other one. */
export function newRecordingName(recordedAt: Date, generation: number): string {
  const moment = recordedAt.toISOString().replaceAll(/[:.]/g, '-')
  return `ЛИР-Запись-${moment}-${generation}-${randomUUID().slice(0, 8)}`
}

/** The files of one recording, all in its folder. What begins with a dot is hidden until it is whole. */
export const recordingPaths = (folder: string, name: string, container: RecordingContainer) => ({
  /** Written while the show runs. */
  spool: join(folder, `.${name}${SPOOL_END}`),
  finalizing: join(folder, `.${name}.finalizing.${container}`),
  output: join(folder, `${name}.${container}`),
})

/** The recording that a spool belongs to; undefined for every other file. */
export const recordingOfSpool = (fileName: string): string | undefined => SPOOL_NAME.exec(fileName)?.[1]
