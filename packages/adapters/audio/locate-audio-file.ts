import { resolve } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import { lookAt } from '../files/media-files.ts'

/** Answers the whole path of a file that is there. */
export async function locateAudioFile(path: string): Promise<string> {
  const location = resolve(path)
  if ((await lookAt(location)).isFile()) return location
  throw codedError('AUDIO_SOURCE_MISSING', 'AUDIO-файл не найден.')
}
