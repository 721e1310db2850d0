import { createHash, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isText, ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'

/** Names the newest installer. Whoever publishes it signs it. */
export interface UpdateManifest {
  readonly schema: 1 | 2
  readonly version: string
  readonly fileName: string
  readonly size: number
  readonly sha256: string
  readonly publishedAt: string
}

const MOST_NOTES = 12
const LONGEST_NOTE = 240
const VERSION = /^\d+\.\d+\.\d+(?:[-+][\w.-]+)?$/
const DIGEST = /^[\da-f]{64}$/i
const BLOCK = 1024 * 1024

const textField = (manifest: unknown, name: string) => toText(ownField(manifest, name) ?? '')

export function signedReleaseNotes(manifest: unknown): readonly string[] {
  const notes = ownField(manifest, 'releaseNotes')
  return Array.isArray(notes) ? notes.slice(0, MOST_NOTES).map((note) => String(note).slice(0, LONGEST_NOTE)) : []
}

/** What the signature stands for: these members in this order and no others. */
export function canonicalPayload(manifest: unknown): Buffer {
  const schema = Number(ownField(manifest, 'schema'))
  const text = (name: string) => textField(manifest, name)
  const payload = {
    schema,
    product: text('product'),
    version: text('version'),
    minimumVersion: text('minimumVersion'),
    platform: text('platform'),
    arch: text('arch'),
    fileName: text('fileName'),
    size: Number(ownField(manifest, 'size') ?? Number.NaN),
    sha256: text('sha256').toLowerCase(),
    publishedAt: text('publishedAt'),
    ...(schema === 2 && { releaseNotes: signedReleaseNotes(manifest) }),
  }
  return Buffer.from(JSON.stringify(payload))
}

export async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const block of createReadStream(path, { highWaterMark: BLOCK })) hash.update(block as Buffer)
  return hash.digest('hex')
}

export const embeddedUpdatePublicKey = (appRoot: string): Promise<string> =>
  readFile(join(appRoot, 'assets/update/update-public-key.pem'), 'utf8')

function isSigned(manifest: unknown, publicKey: string): boolean {
  const signature = Buffer.from(textField(manifest, 'signature'), 'base64')
  return signature.length > 0 && verify(null, canonicalPayload(manifest), publicKey, signature)
}

/** Throws unless the publisher stands behind the manifest and, with a file, behind every byte of it. */
export async function verifyUpdateManifest(manifest: unknown, publicKey: string, filePath?: string): Promise<UpdateManifest> {
  const schema = Number(ownField(manifest, 'schema'))
  if (schema !== 1 && schema !== 2) throw new Error('Unsupported update manifest.')
  const version = ownField(manifest, 'version')
  if (!isText(version) || !VERSION.test(version)) throw new Error('Invalid update version.')
  if (ownField(manifest, 'platform') !== 'darwin' || ownField(manifest, 'arch') !== 'arm64')
    throw new Error('Обновление предназначено для другой платформы.')
  const sha256 = textField(manifest, 'sha256').toLowerCase()
  if (!DIGEST.test(sha256)) throw new Error('Invalid update digest.')
  if (!isSigned(manifest, publicKey)) throw new Error('Update manifest signature is invalid.')
  const size = Number(ownField(manifest, 'size')) || 0
  if (filePath !== undefined) {
    if ((await stat(filePath)).size !== size) throw new Error('Update size does not match manifest.')
    if ((await hashFile(filePath)) !== sha256) throw new Error('Update digest does not match manifest.')
  }
  const [fileName, publishedAt] = [textField(manifest, 'fileName'), textField(manifest, 'publishedAt')]
  return { schema, version, fileName, size, sha256, publishedAt }
}
