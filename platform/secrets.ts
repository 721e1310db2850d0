import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { SecureStrings } from './shell.ts'

const ATTRIBUTES = ['application', 'lyr-studio']
const FORMAT = 1
const NONCE = 12
const TAG = 16

export interface SecretStorage {
  readonly secrets: SecureStrings
  dispose(): void
}

/**
 * Seals texts with a key that lies in the desktop's own keyring, where only this user's session can read it. The keyring
 * may ask the operator to unlock or to create it, so it is left alone until there is something to seal or to open.
 */
export function openSecretStorage(): SecretStorage {
  const ended = new AbortController()
  let finding: Promise<Buffer | undefined> | undefined

  /** Nothing where there is no keyring, or where the operator kept it locked; the next need asks again. */
  async function askForKey(): Promise<Buffer | undefined> {
    finding ??= findKey(ended.signal).catch(() => undefined)
    const key = await finding
    if (!key) finding = undefined
    return key
  }

  async function requireKey(): Promise<Buffer> {
    const key = await askForKey()
    if (!key) throw new Error('The desktop offers no secure storage.')
    return key
  }

  const secrets: SecureStrings = Object.freeze({
    available: async () => (await askForKey()) !== undefined,
    async encrypt(text: string) {
      const nonce = randomBytes(NONCE)
      const cipher = createCipheriv('aes-256-gcm', await requireKey(), nonce)
      const sealed = [cipher.update(text, 'utf8'), cipher.final()]
      return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), ...sealed])
    },
    async decrypt(sealed: Uint8Array) {
      const bytes = Buffer.from(sealed)
      if (bytes[0] !== FORMAT || bytes.length < 1 + NONCE + TAG) throw new Error('This is no sealed text.')
      const decipher = createDecipheriv('aes-256-gcm', await requireKey(), bytes.subarray(1, 1 + NONCE))
      decipher.setAuthTag(bytes.subarray(1 + NONCE, 1 + NONCE + TAG))
      return Buffer.concat([decipher.update(bytes.subarray(1 + NONCE + TAG)), decipher.final()]).toString('utf8')
    },
  })
  return { secrets, dispose: () => ended.abort() }
}

async function findKey(signal: AbortSignal): Promise<Buffer | undefined> {
  const known = await readItem(signal)
  if (known !== undefined) return known.key
  await secretTool(['store', '--label=ЛИР Darave', ...ATTRIBUTES], signal, randomBytes(32).toString('base64'))
  return (await readItem(signal))?.key
}

/** The keyring's entry, if there is one. A locked one has no key: it must not be replaced, or all that it sealed is lost. */
async function readItem(signal: AbortSignal): Promise<{ readonly key: Buffer | undefined } | undefined> {
  const listing = await secretTool(['search', '--unlock', ...ATTRIBUTES], signal)
  if (listing.trim() === '') return undefined
  const secret = /^secret = (.+)$/m.exec(listing)?.[1]
  const key = secret === undefined ? undefined : Buffer.from(secret, 'base64')
  return { key: key?.length === 32 ? key : undefined }
}

function secretTool(args: readonly string[], signal: AbortSignal, input = ''): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = execFile('secret-tool', args, { signal }, (error, output) => {
      if (error) reject(error)
      else resolve(output)
    })
    // It may end before it has read anything; its exit says why.
    child.stdin?.on('error', () => undefined)
    child.stdin?.end(input)
  })
}
