import { readFileSync, readdirSync } from 'node:fs'

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    // The process ended meanwhile.
    return ''
  }
}

const processIds = () => readdirSync('/proc').filter((name) => /^\d+$/.test(name))

/** The parent's id stands behind the name, which may itself hold spaces and brackets. */
const parentOf = (id: string) => Number(read(`/proc/${id}/stat`).split(') ').at(-1)?.split(' ')[1])

/** This process and everything that it and its children started. */
export function processFamily(): readonly number[] {
  const parents = processIds().map((id) => [Number(id), parentOf(id)] as const)
  const family = [process.pid]
  // The list grows while it is read: children bring their own.
  for (const member of family) family.push(...parents.filter(([, parent]) => parent === member).map(([id]) => id))
  return family
}

/** Of these processes, ends those that were started with this argument. */
export function endProcessesOf(processes: readonly number[], argument: string): void {
  for (const id of processes) if (read(`/proc/${id}/cmdline`).split('\0').join(' ').split(' ').includes(argument)) end(id)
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
    const command = read(`/proc/${id}/cmdline`).replaceAll('\0', ' ')
    if (`${command} `.includes(` ${argument} `)) end(id)
  }
}
