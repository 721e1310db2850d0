// Builds what the studio runs from: the main process, its worker scripts, every page. Only sources, no downloads.
import { build } from 'esbuild'
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cp, mkdir, readFile, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const desktop = join(root, 'apps/desktop')
const out = join(root, 'build')

/** Page kind to its folder in apps/desktop. */
const PAGES = {
  operator: 'renderer',
  output: 'output',
  compositor: 'compositor',
  encoder: 'encoder',
  pdf: 'pdf',
  dialog: 'dialog',
  browser: 'browser',
}

/** What pages load from libraries while they run. */
const PAGE_FILES = {
  pdf: ['build/pdf.worker.mjs', 'cmaps', 'standard_fonts', 'wasm', 'iccs'].map((name) => join('pdfjs-dist', name)),
}

/** What is built lies here until all of it is there: a studio that runs takes its next page and its next worker from the last build. */
const unfinished = (part) => join(out, `${part}.unfinished`)

const common = { bundle: true, sourcemap: true, logLevel: 'warning', define: { 'process.env.NODE_ENV': '"production"' } }

/** The translations, for whoever shows texts. Each language is read when somebody asks for it. */
const locales = join(desktop, 'localization/locales')

async function scriptsBelow(folder, ending) {
  if (!existsSync(folder)) return []
  const entries = await readdir(folder, { recursive: true })
  return entries.filter((name) => name.endsWith(ending)).map((name) => join(folder, name))
}

async function buildMain() {
  // The entry, and beside it every script that runs in a process or thread of its own.
  const entryPoints = [
    ...['main/entry.ts', 'main/managed-browser.ts'].map((file) => join(desktop, file)).filter(existsSync),
    ...(await scriptsBelow(join(desktop, 'main'), '-worker.ts')),
  ]
  if (entryPoints.length === 0) return
  await build({
    ...common,
    entryPoints,
    outdir: unfinished('main'),
    entryNames: '[name]',
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    external: ['*.node'],
  })
  await cp(locales, join(unfinished('main'), 'locales'), { recursive: true })
  for (const script of await scriptsBelow(join(root, 'packages/adapters/presentation'), '.py'))
    await cp(script, join(unfinished('main'), basename(script)))
}

/** Joins the page's fragments into its frame; an id that stands twice would make controllers find the wrong element. */
async function assemblePage(folder, name = 'index.html') {
  let html = await readFile(join(folder, name), 'utf8')
  for (;;) {
    const names = [...html.matchAll(/<!-- include ([\w./-]+) -->/g)].map((match) => match[1])
    if (names.length === 0) break
    for (const name of names) {
      const fragment = await readFile(join(folder, name), 'utf8')
      html = html.replace(`<!-- include ${name} -->`, () => fragment.trimEnd())
    }
  }
  const seen = new Set()
  for (const [, id] of html.matchAll(/\sid="([^"]+)"/g)) {
    if (seen.has(id)) throw new Error(`${folder}: the id "${id}" stands twice in the page`)
    seen.add(id)
  }
  return html
}

async function buildPage(kind, name) {
  const folder = join(desktop, name)
  if (!existsSync(join(folder, 'index.html'))) return
  const target = join(unfinished('pages'), kind)
  await mkdir(target, { recursive: true })
  const scripts = ['main.ts', 'styles.css'].map((file) => join(folder, file)).filter(existsSync)
  const bridge = join(desktop, 'preload', `${kind}-bridge.ts`)
  const workers = [
    // The bridge's own: they carry sound and pictures between the page, worker processes and native code.
    ...(existsSync(bridge) ? await scriptsBelow(join(root, 'platform'), '-worker.ts') : []),
    ...(await scriptsBelow(folder, '-worker.ts')),
    ...(await scriptsBelow(folder, '-processor.ts')),
  ]
  const html = await assemblePage(folder)
  // Whatever the page runs, its bridge to the main process stands first.
  const bridged = existsSync(bridge)
    ? html.replace('<head>', '<head>\n    <script type="module" src="bridge.js"></script>')
    : html
  await writeFile(join(target, 'index.html'), bridged)
  // A page may bring a gallery of its controls, for those who build on them.
  if (existsSync(join(folder, 'gallery.html')))
    await writeFile(join(target, 'gallery.html'), await assemblePage(folder, 'gallery.html'))
  await build({
    ...common,
    entryPoints: [...scripts, ...workers, ...(existsSync(bridge) ? [{ in: bridge, out: 'bridge' }] : [])].map((entry) =>
      typeof entry === 'string'
        ? {
            in: entry,
            out: entry
              .split('/')
              .pop()
              .replace(/\.\w+$/, ''),
          }
        : entry,
    ),
    outdir: target,
    platform: 'browser',
    format: 'esm',
    target: 'chrome120',
    loader: { '.woff2': 'file', '.svg': 'file', '.png': 'file' },
    assetNames: 'assets/[name]',
  })
  for (const file of PAGE_FILES[kind] ?? [])
    await cp(join(root, 'node_modules', file), join(target, basename(file)), { recursive: true })
  if (kind === 'operator' || kind === 'browser') await cp(locales, join(target, 'locales'), { recursive: true })
  if (existsSync(join(folder, 'assets'))) await cp(join(folder, 'assets'), join(target, 'assets'), { recursive: true })
}

/** The installer of the virtual microphone for video calls, with the manifest it is checked against. */
async function packConferenceDevice() {
  const folder = join(root, 'native/conference-device')
  const device = await readFile(join(folder, 'devices.pa'))
  const uid = /source_name=(\S+)/.exec(device.toString())?.[1]
  const sha256 = createHash('sha256').update(device).digest('hex')
  await mkdir(join(folder, 'build'), { recursive: true })
  await writeFile(join(folder, 'build/LYRStudioAudio.pkg'), device)
  const manifest = { format: 1, uid, sha256, developmentOnly: false }
  await writeFile(join(folder, 'build/package-manifest.json'), JSON.stringify(manifest))
}

/** Fonts for slides. Those that are made stay, as this takes some seconds. */
export async function makeLetters() {
  const order = [join(root, 'tools/letters/make-letters.mjs'), join(out, 'letters')]
  // Without them slides are shown, too, in letters that are less like their own.
  await promisify(execFile)(process.execPath, order).catch((error) => console.warn(error.message))
}

export async function buildStudio() {
  const parts = ['main', 'pages']
  for (const part of parts) await rm(unfinished(part), { recursive: true, force: true })
  const pages = Object.entries(PAGES).map(([kind, name]) => buildPage(kind, name))
  await Promise.all([buildMain(), packConferenceDevice(), ...pages])
  for (const part of parts) {
    await rm(join(out, part), { recursive: true, force: true })
    await rename(unfinished(part), join(out, part))
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await Promise.all([makeLetters(), buildStudio()])
