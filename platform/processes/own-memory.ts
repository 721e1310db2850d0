import { readFile } from 'node:fs/promises'
import { processFamily } from './process-table.ts'

/** The bytes that each process of the studio has for itself: shared ones would count many times. */
export async function readOwnMemory(): Promise<readonly number[]> {
  const statuses = await Promise.all(processFamily().map((id) => readFile(`/proc/${id}/status`, 'utf8').catch(() => '')))
  return statuses.flatMap((status) => {
    const [, kilobytes] = /^RssAnon:\s+(\d+) kB$/m.exec(status) ?? []
    return kilobytes === undefined ? [] : [Number(kilobytes) * 1024]
  })
}
