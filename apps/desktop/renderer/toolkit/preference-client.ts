import { codedError } from '#contracts/core/coded-error.ts'
import { PAGE_PREFERENCES, type PreferenceName } from '#contracts/preferences/preference-names.ts'

export interface PreferenceClientOptions {
  readonly port: {
    read(name: PreferenceName): Promise<unknown>
    write(name: PreferenceName, value: unknown): Promise<unknown>
  }
  /** The page's local storage, where earlier versions kept some of the documents. */
  readonly storage?: Pick<Storage, 'getItem'> | null
  readonly onError: (error: unknown, name: PreferenceName) => void
}

const EARLIER_KEYS: Partial<Record<PreferenceName, string>> = {
  player: 'lyr2.player.v1',
  sampler: 'lyr-studio-2.sampler-profile.v1',
  midi: 'lyr-studio-2.midi-profile.v1',
  output: 'lyr-studio-2.output-settings.v1',
}

const isPresent = (value: unknown) => value !== null && value !== undefined

/**
 * The settings documents as the operator page sees them: all read before the first controller is built, then at hand without
 * waiting. Each document has one write on its way at most; values set meanwhile go together into the next one.
 */
export async function createPreferenceClient({ port, storage, onError }: PreferenceClientOptions) {
  const cached = new Map<PreferenceName, unknown>()
  const pending = new Map<PreferenceName, unknown>()
  const writers = new Map<PreferenceName, Promise<void>>()
  const errors = new Map<PreferenceName, unknown>()
  /** Documents that could not be read: they may hold a show's whole set-up, so nothing is written over them. */
  const unreadable = new Set<PreferenceName>()

  function report(name: PreferenceName, error: unknown): void {
    errors.set(name, error)
    try {
      onError(error, name)
    } catch {
      // Who fails to hear of an error must not turn it into another one.
    }
  }

  async function attempt(name: PreferenceName): Promise<void> {
    const value = pending.get(name)
    pending.delete(name)
    try {
      await port.write(name, value)
      errors.delete(name)
    } catch (error) {
      report(name, error)
    }
  }

  /** Goes on while there are newer values, also after one that failed. */
  async function write(name: PreferenceName): Promise<void> {
    do await attempt(name)
    while (pending.has(name))
    writers.delete(name)
  }

  /** Takes effect at once; the promise, if something is to be written, settles with the writing and never fails. */
  function set(name: PreferenceName, value: unknown): Promise<void> | undefined {
    if (unreadable.has(name)) {
      report(name, codedError('PREFERENCE_RECOVERY_REQUIRED', 'Повреждённый профиль оставлен без изменений.'))
      return undefined
    }
    const copy = structuredClone(value)
    const unchanged = cached.has(name) && JSON.stringify(cached.get(name)) === JSON.stringify(copy)
    if (unchanged && !errors.has(name)) return writers.get(name)
    cached.set(name, copy)
    pending.set(name, copy)
    const writer = writers.get(name) ?? write(name)
    writers.set(name, writer)
    return writer
  }

  const get = (name: PreferenceName): unknown => structuredClone(cached.get(name) ?? null)

  /** Like `set`, but fails when the value could not be stored. */
  async function persist(name: PreferenceName, value: unknown): Promise<void> {
    await set(name, value)
    if (errors.has(name)) throw errors.get(name)
  }

  async function flush(): Promise<void> {
    while (writers.size > 0) await Promise.all(writers.values())
    if (errors.size > 0) throw new AggregateError([...errors.values()], 'Не все настройки удалось сохранить.')
  }

  async function readFresh(name: PreferenceName): Promise<unknown> {
    await flush()
    const value = await port.read(name)
    if (isPresent(value)) cached.set(name, structuredClone(value))
    return get(name)
  }

  function takeOver(name: PreferenceName): void {
    const key = EARLIER_KEYS[name]
    if (!key || !storage) return
    try {
      const value: unknown = JSON.parse(storage.getItem(key) ?? 'null')
      if (typeof value === 'object' && value !== null && !Array.isArray(value)) void set(name, value)
    } catch (error) {
      report(name, error)
    }
  }

  async function load(name: PreferenceName): Promise<void> {
    try {
      const value = await port.read(name)
      if (isPresent(value)) cached.set(name, structuredClone(value))
      else takeOver(name)
    } catch (error) {
      unreadable.add(name)
      report(name, error)
    }
  }

  await Promise.all(PAGE_PREFERENCES.map(load))
  return Object.freeze({ get, set, persist, flush, readFresh })
}

export type PreferenceClient = Awaited<ReturnType<typeof createPreferenceClient>>
