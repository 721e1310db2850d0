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

/** What sound waits for in a page beside its own threads, the most important first. */
const HELPERS = [/^Media$/, /^Chrome_ChildIO/, /^ThreadPool/]
const HELPERS_MS = 10_000

/** Threads come and go as the page needs them. */
function keepHelpersFirst(process: number): void {
  const raised = new Set<number>()
  const look = () => {
    const threads = threadsOf(process)
    if (threads.length === 0) clearInterval(timer)
    for (const thread of HELPERS.flatMap((names) => threads.filter(({ name }) => names.test(name)))) {
      if (raised.has(thread.id)) continue
      raised.add(thread.id)
      raise(thread)
    }
  }
  const timer = setInterval(look, HELPERS_MS)
  timer.unref()
  look()
}

/**
 * Lets the sound of a page go first that has just started a worker for it: of all workers of these processes the youngest.
 */
export function raisePageSound(processes: readonly number[]): void {
  const workers = processes.flatMap(threadsOf).filter(({ name }) => name === 'DedicatedWorker')
  const newest = workers.toSorted((a, b) => b.startedAt - a.startedAt)[0]
  if (!newest) return
  raise(newest)
  keepHelpersFirst(newest.process)
}
