import { mkdir, readFile, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isText, ownField } from '#contracts/core/shape.ts'
import type { RecordConfiguration } from '#contracts/record/record-output-snapshot.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import { replaceFile } from '../files/private-files.ts'

const MAX_BYTES = 1024 * 1024

export interface RecordSettingsStoreOptions {
  readonly filePath: string
  /** Where recordings go as long as nobody has chosen another folder. */
  readonly defaultDirectory: string
}

export interface RecordSettingsChange {
  readonly directory?: string
  readonly profile?: object
}

interface StoredRecordSettings extends RecordConfiguration {
  /** Folders that may still hold unfinished recordings. */
  readonly pastDirectories: readonly string[]
}

const isFolder = (value: unknown): value is string => isText(value) && value.trim() !== ''

async function readText(path: string): Promise<string | undefined> {
  try {
    if ((await stat(path)).size > MAX_BYTES) throw codedError('RECORD_SETTINGS_CORRUPT', 'Файл настроек записи слишком большой.')
    return await readFile(path, 'utf8')
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return undefined
    const message = 'Не удалось прочитать настройки записи. Исходный файл сохранён.'
    throw codedError('RECORD_SETTINGS_READ_FAILED', message, { cause })
  }
}

function parse(text: string): StoredRecordSettings {
  const document: unknown = JSON.parse(text)
  const directory = ownField(document, 'directory')
  if (ownField(document, 'version') !== 1 || !isFolder(directory)) throw new Error('Формат настроек записи не поддерживается.')
  const past = ownField(document, 'pastDirectories')
  return {
    directory,
    profile: normalizeRecordProfile(ownField(document, 'profile')),
    pastDirectories: Array.isArray(past) ? past.filter(isFolder) : [],
  }
}

/** The operator's folder and profile for recordings. A file that can't be read fails every use of it and stays as it is. */
export function createRecordSettingsStore({ filePath, defaultDirectory }: RecordSettingsStoreOptions) {
  const saves = createSerialQueue()

  async function load(): Promise<StoredRecordSettings> {
    const text = await readText(filePath)
    if (text === undefined) return { directory: defaultDirectory, profile: normalizeRecordProfile(), pastDirectories: [] }
    try {
      return parse(text)
    } catch (cause) {
      throw codedError('RECORD_SETTINGS_CORRUPT', 'Настройки записи повреждены. Исходный файл сохранён.', { cause })
    }
  }

  const settingsOf = ({ directory, profile }: RecordConfiguration): RecordConfiguration => Object.freeze({ directory, profile })

  async function write(change: RecordSettingsChange): Promise<RecordConfiguration> {
    const stored = await load()
    const directory = change.directory?.trim() || stored.directory
    const profile = normalizeRecordProfile({ ...stored.profile, ...change.profile })
    const known = new Set([stored.directory, ...stored.pastDirectories])
    known.delete(directory)
    await mkdir(dirname(filePath), { recursive: true })
    await replaceFile(filePath, JSON.stringify({ version: 1, directory, profile, pastDirectories: [...known] }))
    return settingsOf({ directory, profile })
  }

  return Object.freeze({
    read: async () => settingsOf(await load()),
    save: (change: RecordSettingsChange) => saves.run(() => write(change)),
    /** Every folder that recordings ever went to. */
    async recoveryDirectories(): Promise<readonly string[]> {
      const { directory, pastDirectories } = await load()
      return [...new Set([directory, ...pastDirectories])].filter(isFolder)
    },
  })
}

export type RecordSettingsStore = ReturnType<typeof createRecordSettingsStore>
