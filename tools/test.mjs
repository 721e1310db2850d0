// npm test: everything that must hold before a change lands. `npm test -- unit` runs one of the steps.
import { spawn } from 'node:child_process'
import { closeSync, mkdirSync, openSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { root, setUp } from './setup.mjs'

const endTurn = setUp({ tests: true })
const { buildIfChanged } = await import('./build-if-changed.mjs')
await buildIfChanged()
endTurn()

const reports = join(root, 'build/test-reports')
rmSync(reports, { recursive: true, force: true })
mkdirSync(reports, { recursive: true })

const vitest = (step, files = []) => [
  'vitest',
  'run',
  '--passWithNoTests',
  // A step may have more than one project.
  `--project=${step}*`,
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${join(reports, `${step}.json`)}`,
  ...files,
]

/** Of the studio's tests those with films, sound, decks, recordings and pages of the web, which other programs play or draw. */
const OUTSIDE = ['films', 'film-sound', 'sound-devices', 'decks', 'live-decks', 'recording', 'browsers']

/** Steps of one group run side by side; what measures time or needs the machine for itself runs alone. */
const GROUPS = [
  {
    types: ['tsc', '--noEmit'],
    lint: ['oxlint', '--type-aware'],
    format: ['prettier', '--check', '--log-level=warn', '.'],
    texts: ['node', 'tools/texts.mjs'],
  },
  { unit: vitest('unit') },
  { native: vitest('native') },
  { studio: vitest('studio') },
  // Part of the one before, for a look at another system.
  {
    outside: vitest(
      'studio',
      OUTSIDE.map((name) => `tests/${name}.test.ts`),
    ),
  },
]

function runStep(name, [tool, ...args]) {
  return new Promise((resolve) => {
    const started = performance.now()
    const program = tool === 'node' ? process.execPath : join(root, 'node_modules/.bin', tool)
    // A long step can be followed in its file.
    const report = join(reports, `${name}.txt`)
    const output = openSync(report, 'w')
    const child = spawn(program, args, { cwd: root, stdio: ['ignore', output, output] })
    closeSync(output)
    child.on('close', (code) => {
      const seconds = ((performance.now() - started) / 1000).toFixed(1)
      console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`)
      if (code !== 0) console.log(readFileSync(report, 'utf8'))
      resolve(code === 0)
    })
  })
}

const known = GROUPS.flatMap(Object.keys)
const asked = process.argv.slice(2)
const wanted = asked.length > 0 ? asked : known.filter((name) => name !== 'outside')
const unknown = wanted.filter((name) => !known.includes(name))
let ok = unknown.length === 0
if (!ok) console.error(`There is no step "${unknown.join('", "')}". The steps are: ${known.join(', ')}.`)
for (const group of GROUPS) {
  const steps = Object.entries(group).filter(([name]) => wanted.includes(name))
  const results = await Promise.all(steps.map(([name, command]) => runStep(name, command)))
  ok &&= results.every(Boolean)
}

let passed = 0
let failed = 0
let skipped = 0
for (const project of ['unit', 'native', 'studio']) {
  try {
    const report = JSON.parse(readFileSync(join(reports, `${project}.json`), 'utf8'))
    passed += report.numPassedTests
    failed += report.numFailedTests
    skipped += report.numPendingTests
  } catch {
    // That step was not asked for, or its failure was printed above.
  }
}
console.log(`${passed} passed, ${failed} failed, ${skipped} skipped`)
process.exit(ok ? 0 : 1)
