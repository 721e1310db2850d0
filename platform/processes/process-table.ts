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

/** Ends browsers that still work in this folder although the run that started them is over. */
export function endProcessesOf(profileFolder: string): void {
  for (const id of processIds()) {
    if (!read(`/proc/${id}/cmdline`).split('\0').includes(`--user-data-dir=${profileFolder}`)) continue
    try {
      process.kill(Number(id), 'SIGKILL')
    } catch {
      // It ended by itself.
    }
  }
}
