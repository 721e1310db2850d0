/*
 * Tries the secret storage twice: with a started keyring, where a sealed text must outlive the
 * storage that sealed it, and with a secret-tool that always fails. Changed environment variables
 * and opened helpers are undone after each test.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { openKeyring } from '../tests/keyring.ts'
import { openSecretStorage } from './secrets.ts'

/**
 * `which` exits with an error for a program it can't find; execFileSync then throws, and that
 * means no.
 */
const has = (program: string) => {
  try {
    return execFileSync('which', [program]).length > 0
  } catch {
    return false
  }
}

const closers: (() => unknown)[] = []
afterEach(() => {
  vi.unstubAllEnvs()
  for (const close of closers.splice(0)) close()
})

it.runIf(has('secret-tool') && has('gnome-keyring-daemon'))('opens after a restart what it sealed', async () => {
  const { environment, close } = await openKeyring()
  closers.push(close)
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', environment.DBUS_SESSION_BUS_ADDRESS)
  const first = openSecretStorage().secrets
  expect(await first.available()).toBe(true)
  const sealed = await first.encrypt('live_ключ')
  expect(Buffer.from(sealed).includes('live_')).toBe(false)

  // A new storage holds no key yet, so it has to fetch the one that the first left in the keyring.
  const second = openSecretStorage().secrets
  expect(await second.decrypt(sealed)).toBe('live_ключ')
  // The last byte belongs to the encrypted text, behind format, nonce and tag. One flipped bit no
  // longer fits the tag, and decryption throws.
  sealed[sealed.length - 1]! ^= 1
  await expect(second.decrypt(sealed)).rejects.toThrow()
})

it('asks the desktop only when there is a secret, and pretends nothing without a keyring', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-keyring-'))
  closers.push(() => rmSync(folder, { recursive: true, force: true }))
  // Notes its first argument in `asked` and fails, so the file's presence tells whether the
  // keyring was asked.
  writeFileSync(join(folder, 'secret-tool'), `#!/bin/sh\necho "$1" >> ${folder}/asked\nexit 1\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  const { secrets } = openSecretStorage()
  // Leaves a call made too early the time to write its trace.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(readdirSync(folder)).not.toContain('asked')
  expect(await secrets.available()).toBe(false)
  await expect(secrets.encrypt('key')).rejects.toThrow('no secure storage')
  expect(readdirSync(folder)).toContain('asked')
})
