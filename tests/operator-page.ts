import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { findChromium } from '#platform/browser/chromium.ts'
import { LONGEST_WAIT } from './studio.ts'

const ADDRESS = 'http://operator.localhost/'
/** As the studio sends them: without them the page's threads can't share memory. */
const headers = { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' }
const TYPES: Readonly<Record<string, string>> = { html: 'text/html', css: 'text/css', js: 'text/javascript' }

/**
 * The studio's own page in a real browser, run by the given script in place of its main one, with no studio behind it.
 * `sounding`: it plays on the devices of the sound server.
 */
export async function openOperatorPage(script: string, { sounding = false } = {}) {
  const root = process.cwd()
  const bundle = await build({
    stdin: { contents: script, resolveDir: root, loader: 'ts' },
    bundle: true,
    write: false,
    format: 'esm',
    target: 'chrome140',
  })
  const browser = await chromium.launch({
    executablePath: findChromium(),
    chromiumSandbox: process.getuid?.() !== 0,
    ...(sounding && { ignoreDefaultArgs: ['--mute-audio'], args: ['--autoplay-policy=no-user-gesture-required'] }),
  })
  const page = await browser.newPage({
    viewport: { width: 1920, height: 1080 },
    // Some of the scripts load sound from where the page itself never would.
    bypassCSP: true,
    // Without it devices have no names and can't be chosen.
    ...(sounding && { permissions: ['microphone'] }),
  })
  page.setDefaultTimeout(LONGEST_WAIT)
  await page.route(`${ADDRESS}**`, async (route) => {
    const name = new URL(route.request().url()).pathname.slice(1) || 'index.html'
    const contentType = TYPES[name.split('.').at(-1) ?? ''] ?? 'application/octet-stream'
    if (name === 'bridge.js') return route.fulfill({ body: '', contentType, headers })
    if (name === 'main.js') return route.fulfill({ body: bundle.outputFiles[0]?.text ?? '', contentType, headers })
    const body = await readFile(join(root, 'build/pages/operator', name)).catch(() => null)
    return body ? route.fulfill({ body, contentType, headers }) : route.fulfill({ status: 404 })
  })
  await page.goto(ADDRESS)
  return { page, dispose: () => browser.close() }
}
