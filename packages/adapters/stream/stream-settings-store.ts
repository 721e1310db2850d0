import { createSerialQueue } from '#application/core/serial-queue.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { toText } from '#contracts/core/to-text.ts'
import { normalizeStreamDestinations, type StreamDestination } from '#contracts/stream/stream-destinations.ts'
import { normalizeStreamProfile, type StreamProfile } from '#contracts/stream/stream-profile.ts'
import {
  normalizeStoredDestinations,
  readStreamSettings,
  writeStreamSettings,
  type StoredStreamDestination,
} from './stream-settings-file.ts'

export interface StreamSettingsStoreOptions {
  /** The operating system's keeper of keys. */
  readonly secrets: {
    available(): Promise<boolean>
    encrypt(text: string): Promise<Uint8Array>
    decrypt(sealed: Uint8Array): Promise<string>
  }
  readonly filePath: string
}

/** What everybody may know: whether there is a key, never the key. */
export interface StreamSettingsState {
  readonly profile: StreamProfile
  readonly destinations: readonly (Omit<StoredStreamDestination, 'secretEncrypted' | 'secretServer'> & {
    readonly endpointConfigured: boolean
    readonly secretConfigured: boolean
  })[]
}

export interface StreamDestinationChange {
  readonly id: string
  readonly name?: string
  readonly enabled?: boolean
  readonly endpoint?: string
  /** Absent, the stored key stays; empty, it is deleted. */
  readonly secret?: string
  /** The stored key belongs there, and must not go to the server that comes in its place. */
  readonly secretServer?: string
}

export interface StreamSettingsChange {
  readonly profile?: object | null
  readonly destinations?: readonly StreamDestinationChange[]
  /** The given servers are all there are; otherwise those not named stay as they are. */
  readonly replaceDestinations?: boolean
}

/** A server with its key in the clear: for the stream's own output, nobody else. */
export interface ResolvedStreamDestination extends StreamDestination {
  readonly target: string
}

/** Twitch lists its servers with a place for the key, and ffmpeg knows "rtmp" in small letters only. */
const serverAddress = (endpoint: string) =>
  endpoint.replace(/(?:\/(?:\{stream_key\})?)+$/, '').replace(/^\w+/, (scheme) => scheme.toLowerCase())

/** The stream's profile and its servers. Their keys leave it for the stream alone. */
export function createSafeStreamSettingsStore({ secrets, filePath }: StreamSettingsStoreOptions) {
  // Sealing a key may have to ask the operator: a save that comes meanwhile builds on this one.
  const saves = createSerialQueue()

  async function requireSecrets() {
    if (await secrets.available()) return secrets
    throw new Error('STREAM_SECURE_STORAGE_UNAVAILABLE')
  }

  async function seal(secret: string): Promise<string> {
    if (secret === '') return ''
    return Buffer.from(await (await requireSecrets()).encrypt(secret)).toString('base64')
  }

  async function unseal(sealed: string): Promise<string> {
    if (sealed === '') return ''
    const keeper = await requireSecrets()
    try {
      return await keeper.decrypt(Buffer.from(sealed, 'base64'))
    } catch (cause) {
      const message = 'Не удалось открыть сохранённый ключ трансляции. Исходный файл сохранён.'
      throw codedError('STREAM_SECRET_UNREADABLE', message, { cause })
    }
  }

  async function publicState(): Promise<StreamSettingsState> {
    const { profile, destinations } = await readStreamSettings(filePath)
    const known = destinations.map(({ secretEncrypted, secretServer, ...row }) => {
      const secretConfigured = secretEncrypted !== '' && secretServer === undefined
      return Object.freeze({ ...row, endpointConfigured: row.endpoint !== '', secretConfigured })
    })
    return Object.freeze({ profile, destinations: Object.freeze(known) })
  }

  async function changed(row: StoredStreamDestination | undefined, next: StreamDestinationChange) {
    const { id, name = row?.name, enabled = row?.enabled, endpoint = row?.endpoint, secret } = next
    const change = { id, name, enabled, endpoint }
    if (secret !== undefined) return { ...change, secretEncrypted: await seal(toText(secret).trim()) }
    return { ...change, secretEncrypted: row?.secretEncrypted, secretServer: next.secretServer ?? row?.secretServer }
  }

  async function write({
    profile,
    destinations: given,
    replaceDestinations,
  }: StreamSettingsChange): Promise<StreamSettingsState> {
    const stored = await readStreamSettings(filePath)
    const storedRow = (id: string) => stored.destinations.find((row) => row.id === id)
    const kept = stored.destinations.map(({ id }) => given?.find((row) => row.id === id) ?? { id })
    const added = (given ?? []).filter(({ id }) => !storedRow(id))
    const rows: unknown[] = []
    for (const next of given && replaceDestinations ? given : [...kept, ...added])
      rows.push(await changed(storedRow(next.id), next))
    await writeStreamSettings(filePath, {
      profile: normalizeStreamProfile({ ...stored.profile, ...profile }),
      destinations: normalizeStoredDestinations(rows),
    })
    return publicState()
  }

  /** What a stream needs to start. One enabled server without its address or key fails all of them. */
  async function resolve() {
    const { profile, destinations } = await readStreamSettings(filePath)
    const resolved: ResolvedStreamDestination[] = []
    for (const { id, name, enabled, endpoint: typed, secretEncrypted, secretServer } of destinations) {
      if (!enabled) continue
      const endpoint = serverAddress(typed)
      const secret = secretServer === undefined ? await unseal(secretEncrypted) : ''
      if (endpoint === '' || secret === '') throw new Error('STREAM_DESTINATION_CREDENTIALS_REQUIRED')
      const target = `${endpoint}/${secret.replace(/^\/+/, '')}`
      const named = normalizeStreamDestinations([{ id, name, enabled, endpoint, secretRef: `secure:${id}` }])
      resolved.push(...named.map((destination) => Object.freeze({ ...destination, target })))
    }
    return Object.freeze({ profile, destinations: Object.freeze(resolved) })
  }

  return Object.freeze({ publicState, save: (change: StreamSettingsChange) => saves.run(() => write(change)), resolve })
}

export type StreamSettingsStore = ReturnType<typeof createSafeStreamSettingsStore>
