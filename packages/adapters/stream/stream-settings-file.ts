import { mkdir, readFile, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isText, ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { normalizeStreamProfile, type StreamProfile } from '#contracts/stream/stream-profile.ts'
import { serverOf } from '#domain/bundle/take-over-destinations.ts'
import { replaceFile } from '../files/private-files.ts'

const MAX_BYTES = 1024 * 1024
const LONGEST_NAME = 128

/** A server as it is stored: its key is sealed by the operating system. */
export interface StoredStreamDestination {
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  readonly endpoint: string
  readonly secretEncrypted: string
  /** Where the key belongs, as long as another server stands in its place. */
  readonly secretServer?: string
}

export interface StoredStreamSettings {
  readonly profile: StreamProfile
  readonly destinations: readonly StoredStreamDestination[]
}

const FIRST: StoredStreamDestination = {
  id: 'destination-1',
  name: 'Площадка',
  enabled: false,
  endpoint: '',
  secretEncrypted: '',
}

/** Puts a list of servers into its normal form; an empty one gets a first row to fill in. */
export function normalizeStoredDestinations(list: readonly unknown[]): readonly StoredStreamDestination[] {
  const ids = new Set<string>()
  const destinations = list.map((entry, index) => {
    const id = toText(ownField(entry, 'id'))
    if (!/^[\w-]{1,100}$/.test(id) || ids.has(id)) throw new Error('STREAM_DESTINATION_ID_INVALID')
    ids.add(id)
    const secretEncrypted = ownField(entry, 'secretEncrypted') ?? ''
    if (!isText(secretEncrypted)) throw new Error('STREAM_SETTINGS_SECRET_FORMAT')
    const endpoint = toText(ownField(entry, 'endpoint')).trim()
    const secretServer = ownField(entry, 'secretServer')
    return {
      id,
      name: toText(ownField(entry, 'name')).trim().slice(0, LONGEST_NAME) || `Площадка ${index + 1}`,
      enabled: ownField(entry, 'enabled') === true,
      endpoint,
      secretEncrypted,
      ...(isText(secretServer) && secretServer !== serverOf(endpoint) && { secretServer }),
    }
  })
  return destinations.length > 0 ? destinations : [FIRST]
}

/** Earlier versions kept rows that nobody had filled in. */
const isFilledIn = (row: unknown) =>
  ownField(row, 'enabled') === true || [ownField(row, 'endpoint'), ownField(row, 'secretEncrypted')].some(Boolean)

function parse(text: string): StoredStreamSettings {
  const document: unknown = JSON.parse(text)
  const version = ownField(document, 'version')
  const rows = ownField(document, 'destinations')
  if ((version !== 1 && version !== 2) || !Array.isArray(rows)) throw new Error('Формат настроек трансляции не поддерживается.')
  return {
    profile: normalizeStreamProfile(ownField(document, 'profile')),
    destinations: normalizeStoredDestinations(version === 1 ? rows.filter(isFilledIn) : rows),
  }
}

async function readText(path: string): Promise<string | undefined> {
  try {
    if ((await stat(path)).size > MAX_BYTES) throw new Error('Файл настроек трансляции слишком большой.')
    return await readFile(path, 'utf8')
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return undefined
    const message = 'Не удалось прочитать настройки трансляции. Исходный файл сохранён.'
    throw codedError('STREAM_SETTINGS_READ_FAILED', message, { cause })
  }
}

/** What the file says, or how a studio begins that has none. A file that can't be read fails every use of it. */
export async function readStreamSettings(path: string): Promise<StoredStreamSettings> {
  const text = await readText(path)
  if (text === undefined) return { profile: normalizeStreamProfile(), destinations: [FIRST] }
  try {
    return parse(text)
  } catch (cause) {
    throw codedError('STREAM_SETTINGS_CORRUPT', 'Настройки трансляции повреждены. Исходный файл сохранён.', { cause })
  }
}

export async function writeStreamSettings(path: string, settings: StoredStreamSettings): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await replaceFile(path, JSON.stringify({ version: 2, ...settings }))
}
