import { readFileSync, realpathSync } from 'node:fs'
import { lstat, statfs } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { patiently, settlesWithin } from '#application/core/patiently.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE, isFileSilence, type FileSilence } from '#contracts/material/file-silence.ts'

/** File systems that ask another machine or program. One that is gone often says nothing at all, for ever. */
const SHARES = /^(nfs4?|cifs|smb3|smbfs|ceph|9p|afs|glusterfs|davfs2?|autofs|fuse(\..+)?)$/
const SHARE_PATIENCE_MS = 1_000
/** What the system says of a share whose server it can't reach. That is no answer: the files are there once the server is. */
const UNREACHABLE = /^(ENOTCONN|EHOSTDOWN|EHOSTUNREACH|ENETDOWN|ENETUNREACH|ETIMEDOUT)$/
/** A disk that sleeps takes its time to wake up. */
const DISK_PATIENCE_MS = 10_000
const MOUNTS_KNOWN_FOR_MS = 100
const WATCH_PAUSE_MS = 2_000
const WRITING_PAUSE_MS = 500

/** What was given up and still waits for a file system that is silent, perhaps for ever. */
export const unansweredQuestions = (): number => unanswered

function giveUpOn(heard: Promise<void>): void {
  unanswered++
  void heard.then(() => unanswered--)
}

function giveUpAsSilent(heard: Promise<void>): FileSilence {
  giveUpOn(heard)
  return Object.assign(codedError(FILE_SILENCE, 'Диск или сетевая папка не отвечает.'), { heard, since: performance.now() })
}

interface Place {
  ask<Answer>(question: () => Promise<Answer>, onLate: (answer: Answer) => unknown): Promise<Answer>
}

interface Mount {
  readonly point: string
  readonly isShare: boolean
  readonly source: string
}

const places = new Map<string, Place>()
let unanswered = 0
let mounts: readonly Mount[] = []
let mountsReadAt = -Infinity

/** What is mounted where. The system answers this by itself, whatever becomes of the disks and shares. */
function knownMounts(): readonly Mount[] {
  const now = performance.now()
  if (now - mountsReadAt < MOUNTS_KNOWN_FOR_MS) return mounts
  mountsReadAt = now
  try {
    mounts = readFileSync('/proc/self/mountinfo', 'utf8')
      .split('\n')
      .flatMap((line) => {
        const [mount = '', system = ''] = line.split(' - ')
        const point = mount.split(' ')[4]?.replace(/\\(\d{3})/g, (_, octal: string) => String.fromCharCode(parseInt(octal, 8)))
        const [kind = '', source = ''] = system.split(' ')
        return point ? [{ point, source, isShare: point !== '/' && SHARES.test(kind) }] : []
      })
  } catch {
    mounts = []
  }
  return mounts
}

const mountsOver = (path: string): readonly Mount[] =>
  knownMounts().filter(({ point }) => path === point || path.startsWith(point === '/' ? point : `${point}/`))

/** Where the share is mounted that a path lies on; nothing for this machine's own disks. */
export const shareOf = (path: string): string | undefined => mountsOver(path).find(({ isShare }) => isShare)?.point

/** The innermost one, and of several in one place the newest. */
const mountOf = (path: string): Mount | undefined =>
  mountsOver(path)
    .toSorted((a, b) => a.point.length - b.point.length)
    .at(-1)

/** How much the disk under a path has ever written. The system counts that itself; it knows nothing of shares. */
function writtenBelow(path: string): string | undefined {
  const mount = mountOf(path)
  if (!mount?.source.startsWith('/dev/')) return undefined
  try {
    const counts = readFileSync(`/sys/class/block/${basename(realpathSync(mount.source))}/stat`, 'utf8')
    return counts.trim().split(/\s+/)[6]
  } catch {
    return undefined
  }
}

const isUnreachable = (error: unknown) => UNREACHABLE.test(errorCode(error) ?? '')

/** Whether its server can't be reached. Something else may lie in its place by now. */
const isAway = async (share: string): Promise<boolean> =>
  shareOf(share) === share && isUnreachable(await statfs(share).catch((error: unknown) => error))

function placeOf(path: string): Place {
  const share = shareOf(path)
  // Once a share is gone, what lies in its place must not wait for it.
  const key = share === undefined ? dirname(path) : `share ${share}`
  const place = places.get(key) ?? openPlace(share, () => places.delete(key))
  places.set(key, place)
  return place
}

interface Turn {
  readonly begin: () => void
  readonly refuse: (error: FileSilence) => void
}

