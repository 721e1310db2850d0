import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { createNotices, unopposed } from './notices.ts'
import type { Application, ApplicationFolder, ApplicationNotices, StudioWindow } from './shell.ts'

export interface ApplicationOptions {
  readonly name: string
  readonly version: string
  readonly packaged: boolean
  readonly applicationFolder: string
  readonly resourcesFolder: string
  readonly userData: string
  readonly ready: Promise<void>
  readonly windows: () => readonly StudioWindow[]
  readonly processIds: () => readonly number[]
  /** Ends everything the shell runs; the process ends after it. */
  readonly dispose: () => Promise<void>
}

const xdg = (variable: string, otherwise: string) => {
  const folder = process.env[variable]
  return folder !== undefined && isAbsolute(folder) ? folder : join(homedir(), otherwise)
}

/** The process as a whole: its folders, its one lock, its end. */
export function createApplication(options: ApplicationOptions) {
  const notices = createNotices<ApplicationNotices>()
  const folders: Record<ApplicationFolder, string> = {
    appData: xdg('XDG_CONFIG_HOME', '.config'),
    userData: options.userData,
    home: homedir(),
    videos: join(homedir(), 'Videos'),
    resources: options.resourcesFolder,
    application: options.applicationFolder,
    pageEngineData: join(options.userData, 'pages'),
  }
  let ready = false
  let quitting = false
  void options.ready.then(
    () => (ready = true),
    () => undefined,
  )

  function quit(exitCode?: number): void {
    if (exitCode !== undefined) process.exitCode = exitCode
    if (quitting || !unopposed((notice) => notices.emit('quit-requested', notice))) return
    for (const window of options.windows()) window.close()
    if (options.windows().length === 0) void finish()
  }

  async function finish(): Promise<void> {
    if (quitting) return
    quitting = true
    notices.emit('will-quit')
    await options.dispose()
    process.exit()
  }

  const application: Application = {
    packaged: options.packaged,
    name: options.name,
    version: options.version,
    executablePath: process.execPath,
    firstArgument: process.argv[2],
    platform: process.platform,
    folder: (name) => folders[name],
    setFolder(name, path) {
      folders[name] = resolve(path)
    },
    requestSingleInstanceLock: () => true,
    whenReady: () => options.ready,
    get ready() {
      return ready
    },
    quit,
    windows: options.windows,
    processIds: options.processIds,
    setAboutPanel() {},
    on: notices.on,
  }
  return { application, emit: notices.emit }
}
