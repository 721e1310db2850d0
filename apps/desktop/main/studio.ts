import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { renewTemporaryFiles } from '#adapters/files/work-folder.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { Application, Shell, StudioWindow } from '#platform/shell.ts'
import { build, planOf } from '../composition/composition.ts'
import { ROOT_STEPS } from './plan.ts'
import { createRoot } from './root.ts'
import { SECTIONS } from './sections/index.ts'
import { createSingleFlightWindow } from './single-flight-window.ts'

const HOUR_MS = 60 * 60 * 1000

/** Every run of this user competes for one lock, whatever user data folder it works in afterwards. */
function lockStudioInstance(application: Application): boolean {
  const userData = application.folder('userData')
  const lockFolder = join(application.folder('appData'), 'ЛИР Darave 2.0')
  mkdirSync(lockFolder, { recursive: true, mode: 0o700 })
  application.setFolder('userData', lockFolder)
  try {
    return application.requestSingleInstanceLock()
  } finally {
    application.setFolder('userData', userData)
  }
}

function raise(window: StudioWindow | undefined): void {
  if (!window || window.isDestroyed()) return
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** A show may be on air from now on: a mistake in one corner is told, and everything else goes on. */
function outliveMistakes(): void {
  for (const name of ['uncaughtException', 'unhandledRejection'] as const)
    process.on(name, (error: unknown) => console.error('[LYR2 UNEXPECTED FAILURE]', error))
  // The terminal may be closed during the show: to report that there would fail again, and again.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

/** Runs the studio on a started shell, unless it runs already: then that one comes to the front. */
export async function runStudio(shell: Shell): Promise<void> {
  const { application } = shell
  if (!lockStudioInstance(application)) {
    console.log('The studio is running already: its window comes to the front.')
    application.quit()
    return
  }

  let window: StudioWindow | undefined
  const createWindow = createSingleFlightWindow({
    getWindow: () => window,
    async create() {
      const root = createRoot(shell)
      shell.dialogs.useTexts(root.texts)
      // Known from its creation on, so that a second launch can raise it while the rest still starts.
      const stop = application.on('window-created', (created) => (window ??= created))
      try {
        await build(root, planOf(ROOT_STEPS, SECTIONS))
      } finally {
        stop()
      }
      return root.need('operatorWindow')
    },
  })

  application.on('second-instance', () => raise(window))
  application.on('activate', () => {
    createWindow().catch((error: unknown) => console.error('[LYR2 ACTIVATE FAILED]', error))
  })
  application.on('window-all-closed', () => application.quit())

  await application.whenReady()
  try {
    await createWindow()
    outliveMistakes()
    setInterval(() => void renewTemporaryFiles(), HOUR_MS).unref()
  } catch (error) {
    // An error with a code has a sentence for whoever started the studio; any other needs its origin.
    console.error('[LYR2 STARTUP FAILED]', errorCode(error) === undefined ? error : errorMessage(error))
    application.quit(1)
  }
}
