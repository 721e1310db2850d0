import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { createInstanceLock } from './instance-lock.ts'
import { createNotices, unopposed } from './notices.ts'
import { readChipTemperature } from './chip-temperature.ts'
import { readOwnMemory } from './processes/own-memory.ts'
import { processFamily } from './processes/process-table.ts'
import type { Application, ApplicationFolder, ApplicationNotices, StudioWindow } from './shell.ts'
import { watchVolumes } from './volume-watch.ts'

export interface ApplicationOptions {
  readonly name: string
  readonly version: string
  readonly packaged: boolean
  readonly applicationFolder: string
  readonly userData: string
  readonly windows: () => readonly StudioWindow[]
  /** Ends everything the shell runs. */
  readonly dispose: () => Promise<void>
  readonly unansweredQuestions: () => number
}

const ENDING_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const
/** A session that ends, or a terminal that is closed, may send several signals at once: they are one wish. */
const ONE_WISH = 300
const FILES_LIMIT = 1_000

function configurationFolder(): string {
  const named = process.env['XDG_CONFIG_HOME']
  return named !== undefined && isAbsolute(named) ? named : join(homedir(), '.config')
}

/** Where the desktop keeps videos: it names the folder in the user's own language. */
function videosFolder(): string {
  let named: string | undefined
  try {
    named = /^XDG_VIDEOS_DIR="(.+)"$/m.exec(readFileSync(join(configurationFolder(), 'user-dirs.dirs'), 'utf8'))?.[1]
  } catch {
    // A desktop without such a list.
  }
  return named?.replace(/^\$HOME/, homedir()) ?? join(homedir(), 'Videos')
}

/** The runtime does not end while a file system owes it an answer, and a network share that is gone may owe it for ever. */
async function filesAnswered(unansweredQuestions: () => number): Promise<void> {
  const owed = () => process.getActiveResourcesInfo().filter((name) => name.startsWith('FSReq')).length
  for (const deadline = performance.now() + FILES_LIMIT; owed() > 0; await new Promise((resolve) => setTimeout(resolve, 10)))
    if (owed() <= unansweredQuestions() || performance.now() > deadline) process.kill(process.pid, 'SIGKILL')
}

/** The process as a whole: its folders, its one lock, its end. */
export function createApplication(options: ApplicationOptions) {
  const { windows } = options
  const notices = createNotices<ApplicationNotices>()
  const lock = createInstanceLock(({ argv, workingFolder }) => notices.emit('second-instance', argv, workingFolder))
  const folders: Record<ApplicationFolder, string> = {
    appData: configurationFolder(),
    userData: options.userData,
    home: homedir(),
    videos: videosFolder(),
    resources: options.applicationFolder,
    application: options.applicationFolder,
    pageEngineData: join(options.userData, 'pages'),
  }
  let asking = false
  let ending = false

  function quit(exitCode?: number): void {
    if (exitCode !== undefined) process.exitCode = exitCode
    if (asking || ending) return
    asking = true
    if (unopposed((notice) => notices.emit('quit-requested', notice))) {
      for (const window of windows()) window.close()
      if (windows().length === 0) void end()
    }
    asking = false
  }

  async function end(): Promise<void> {
    ending = true
    notices.emit('will-quit')
    await Promise.allSettled([options.dispose(), lock.handedOver()])
    // The system keeps a process, and all it has open, until a share has answered it: the next studio must not wait for that.
    lock.release()
    await filesAnswered(options.unansweredQuestions)
    process.exit()
  }

  /** How far the signals have come: to ask, to end without a question, to end at once. */
  let urgency = 0
  let lastWish = Number.NEGATIVE_INFINITY
  function onSignal(signal: NodeJS.Signals): void {
    if (urgency === 2 && performance.now() - lastWish < ONE_WISH) return
    lastWish = performance.now()
    // Whoever interrupts it from a terminal sits in front of it and can be asked.
    urgency = Math.max(urgency + 1, signal === 'SIGINT' ? 1 : 2)
    if (urgency === 1) return quit()
    if (urgency === 2 && !unopposed((notice) => notices.emit('session-ending', notice))) return
    for (const window of windows()) window.destroy()
    if (!ending) void end()
  }
  for (const signal of ENDING_SIGNALS) process.on(signal, onSignal)

  const application: Application = Object.freeze({
    packaged: options.packaged,
    name: options.name,
    version: options.version,
    executablePath: process.execPath,
    firstArgument: process.argv[2],
    platform: process.platform,
    folder: (name: ApplicationFolder) => folders[name],
    setFolder(name: 'userData', path: string) {
      folders[name] = resolve(path)
    },
    requestSingleInstanceLock: (argv: readonly string[] = process.argv) =>
      lock.request(folders.userData, { argv, workingFolder: process.cwd() }),
    whenReady: () => Promise.resolve(),
    quit,
    windows,
    processIds: processFamily,
    processMemory: readOwnMemory,
    chipTemperature: () => readChipTemperature(),
    watchVolumes,
    on: notices.on,
  })

  function windowClosed(): void {
    if (windows().length === 0 && !asking && !ending) notices.emit('window-all-closed')
  }

  return { application, windowClosed, windowCreated: (window: StudioWindow) => notices.emit('window-created', window) }
}
