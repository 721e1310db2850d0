import { mkdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isOneOf, isRecord, type PlainRecord } from '#contracts/core/shape.ts'
import { PREFERENCE_NAMES, type PreferenceName } from '#contracts/preferences/preference-names.ts'
import { replaceFile } from '../files/private-files.ts'

const MAX_BYTES = 4 * 1024 * 1024
const isPreferenceName = isOneOf(PREFERENCE_NAMES)

export const desktopPreferenceDirectory = (userData: string): string => join(userData, 'lyr-profiles')

/** One settings document for each name. A file that can't be read is never written over: it may hold a show's whole set-up. */
export function createPreferenceStore({ directory }: { readonly directory: string }) {
  /** Names whose file has been read, or found absent. */
  const known = new Set<PreferenceName>()
  /** Names whose file could not be read; until the next start they stay so, even when somebody repairs the file. */
  const damaged = new Set<PreferenceName>()
  const queues = new Map<PreferenceName, SerialQueue>()

  const fileOf = (name: PreferenceName) => join(directory, `${name}.v1.json`)

  function requireName(name: string): PreferenceName {
    if (isPreferenceName(name)) return name
    throw codedError('PREFERENCE_NAME_INVALID', 'Неизвестный профиль настроек.')
  }

  async function read(name: string): Promise<PlainRecord | null> {
    const document = requireName(name)
    try {
      const value = await load(fileOf(document), document)
      known.add(document)
      return value
    } catch (error) {
      if (errorCode(error) === 'ENOENT') {
        known.add(document)
        return null
      }
      damaged.add(document)
      const message = `Не удалось прочитать профиль «${document}». Исходный файл сохранён.`
      throw codedError('PREFERENCE_READ_FAILED', message, { cause: error })
    }
  }

  async function write(name: string, value: unknown): Promise<{ readonly saved: true }> {
    const document = requireName(name)
    // Written out at once, so that what the caller changes afterwards does not reach the file.
    const text = `${JSON.stringify({ version: 1, name: document, value })}\n`
    if (Buffer.byteLength(text) > MAX_BYTES) throw codedError('PREFERENCE_TOO_LARGE', 'Профиль настроек слишком большой.')
    if (!text.startsWith(`{"version":1,"name":"${document}","value":{`)) throw new TypeError('Нужен объект настроек.')

    return queueOf(document).run(async () => {
      if (!known.has(document) && !damaged.has(document)) await read(document)
      if (damaged.has(document)) throw codedError('PREFERENCE_RECOVERY_REQUIRED', 'Повреждённый профиль не будет перезаписан.')
      await mkdir(directory, { recursive: true })
      await replaceFile(fileOf(document), text)
      return { saved: true }
    })
  }

  function queueOf(name: PreferenceName): SerialQueue {
    const queue = queues.get(name) ?? createSerialQueue()
    queues.set(name, queue)
    return queue
  }

  /** Waits for every write given so far. Never fails: whoever wrote hears of a failure. */
  async function flush(): Promise<void> {
    await Promise.all([...queues.values()].map((queue) => queue.whenIdle()))
  }

  return Object.freeze({ read, write, flush })
}

export type PreferenceStore = ReturnType<typeof createPreferenceStore>

async function load(path: string, name: PreferenceName): Promise<PlainRecord> {
  if ((await stat(path)).size > MAX_BYTES) throw new Error('Профиль слишком большой.')
  const document: unknown = JSON.parse(await readFile(path, 'utf8'))
  if (!isRecord(document) || document['version'] !== 1 || document['name'] !== name || !isRecord(document['value']))
    throw new Error('Формат профиля не поддерживается.')
  return document['value']
}
