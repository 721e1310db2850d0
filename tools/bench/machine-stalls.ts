import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** Milliseconds of the wall clock. */
export interface Stall {
  readonly from: number
  readonly to: number
}

const LEAST_MS = 8

/** Naps two milliseconds at a time before everything else on its core, and tells when a nap took longer. */
const WATCHER = `
const { writeSync } = require('node:fs')
const nap = new Int32Array(new SharedArrayBuffer(4))
const now = () => performance.timeOrigin + performance.now()
for (let last = now(); ; ) {
  Atomics.wait(nap, 0, 0, 2)
  const time = now()
  if (time - last > ${LEAST_MS}) writeSync(1, last + ' ' + time + '\\n')
  last = now()
}`

/** The cores that this process may use. */
function ownCores(): readonly number[] {
  const list = /^Cpus_allowed_list:\s*(.+)$/m.exec(readFileSync('/proc/self/status', 'utf8'))?.[1] ?? ''
  return list.split(',').flatMap((range) => {
    const [first = 0, last = first] = range.split('-').map(Number)
    return Array.from({ length: last - first + 1 }, (_, index) => first + index)
  })
}

/**
 * Notes when a core did nothing at all for a while, not even what goes before everything else: a virtual machine whose host is
 * busy does that, and no program on it can help it. Needs the right to such a priority.
 */
export function watchMachine() {
  const stalls: Stall[] = []
  const watchers = ownCores().map((core) => {
    const watcher = spawn('chrt', ['-f', '90', 'taskset', '-c', String(core), process.execPath, '-e', WATCHER], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    watcher.stdout.on('data', (text: Buffer) => {
      for (const line of text.toString().trim().split('\n')) {
        const [from = 0, to = 0] = line.split(' ').map(Number)
        stalls.push({ from, to })
      }
    })
    return watcher
  })
  return {
    stalls: stalls as readonly Stall[],
    /** False where nobody may watch: then nothing is known of such moments. */
    isWatching: () => watchers.every(({ exitCode }) => exitCode === null),
    end: () => watchers.forEach((watcher) => watcher.kill('SIGKILL')),
  }
}
