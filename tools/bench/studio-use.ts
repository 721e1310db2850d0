import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { runFolder } from '#native/load-component.ts'

const TICKS = 100

/** The fields of a process from its parent on; nothing when it has ended. */
function fieldsOf(id: number | string): readonly number[] {
  try {
    return readFileSync(`/proc/${id}/stat`, 'utf8')
      .replace(/^.*\) \S /, '')
      .split(' ')
      .map(Number)
  } catch {
    return []
  }
}

/** A process and all that it started, whatever they call themselves. */
export function processesUnder(root: number): readonly number[] {
  const parents = new Map<number, number>()
  for (const name of readdirSync('/proc')) {
    const [parent] = /^\d+$/.test(name) ? fieldsOf(name) : []
    if (parent !== undefined) parents.set(Number(name), parent)
  }
  const isUnder = (id: number): boolean => id === root || (parents.has(id) && isUnder(parents.get(id) ?? 0))
  return [...parents.keys()].filter(isUnder)
}

/** What a process holds, shared memory counted once among those that share it; nothing when it has ended. */
export function holdingsOf(id: number) {
  try {
    const memory = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1]
    return { handles: readdirSync(`/proc/${id}/fd`).length, megabytes: Number(memory) / 1000 }
  } catch {
    return { handles: 0, megabytes: 0 }
  }
}

/** Everything that a studio holds with all its processes. One that was started here inherits the name of this process's run. */
export function useOf({ process: { pid = 0 } }: { readonly process: { readonly pid?: number | undefined } }) {
  const processes = processesUnder(pid)
  const holdings = processes.map(holdingsOf)
  const shared = readdirSync(runFolder()).map((name) => statSync(join(runFolder(), name), { throwIfNoEntry: false })?.blocks ?? 0)
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  return {
    processes: processes.length,
    handles: sum(holdings.map(({ handles }) => handles)),
    megabytes: sum(holdings.map(({ megabytes }) => megabytes)),
    pictures: (sum(shared) * 512) / 1e6,
  }
}

/** How many cores the studio keeps busy with everything that belongs to it. */
export async function coresOf(
  { process }: { readonly process: { readonly pid?: number | undefined } },
  seconds: number,
): Promise<number> {
  const used = () =>
    new Map(
      processesUnder(process.pid ?? 0).map((id) => {
        const fields = fieldsOf(id)
        return [id, ((fields[10] ?? 0) + (fields[11] ?? 0)) / TICKS] as const
      }),
    )
  const [start, before] = [performance.now(), used()]
  await sleep(seconds * 1000)
  const grown = [...used()].reduce((sum, [id, time]) => sum + time - (before.get(id) ?? 0), 0)
  return grown / ((performance.now() - start) / 1000)
}
