import { processFamily, readNow } from './process-table.ts'

/** The bytes that each process of the studio has for itself: shared ones would count many times. */
export async function readOwnMemory(): Promise<readonly number[]> {
  return processFamily().flatMap((id) => {
    const [, kilobytes] = /^RssAnon:\s+(\d+) kB$/m.exec(readNow(`/proc/${id}/status`)) ?? []
    return kilobytes === undefined ? [] : [Number(kilobytes) * 1024]
  })
}
