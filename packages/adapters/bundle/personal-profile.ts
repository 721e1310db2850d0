import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { errorCode } from '#contracts/core/coded-error.ts'
import { isOneOf, isRecord, isText, ownField } from '#contracts/core/shape.ts'

export const PERSONAL_DOCUMENTS = ['midi', 'sampler', 'player'] as const
export type PersonalDocument = (typeof PERSONAL_DOCUMENTS)[number]
const isPersonalDocument = isOneOf(PERSONAL_DOCUMENTS)
const MEDIA_FILE = /^[0-9a-f]{64}\.[a-z0-9]+$/i

/** Settings that a build brings: every document and every media file has been checked. */
export interface PersonalProfile {
  readonly documents: Readonly<Record<string, unknown>>
  /** Digest of each media file by its name. */
  readonly media: ReadonlyMap<string, string>
}

/** How the entries of a document name a media file, and what they say once the user has it. */
interface MediaRule {
  readonly entriesOf: (value: unknown) => readonly unknown[]
  readonly key: string
  readonly isRequired: boolean
  readonly missing: string
  readonly ready: object
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

const MEDIA_RULES: Partial<Record<PersonalDocument, MediaRule>> = {
  sampler: {
    entriesOf: (value) => listOf(ownField(value, 'banks')).flatMap((bank) => Object.values(ownField(bank, 'slots') ?? {})),
    key: 'sampleFile',
    isRequired: false,
    missing: 'PERSONAL_SAMPLE_MISSING',
    ready: { status: 'ready' },
  },
  player: {
    entriesOf: (value) => listOf(ownField(value, 'tracks')),
    key: 'mediaFile',
    isRequired: true,
    missing: 'PERSONAL_PLAYER_MEDIA_MISSING',
    ready: { status: 'unloaded', available: true },
  },
}

/** Reads what lies in the folder, if anything does. */
export async function readPersonalProfile(folder: string): Promise<PersonalProfile | undefined> {
  const text = await readFile(join(folder, 'profile.json'), 'utf8').catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
  })
  if (text === undefined) return undefined
  const manifest: unknown = JSON.parse(text)
  const documents = ownField(manifest, 'profiles')
  const entries = ownField(manifest, 'media')
  if (ownField(manifest, 'version') !== 1 || !isRecord(documents) || !Array.isArray(entries))
    throw new Error('PERSONAL_PROFILE_INVALID')
  const media = await checkMedia(entries, join(folder, 'media'))
  for (const [name, document] of Object.entries(documents)) checkDocument(name, document, media)
  return { documents, media }
}

async function checkMedia(entries: readonly unknown[], folder: string): Promise<ReadonlyMap<string, string>> {
  const media = new Map<string, string>()
  for (const entry of entries) {
    const file = ownField(entry, 'file')
    if (!isText(file) || !MEDIA_FILE.test(file) || media.has(file)) throw new Error('PERSONAL_MEDIA_PATH_INVALID')
    const digest = await digestOf(join(folder, file))
    if (digest !== ownField(entry, 'sha256')) throw new Error('PERSONAL_MEDIA_HASH_MISMATCH')
    media.set(file, digest)
  }
  return media
}

export async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

function checkDocument(name: string, document: unknown, media: ReadonlyMap<string, string>): void {
  const value = ownField(document, 'value')
  if (!isPersonalDocument(name) || ownField(document, 'version') !== 1 || ownField(document, 'name') !== name || !value)
    throw new Error('PERSONAL_PROFILE_INVALID')
  const rule = MEDIA_RULES[name]
  if (!rule) return
  for (const entry of rule.entriesOf(value)) {
    const file = ownField(entry, rule.key)
    const isKnown = file ? isText(file) && media.has(file) : !rule.isRequired
    if (!isKnown || (rule.isRequired && ownField(entry, 'location'))) throw new Error(rule.missing)
  }
}

/** The document with its media where `placeMedia` puts them. */
export async function withMediaInPlace(
  name: PersonalDocument,
  document: unknown,
  placeMedia: (file: string) => Promise<string>,
): Promise<unknown> {
  const copy = structuredClone(document)
  const rule = MEDIA_RULES[name]
  if (!rule) return copy
  for (const entry of rule.entriesOf(ownField(copy, 'value'))) {
    const file = ownField(entry, rule.key)
    if (!isRecord(entry) || !isText(file) || file === '') continue
    delete entry[rule.key]
    Object.assign(entry, rule.ready, { location: await placeMedia(file) })
  }
  return copy
}
