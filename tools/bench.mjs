// npm run bench: one table of the figures the studio is held to. `npm run bench -- link` runs one file's rows.
import { copyFileSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { root, setUp } from './setup.mjs'

const endTurn = setUp({ tests: true })
const { buildIfChanged } = await import('./build-if-changed.mjs')
await buildIfChanged()
endTurn()
const { build } = await import('esbuild')

const folder = join(root, 'tools/bench')
const wanted = process.argv.slice(2)
const files = readdirSync(folder).filter(
  (name) => name.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((word) => name.startsWith(word))),
)
const outdir = join(root, 'build/bench')
mkdirSync(outdir, { recursive: true })
await build({
  entryPoints: files.map((name) => join(folder, name)),
  outdir,
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
  external: ['*.node'],
  outExtension: { '.js': '.mjs' },
  logLevel: 'warning',
})
// Looked for beside whoever starts an office.
const main = join(root, 'build/main')
for (const name of readdirSync(main)) if (name.endsWith('.py')) copyFileSync(join(main, name), join(outdir, name))

/** Whether a value reaches a goal like "< 50". */
function reaches(value, goal) {
  const [sign, limit] = goal.split(' ')
  if (sign === '>=') return value >= Number(limit)
  return sign === '<' ? value < Number(limit) : value <= Number(limit)
}

const line = (name, value, unit, goal) => console.log(`${name.padEnd(84)} ${value.padStart(8)} ${unit.padEnd(10)} ${goal}`)
line('what', 'measured', 'unit', 'goal')
for (const name of files) {
  const { rows } = await import(pathToFileURL(join(outdir, name.replace(/\.ts$/, '.mjs'))))
  for (const { name, value, unit, goal } of await rows())
    line(name, String(Number(value.toPrecision(4))), unit, goal ? `${goal}${reaches(value, goal) ? '' : ', missed'}` : '')
}
process.exit(0)
