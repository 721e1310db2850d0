import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setPriority } from 'node:os'

/** As sound servers run: before all pictures, behind what keeps the machine alive. */
const SOUND_PRIORITY = -11

interface Thread {
  readonly process: number
  readonly id: number
  readonly name: string
  /** Ticks since the machine started. */
  readonly startedAt: number
}

function threadsOf(process: number): readonly Thread[] {
  const folder = `/proc/${process}/task`
  try {
    return readdirSync(folder).map((id) => {
      const text = readFileSync(`${folder}/${id}/stat`, 'utf8')
      const end = text.lastIndexOf(')')
      const name = text.slice(text.indexOf('(') + 1, end)
      return { process, id: Number(id), name, startedAt: Number(text.slice(end + 2).split(' ')[19]) }
    })
  } catch {
    // It has ended meanwhile.
    return []
  }
}

/** Where the studio may not do it, the desktop's service for such threads may, if there is one. */
function raise({ process, id }: Thread): void {
  try {
    setPriority(id, SOUND_PRIORITY)
  } catch {
    const service = ['--dest=org.freedesktop.RealtimeKit1', '/org/freedesktop/RealtimeKit1']
    const call = 'org.freedesktop.RealtimeKit1.MakeThreadHighPriorityWithPID'
    const thread = [`uint64:${process}`, `uint64:${id}`, `int32:${SOUND_PRIORITY}`]
    execFile('dbus-send', ['--system', '--print-reply', ...service, call, ...thread], () => undefined)
  }
}

/** Lets a whole process go first. */
export const raiseProcess = (process: number) => threadsOf(process).forEach(raise)

/** Lets the worker go first that a page has just started: of all workers of these processes the youngest. */
export function raiseNewestPageWorker(processes: readonly number[]): void {
  const workers = processes.flatMap(threadsOf).filter(({ name }) => name === 'DedicatedWorker')
  const newest = workers.toSorted((a, b) => b.startedAt - a.startedAt)[0]
  if (newest) raise(newest)
}
