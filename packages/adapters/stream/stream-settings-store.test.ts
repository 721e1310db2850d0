import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { assertStreamSecretStorePort } from '#ports/core/port-checks.ts'
import { createSafeStreamSettingsStore } from './stream-settings-store.ts'

let folder = ''
let hasKeyring = true
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stream-'))
  hasKeyring = true
})
afterEach(() => rm(folder, { recursive: true }))

const file = () => join(folder, 'stream-settings.v1.json')
const turned = (bytes: Uint8Array) => Buffer.from(bytes).map((byte) => byte ^ 255)
const open = () =>
  assertStreamSecretStorePort(
    createSafeStreamSettingsStore({
      filePath: file(),
      secrets: {
        available: async () => hasKeyring,
        encrypt: async (text) => turned(Buffer.from(text)),
        decrypt: async (sealed) => Buffer.from(turned(sealed)).toString(),
      },
    }),
  )
const write = (document: object) => writeFile(file(), JSON.stringify({ version: 2, ...document }))

test('a key goes in, is told to nobody, and comes out for the stream only', async () => {
  const store = open()
  expect((await store.publicState()).destinations).toEqual([
    { id: 'destination-1', name: 'Площадка', enabled: false, endpoint: '', endpointConfigured: false, secretConfigured: false },
  ])
  const endpoint = ' Rtmp://live.example/app//{stream_key}/ '
  await store.save({ destinations: [{ id: 'destination-1', enabled: true, endpoint, secret: ' /key-1 ' }] })
  const both = await store.save({ profile: { fps: 60 }, destinations: [{ id: 'b', name: ' ' }] })
  expect(both).toMatchObject({
    profile: { fps: 60, width: 1920 },
    destinations: [{ secretConfigured: true }, { name: 'Площадка 2' }],
  })
  expect(JSON.stringify(both) + (await readFile(file(), 'utf8'))).not.toContain('key-1')
  expect((await stat(file())).mode & 0o777).toBe(0o600)
  expect((await open().resolve()).destinations).toEqual([
    {
      id: 'destination-1',
      name: 'Площадка',
      enabled: true,
      endpoint: 'rtmp://live.example/app',
      secretRef: 'secure:destination-1',
      target: 'rtmp://live.example/app/key-1',
    },
  ])
  await store.save({ destinations: [{ id: 'destination-1', secret: '' }] })
  await expect(store.resolve()).rejects.toThrow('STREAM_DESTINATION_CREDENTIALS_REQUIRED')
  expect((await store.save({ destinations: [], replaceDestinations: true })).destinations).toMatchObject([
    { id: 'destination-1', enabled: false },
  ])
})

test('a key that another server must not get waits until its own is back', async () => {
  const store = open()
  const [own, other] = ['rtmp://own.example/app', 'rtmp://other.example/app']
  const put = async (change: object) =>
    (await store.save({ destinations: [{ id: 'a', enabled: true, ...change }] })).destinations[1]
  await put({ endpoint: own, secret: 'key' })
  expect(await put({ endpoint: other, secretServer: 'rtmp://own.example' })).toMatchObject({ secretConfigured: false })
  await expect(store.resolve()).rejects.toThrow('STREAM_DESTINATION_CREDENTIALS_REQUIRED')
  expect(await put({ endpoint: own })).toMatchObject({ secretConfigured: true })
  // Whoever types another address himself takes his key along.
  await put({ endpoint: other })
  expect((await store.resolve()).destinations).toMatchObject([{ target: `${other}/key` }])
})

test('two saves at once both count', async () => {
  const store = open()
  await Promise.all(['a', 'b'].map((id) => store.save({ destinations: [{ id, secret: id }] })))
  expect((await store.publicState()).destinations.map(({ id }) => id)).toEqual(['destination-1', 'a', 'b'])
})

test('rows of the first version that nobody filled in are left out', async () => {
  const rows = [
    { id: 'a', enabled: false },
    { id: 'b', endpoint: 'rtmp://b' },
  ]
  await write({ version: 1, destinations: rows })
  expect((await open().publicState()).destinations.map(({ id }) => id)).toEqual(['b'])
})

test.each([
  ['STREAM_SETTINGS_CORRUPT', JSON.stringify({ version: 3, destinations: [] })],
  ['STREAM_SETTINGS_CORRUPT', JSON.stringify({ version: 2, destinations: [{ id: 'a b' }] })],
  ['STREAM_SETTINGS_READ_FAILED', ' '.repeat(1024 * 1024 + 1)],
])('%s: a file that can not be used is never written over', async (code, text) => {
  await writeFile(file(), text)
  await expect(open().save({ profile: {} })).rejects.toMatchObject({ code })
  expect(await readFile(file(), 'utf8')).toBe(text)
})

test('without a keyring no key is stored, and what is wrong changes nothing', async () => {
  hasKeyring = false
  await expect(open().save({ destinations: [{ id: 'a', secret: 'k' }] })).rejects.toThrow('STREAM_SECURE_STORAGE_UNAVAILABLE')
  await expect(open().save({ destinations: [{ id: 'a.b' }] })).rejects.toThrow('STREAM_DESTINATION_ID_INVALID')
  await expect(stat(file())).rejects.toThrow('ENOENT')
})
