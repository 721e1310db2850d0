import { readFile, readdir, readlink } from 'node:fs/promises'

const TABLES = ['tcp', 'tcp6', 'udp', 'udp6']
const LISTENING = '0A'

async function socketsOf(id: number): Promise<readonly string[]> {
  const files = await readdir(`/proc/${id}/fd`).catch(() => [])
  const links = await Promise.all(files.map((file) => readlink(`/proc/${id}/fd/${file}`).catch(() => '')))
  return links.flatMap((link) => /^socket:\[(\d+)\]$/.exec(link)?.[1] ?? [])
}

/** Where these processes wait for others: "tcp 0100007F:1F90" is port 8080 of 127.0.0.1, as the system writes it. */
export async function listeningAddresses(processIds: readonly number[]): Promise<readonly string[]> {
  const own = new Set((await Promise.all(processIds.map(socketsOf))).flat())
  const found = await Promise.all(
    TABLES.map(async (table) => {
      const lines = (await readFile(`/proc/net/${table}`, 'utf8')).split('\n').slice(1)
      return lines
        .map((line) => line.trim().split(/\s+/))
        .filter(([, , , state, , , , , , inode]) => own.has(inode ?? '') && (table.startsWith('udp') || state === LISTENING))
        .map(([, address]) => `${table} ${address}`)
    }),
  )
  return found.flat()
}
