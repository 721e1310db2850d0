import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withTemporaryFolder } from '#adapters/files/temporary-folder.ts'
import { compareVersions } from './compare-versions.ts'
import { fetchSecurely } from './fetch-securely.ts'
import { createStudioUpdateController } from './studio-update-controller.ts'
import { canonicalPayload } from './update-manifest.ts'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const INSTALLER = Buffer.from('the new studio')
let answer: (request: IncomingMessage, response: ServerResponse) => void
let address: string
let close: () => void

beforeAll(async () => {
  await withTemporaryFolder('tls-', async (folder) => {
    const [key, cert] = ['key.pem', 'cert.pem'].map((name) => join(folder, name)) as [string, string]
    const wish = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost', '-keyout', key, '-out', cert]
    execFileSync('openssl', wish, { stdio: 'ignore' })
    const server = createServer({ key: await readFile(key), cert: await readFile(cert) }, (...both) => answer(...both))
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    address = `https://127.0.0.1:${(server.address() as AddressInfo).port}/downloads/latest-mac-v2.json`
    close = () => {
      server.close()
      server.closeAllConnections()
    }
  })
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0')
})
afterAll(() => {
  vi.unstubAllEnvs()
  close()
})

function publish(change: object = {}) {
  const manifest = {
    schema: 2,
    product: 'studio',
    version: '2.1.0',
    minimumVersion: '2.0.0',
    platform: 'darwin',
    arch: 'arm64',
    fileName: 'a/b/studio.dmg',
    size: INSTALLER.length,
    sha256: createHash('sha256').update(INSTALLER).digest('hex').toUpperCase(),
    publishedAt: 'today',
    releaseNotes: Array.from({ length: 15 }, (_, index) => `${index}`.padEnd(300, '.')),
    ...change,
  }
  return { ...manifest, signature: sign(null, canonicalPayload(manifest), privateKey).toString('base64') }
}

const withController = (test: (controller: ReturnType<typeof createStudioUpdateController>, folder: string) => Promise<void>) =>
  withTemporaryFolder('update-', (userData) =>
    test(
      createStudioUpdateController({
        version: '2.0.0',
        packaged: true,
        userData,
        openPath: async () => {},
        feedUrl: address,
        readPublicKey: async () => publicKey.export({ type: 'spki', format: 'pem' }).toString(),
      }),
      join(userData, 'updates'),
    ),
  )

function serve(manifest: object, installer: Buffer = INSTALLER): void {
  answer = ({ url = '' }, response) => {
    if (url === '/old') response.writeHead(302, { location: '/downloads/latest-mac-v2.json' }).end()
    else if (url.endsWith('.json')) response.end(JSON.stringify(manifest))
    else if (url === '/downloads/studio.dmg') response.end(installer)
    else response.writeHead(404).end()
  }
}

test('a signed installer is offered, brought beside the feed and opened', () =>
  withController(async (controller, folder) => {
    serve(publish())
    const found = await controller.check()
    expect(found).toMatchObject({ available: true, version: '2.1.0' })
    expect('releaseNotes' in found && found.releaseNotes).toHaveLength(12)
    const seen: number[] = []
    expect(await controller.download(({ received }) => seen.push(received))).toMatchObject({ path: join(folder, 'studio.dmg') })
    expect([await readdir(folder), seen.at(-1)]).toEqual([['studio.dmg'], INSTALLER.length])
    await controller.openInstaller()
  }))

test.each([
  ['one changed byte', Buffer.from('the new Studio'), 'Update digest does not match manifest.'],
  ['more than was signed', Buffer.alloc(1_000_000), 'Update size does not match manifest.'],
])('an installer with %s is refused and leaves nothing', (_name, installer, message) =>
  withController(async (controller, folder) => {
    serve(publish(), installer)
    await controller.check()
    await expect(controller.download()).rejects.toThrow(message)
    expect(await readdir(folder)).toEqual([])
    await expect(controller.openInstaller()).rejects.toThrow('update_not_downloaded')
  }),
)

test.each<[string, () => void, string]>([
  ['a changed manifest', () => serve({ ...publish(), version: '9.0.0' }), 'Update manifest signature is invalid.'],
  ['another platform', () => serve(publish({ platform: 'linux' })), 'Обновление предназначено для другой платформы.'],
  ['a failing server', () => (answer = (_, response) => response.writeHead(500).end()), 'update_http_500'],
  [
    'an endless feed',
    () =>
      (answer = (_, response) => {
        const write = () => response.write(Buffer.alloc(200_000), (error) => error || write())
        write()
      }),
    'update_feed_too_large',
  ],
])('%s is refused', (_name, publishIt, message) =>
  withController(async (controller) => {
    publishIt()
    await expect(controller.check()).rejects.toThrow(message)
    await expect(controller.download()).rejects.toThrow('update_not_checked')
  }),
)

test('no feed is no failure', () =>
  withController(async (controller) => {
    answer = (_, response) => response.writeHead(404).end()
    expect(await controller.check()).toMatchObject({ available: false, feedUnavailable: true })
  }))

test.each([
  ['2.0.0', '2.0.0-private.20261129.1', 1],
  ['1.10.0', '1.9.9', 1],
  ['1.0.0-alpha.10', '1.0.0-alpha.9', 1],
  ['1.0.0-alpha', '1.0.0-alpha.1', -1],
  ['1.0.0-beta', '1.0.0-1', 1],
  ['1.0.0+5', '1.0.0', 0],
  ['01.0.0', '1.0.0', 0],
  ['1.0.99999999999999999999999', '1.0.99999999999999999999998', 1],
])('%s against %s', (a, b, expected) => {
  expect([compareVersions(a, b), compareVersions(b, a)]).toEqual([expected, 0 - expected])
})

test('a download that falls silent says so', async () => {
  answer = (_request, response) => void response.writeHead(200).write('begun')
  const idle = { milliseconds: 300, error: () => new Error('silent') }
  const response = await fetchSecurely(new URL(address), { idle })
  await expect(response.toArray()).rejects.toThrow('silent')
})