function openPlace(share: string | undefined, onIdle: () => void): Place {
  let waiting: Turn[] = []
  let isAsked = false
  let silence: FileSilence | undefined

  function endTurn(): void {
    silence = undefined
    const next = waiting.shift()
    if (next) return next.begin()
    isAsked = false
    onIdle()
  }

  function fallSilent(heard: Promise<void>): FileSilence {
    silence = giveUpAsSilent(heard)
    for (const { refuse } of waiting) refuse(silence)
    waiting = []
    return silence
  }

  async function ask<Answer>(question: () => Promise<Answer>, onLate: (answer: Answer) => unknown): Promise<Answer> {
    if (silence) throw silence
    if (isAsked) await new Promise<void>((begin, refuse) => waiting.push({ begin, refuse }))
    isAsked = true
    let giveUp = () => {}
    const answer = question().catch(async (error: unknown) => {
      // Where the share itself answers, only this file's own server is away: others need not wait for that.
      while (share !== undefined && isUnreachable(error) && (await isAway(share))) {
        giveUp()
        await pause(WATCH_PAUSE_MS, undefined, { ref: false })
      }
      throw error
    })
    const heard = answer.then(endTurn, endTurn)
    return new Promise<Answer>((resolve, reject) => {
      let isOver = false
      giveUp = () => {
        if (isOver) return
        isOver = true
        reject(fallSilent(heard))
        answer.then(onLate).catch(() => undefined)
      }
      // An answer may have come while the studio itself was busy: it is looked at first.
      const timer = setTimeout(() => setImmediate(giveUp), share === undefined ? DISK_PATIENCE_MS : SHARE_PATIENCE_MS)
      const end = () => {
        isOver = true
        clearTimeout(timer)
      }
      answer.finally(end).then(resolve, reject)
    })
  }

  return { ask }
}

/**
 * Asks a file system something about a file that may lie anywhere. Each share, and elsewhere each folder, is asked one
 * question at a time. When that one gets no answer, all others are refused at once until it does: a share that is gone
 * takes one of the few threads for files, and nobody's time.
 */
export const withinReach = <Answer>(
  path: string,
  question: () => Promise<Answer>,
  /** Gets an answer that came too late, to let go of what it holds. */
  onLate: (answer: Answer) => unknown = () => undefined,
): Promise<Answer> => placeOf(path).ask(question, onLate)

/**
 * For work that writes on a share for as long as that takes. It is given up once the share answers nothing at all; the signal
 * tells it so, should the share ever be heard again.
 */
export async function whileHeard<Answer>(path: string, work: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
  const ending = new AbortController()
  const result = work(ending.signal)
  const end = result.then(
    () => undefined,
    () => undefined,
  )
  while (!(await settlesWithin(end, WATCH_PAUSE_MS))) {
    const share = shareOf(path)
    if (share === undefined) continue
    const look = patiently(() => withinReach(share, () => statfs(share))).then(
      () => undefined,
      (error: unknown) => (isFileSilence(error) ? error : undefined),
    )
    const silence = await Promise.race([look, end])
    if (silence === undefined) continue
    ending.abort(silence)
    giveUpOn(end)
    throw silence
  }
  return result
}

/** Disks that owe the end of some writing, by where they are mounted. They are asked for no more until it comes. */
const silentDisks = new Map<string, FileSilence>()

/** Another answer each time as long as a folder's disk writes, or its share answers. */
const signOfLife = async (folder: string): Promise<unknown> =>
  writtenBelow(folder) ??
  withinReach(folder, () => statfs(folder)).then(
    () => performance.now(),
    () => 'silent',
  )

/**
 * For work that waits for nothing but a disk. It may take as long as it likes while the disk gets on with it; one that writes
 * nothing for so long is given up. The work itself can't be taken back: it goes on should the disk ever answer.
 */
export async function whileWriting<Answer>(folder: string, work: () => Promise<Answer>, patienceMs: number): Promise<Answer> {
  const disk = mountOf(folder)?.point ?? folder
  const known = silentDisks.get(disk)
  if (known) throw known
  const result = work()
  const end = result.then(
    () => undefined,
    () => undefined,
  )
  let before: unknown
  // Counted in looks: a studio that was held up itself must not take that for the disk's silence.
  for (let left = patienceMs; !(await settlesWithin(end, WRITING_PAUSE_MS));) {
    const sign = await signOfLife(folder)
    left = sign === before ? left - WRITING_PAUSE_MS : patienceMs
    before = sign
    if (left > 0) continue
    const silence = giveUpAsSilent(end)
    silentDisks.set(disk, silence)
    void end.then(() => silentDisks.delete(disk))
    throw silence
  }
  return result
}

/** For what somebody looks on for and what may take long, like the names in a full folder: only silence ends it. */
export async function askPlace<Answer>(path: string, question: () => Promise<Answer>): Promise<Answer> {
  const anyAnswer = () => lstat(path).catch(() => undefined)
  await patiently(() => withinReach(path, anyAnswer), 2_000)
  return whileHeard(path, question)
}
