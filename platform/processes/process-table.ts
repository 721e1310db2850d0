import { readFileSync, readdirSync } from 'node:fs'

/** Nothing when there is no such file. */
export function readNow(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

const processIds = () => readdirSync('/proc').filter((name) => /^\d+$/.test(name))

/** The parent's id stands behind the name, which may itself hold spaces and brackets. */
const parentOf = (id: string) => Number(readNow(`/proc/${id}/stat`).split(') ').at(-1)?.split(' ')[1])

/** Who started each process. That never changes, and a machine has hundreds of them: only new ones are read. */
let starters: ReadonlyMap<string, number> = new Map()

/** This process and everything that it and its children started. */
export function processFamily(): readonly number[] {
  starters = new Map(processIds().map((id) => [id, starters.get(id) ?? parentOf(id)]))
  const parents = Array.from(starters, ([id, parent]) => [Number(id), parent] as const)
  const family = [process.pid]
  // The list grows while it is read: children bring their own.
  for (const member of family) family.push(...parents.filter(([, parent]) => parent === member).map(([id]) => id))
  return family
}

/** Of these processes, ends those that were started with this argument. */
export function endProcessesOf(processes: readonly number[], argument: string): void {
  for (const id of processes) if (readNow(`/proc/${id}/cmdline`).split('\0').join(' ').split(' ').includes(argument)) end(id)
}

function end(id: number | string): void {
  try {
    process.kill(Number(id), 'SIGKILL')
  } catch {
    // It ended by itself.
  }
}

/** Ends what a killed run left behind, known by one of its arguments. The browser joins all of its own with spaces. */
export function endProcessesWith(argument: string): void {
  for (const id of processIds()) {
    const command = readNow(`/proc/${id}/cmdline`).replaceAll('\0', ' ')
    if (`${command} `.includes(` ${argument} `)) end(id)
  }
}
