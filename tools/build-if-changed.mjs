// Builds only when a source differs from the last build: the studio must open at once when nothing changed.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { markDone, requireOwn, root } from './setup.mjs'

const SOURCES = [
  ...['apps', 'packages', 'platform', 'assets', 'tools', 'native', 'node_modules/.studio-stamp'],
  // The letters of slides are made of these, which may come later.
  ...[
    'opentype/noto/NotoSansCJK-Regular.ttc',
    'opentype/urw-base35/C059-Roman.otf',
    'truetype/crosextra/Carlito-Regular.ttf',
    'truetype/dejavu/DejaVuSans.ttf',
    'truetype/lato/Lato-Light.ttf',
    'truetype/liberation/LiberationSans-Regular.ttf',
    'truetype/noto/NotoSans-Regular.ttf',
  ].map((name) => `/usr/share/fonts/${name}`),
]

function* filesBelow(path) {
  if (!existsSync(path)) return
  if (!statSync(path).isDirectory()) return yield path
  for (const entry of readdirSync(path, { withFileTypes: true })) {
    const child = join(path, entry.name)
    if (!entry.isDirectory()) yield child
    // What a build leaves beside its sources is no source.
    else if (entry.name !== 'build') yield* filesBelow(child)
  }
}

function fingerprint() {
  const hash = createHash('sha256')
  for (const source of SOURCES)
    for (const file of filesBelow(resolve(root, source))) {
      if (file.endsWith('.test.ts')) continue
      const { mtimeMs, size } = statSync(file)
      hash.update(`${file}\0${mtimeMs}\0${size}\n`)
    }
  return hash.digest('hex')
}

export async function buildIfChanged() {
  const stampFile = join(root, 'build/.stamp')
  const now = fingerprint()
  if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === now) return
  requireOwn(join(root, 'build/main'))
  console.log('Building the studio')
  // A build that is broken off must not pass for the one before it.
  rmSync(stampFile, { force: true })
  const { buildStudio, makeLetters } = await import('./build.mjs')
  // They are made while the compiler is at work.
  const letters = makeLetters()
  await buildStudio()
  const { buildNative } = await import('./build-native.mjs')
  buildNative()
  await letters
  markDone(stampFile, now)
}
