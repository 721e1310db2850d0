import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setPriority } from 'node:os'

/** As sound servers run: before all pictures, behind what keeps the machine alive. */
const SOUND_PRIORITY = -11
/** Behind sound and before all else: a picture that comes late is missed for good, a page only answers later. */
const PROGRAM_PRIORITY = -9
/** Films come next. They may need a whole machine, and the operator must still reach his page. */
const FILM_PRIORITY = -5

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
function raise({ process, id }: Thread, priority: number): void {
  try {
    setPriority(id, priority)
  } catch {
    const service = ['--dest=org.freedesktop.RealtimeKit1', '/org/freedesktop/RealtimeKit1']
    const call = 'org.freedesktop.RealtimeKit1.MakeThreadHighPriorityWithPID'
    const thread = [`uint64:${process}`, `uint64:${id}`, `int32:${priority}`]
    execFile('dbus-send', ['--system', '--print-reply', ...service, call, ...thread], () => undefined)
  }
}

/** Lets the sound of a whole process go first. */
export const raiseProcess = (process: number) => threadsOf(process).forEach((thread) => raise(thread, SOUND_PRIORITY))

/**
 * Lets this process, which decodes films, go before pages, with all threads that it will start. There are too many of them for
 * the desktop's service.
 */
export function raiseFilms(): void {
  for (const { id } of threadsOf(process.pid))
    try {
      setPriority(id, FILM_PRIORITY)
    } catch {
      return
    }
}

/** What sound waits for in a page beside its own threads, the most important first. */
const HELPERS = [/^Media$/, /^Chrome_ChildIO/, /^ThreadPool/]
/** They mix the program and put it on the displays. */
const PAINTERS = [/^program-core$/, /^program window$/, /^pictures$/]
/** HEVC's encoder puts its own threads behind all work in the background, and a recording is none. */
const ENCODERS = [/^encoder tasks$/]
const ORDINARY_PRIORITY = 0
const LOOK_MS = 2_000

/** Threads come and go as they are needed. */
function keepFirst(process: number, wishes: readonly (readonly [names: readonly RegExp[], priority: number])[]): void {
  const raised = new Set<number>()
  const look = () => {
    const threads = threadsOf(process)
    if (threads.length === 0) clearInterval(timer)
    for (const [names, priority] of wishes)
      for (const thread of names.flatMap((wanted) => threads.filter(({ name }) => wanted.test(name)))) {
        if (raised.has(thread.id)) continue
        raised.add(thread.id)
        raise(thread, priority)
      }
  }
  const timer = setInterval(look, LOOK_MS)
  timer.unref()
  look()
}

/**
 * This process's own thread hands pictures and sound on, and a recording breaks off when it comes too late. What it starts, films
 * and tools among them, must not go first with it.
 */
function keepOwnThreadFirst(): void {
  execFile('chrt', ['--reset-on-fork', '--other', '--pid', '0', String(process.pid)], (error) => {
    const own = threadsOf(process.pid).find(({ id }) => id === process.pid)
    if (own && !error) raise(own, PROGRAM_PRIORITY)
  })
}

/** Lets the program go on as smoothly as it can while the machine is busy with other things. */
export function keepProgramFirst(): void {
  keepOwnThreadFirst()
  keepFirst(process.pid, [
    [PAINTERS, PROGRAM_PRIORITY],
    [ENCODERS, ORDINARY_PRIORITY],
  ])
}

/**
 * Lets the sound of a page go first that has just started a worker for it: of all workers of these processes the youngest.
 */
export function raisePageSound(processes: readonly number[]): void {
  const workers = processes.flatMap(threadsOf).filter(({ name }) => name === 'DedicatedWorker')
  const newest = workers.toSorted((a, b) => b.startedAt - a.startedAt)[0]
  if (!newest) return
  raise(newest, SOUND_PRIORITY)
  keepFirst(newest.process, [[HELPERS, SOUND_PRIORITY]])
}
