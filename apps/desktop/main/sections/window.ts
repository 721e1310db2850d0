import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createShutdownSequence, type ShutdownSequence } from '#application/core/shutdown-sequence.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isRecording } from '#contracts/record/record-output-snapshot.ts'
import { createOperatorChannels, type OperatorChannels } from '../../adapters/lifecycle/operator-channels.ts'
import { installOperatorWindowRules, type OperatorWindowRules } from '../../adapters/lifecycle/operator-window.ts'
import { installProjectCloseGuard } from '../../adapters/lifecycle/project-close-guard.ts'
import {
  createRendererShutdownHandshake,
  type RendererShutdownHandshake,
} from '../../adapters/lifecycle/renderer-shutdown-handshake.ts'
import type { StudioWindow } from '#platform/shell.ts'
import { SHUTDOWN_STEPS } from '../plan.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    operatorWindow: StudioWindow
    operatorWindowRules: OperatorWindowRules
    operatorChannels: OperatorChannels
    rendererShutdown: RendererShutdownHandshake
    shutdown: ShutdownSequence
    /** What the page and the close guard know of the studio's life. */
    lifecycle: { pageReady: boolean; closing: boolean; pageRestart?: Promise<void> }
  }
  interface Registries {
    /** What runs, in the operator's words. For a studio that is closing also what is only just going on or off air. */
    runningOutputs: (isClosing?: boolean) => readonly string[]
  }
}

const ICON = 'morvane-studio-icon-1024.png'
const PAGE_DECISION_MS = 8_000
const PAGE_RESTART_PAUSE_MS = 10_000
const LOSS_NEWS_MS = 1_000

async function installStudioIcon({ shell }: Root): Promise<void> {
  const icon = await shell.images.fromFile(join(shell.application.folder('application'), 'assets', ICON))
  if (icon.isEmpty()) throw new Error('Не удалось прочитать фирменную иконку ЛИР Студии.')
  for (const window of shell.application.windows()) window.setIcon(icon)
  shell.application.on('window-created', (window) => window.setIcon(icon))
}

function createOperatorWindow(root: Root): void {
  const { shell } = root
  const { nativeFrames, hiddenTitleBar } = shell.capabilities
  const window = shell.createWindow({
    page: 'operator',
    show: false,
    width: 1400,
    height: 900,
    minWidth: 1000,
    minHeight: 700,
    title: 'ЛИРDarave 2.0',
    backgroundColor: '#1e1e1e',
    fullscreenable: !hiddenTitleBar,
    developerTools: !shell.application.packaged,
    pageArguments: nativeFrames ? ['--lyr2-final-composition', '--lyr2-native-presentation'] : [],
  })
  root.provide('operatorWindow', window)
  const log = (line: string, detail: unknown) => console.error(line, detail)
  root.provide('operatorWindowRules', installOperatorWindowRules({ window, displays: shell.displays, log }))
  const lifecycle = root.provide('lifecycle', { pageReady: false, closing: false })
  const getWindow = () => (window.isDestroyed() ? undefined : window)
  const channels = createOperatorChannels({ channels: shell.channels, getWindow, isClosing: () => lifecycle.closing })
  root.provide('operatorChannels', channels)
}

/**
 * A page or a whole browser that ends takes nothing with it: the project and what is on air live here. A page that ends
 * again at once gets a pause first; a window whose browser does is given up.
 */
function installPageRestart(root: Root): void {
  const { page } = root.need('operatorWindow')
  const lifecycle = root.need('lifecycle')
  let lastRestart = Number.NEGATIVE_INFINITY

  function restart(): void {
    if (lifecycle.closing || !page.isCrashed()) return
    lastRestart = performance.now()
    lifecycle.pageRestart = page.reload()
    lifecycle.pageRestart.catch((error: unknown) => {
      // A window that went away with it has been told of already.
      if (!page.isDestroyed()) console.error('[LYR2 PAGE RESTART FAILED]', error)
    })
  }

  page.on('render-process-gone', ({ reason }) => {
    const pause = lastRestart + PAGE_RESTART_PAUSE_MS - performance.now()
    if (pause <= 0) restart()
    else if (reason === 'crashed') setTimeout(restart, pause).unref()
  })
}

/** What is lost while the page loads for the first time comes back as it does later. */
async function openPage(root: Root): Promise<void> {
  const { page } = root.need('operatorWindow')
  const lost = new Promise((resolve) => page.on('render-process-gone', resolve))
  try {
    await page.load()
  } catch (error) {
    // The silence of a browser is noticed a moment before its end.
    if (!page.isDestroyed()) await Promise.race([lost, sleep(LOSS_NEWS_MS)])
    const { pageRestart } = root.need('lifecycle')
    if (!pageRestart) throw error
    await pageRestart
  }
}

function installPageRules(root: Root): void {
  const window = root.need('operatorWindow')
  const rules = root.need('operatorWindowRules')
  const stopFirstLoad = window.page.on('did-finish-load', () => {
    stopFirstLoad()
    window.show()
    window.focus()
  })
  window.page.on('will-prevent-unload', () =>
    console.warn('[LYR2 PAGE RELOAD BLOCKED] Use the application restart so source cleanup can finish.'),
  )
  installPageRestart(root)
  window.page.on('console-message', ({ text }) => {
    if (text.includes('[LYR2')) console.error(text)
  })
  root.need('operatorChannels').handle('main-window-pointer-position', 'MAIN_WINDOW_POINTER_SENDER_DENIED', rules.pointerPosition)
  root.need('operatorChannels').on('main-window-simple-fullscreen-toggle', () => setImmediate(rules.toggleFullscreen))

  const getWindow = () => (window.isDestroyed() ? undefined : window)
  const handshake = createRendererShutdownHandshake({ channels: root.shell.channels, getWindow })
  root.provide('rendererShutdown', handshake)
  const lifecycle = root.need('lifecycle')

  /** The audience sees and hears nothing more, however long it takes to finish the recording. */
  function tellEnding(): void {
    const { state } = root.need('recordOutput').snapshot()
    root.need('operatorChannels').send('lyr2:lifecycle:ending', { isRecording: isRecording(state) })
  }
  root.atShutdown('outputs', 0, tellEnding)
  root.atShutdown('outputs', 4, tellEnding, { always: true })

  // A page whose process ended has nothing left to stop, and nobody to say so.
  window.page.on('render-process-gone', () => {
    if (lifecycle.closing) handshake.dispose()
  })
  root.atShutdown('renderer', 1, async () => {
    if (!lifecycle.pageReady || window.page.isCrashed()) return
    const result = await handshake.request()
    if (result.ok === false)
      throw codedError('RENDERER_SHUTDOWN_FAILED', 'Не все источники окна завершились штатно.', { details: result.failures })
  })
}

function buildShutdownSequence(root: Root): void {
  const sequence = createShutdownSequence({
    steps: SHUTDOWN_STEPS.map(([name, timeoutMs]) => ({
      name,
      run: () => root.runShutdown(name),
      ...(timeoutMs === undefined ? {} : { timeoutMs }),
    })),
    onError: (error, failure) => console.error('[LYR2 MAIN SHUTDOWN FAILED]', failure, error),
  })
  root.provide('shutdown', sequence)
}

/** Asks about everything that runs, and again about what was started while the question stood. */
async function confirmExit(root: Root): Promise<boolean> {
  const { shell } = root
  const { text } = root.texts
  const confirmed = new Set<string>()
  for (;;) {
    const running = root.contributions('runningOutputs').flatMap((names) => names(true))
    const remaining = [...new Set(running)].filter((name) => !confirmed.has(name))
    if (remaining.length === 0) return true
    const answer = await shell.dialogs.message(root.need('operatorWindow'), {
      warning: true,
      message: text('Закрыть ЛИР Студию?'),
      detail: [text('Подтвердите остановку перед выходом.'), '', ...remaining.map(text)].join('\n'),
      buttons: [text('Отмена'), text('Остановить и выйти')],
      defaultIndex: 0,
      cancelIndex: 0,
    })
    if (answer !== 1) return false
    for (const name of remaining) confirmed.add(name)
  }
}

async function confirmWithoutPage(root: Root): Promise<boolean> {
  const { text } = root.texts
  const answer = await root.shell.dialogs.message(root.need('operatorWindow'), {
    warning: true,
    message: text('Окно Студии не отвечает.'),
    detail: text('Несохранённые изменения могут быть потеряны.'),
    buttons: [text('Отмена'), text('Закрыть без сохранения')],
    defaultIndex: 0,
    cancelIndex: 0,
  })
  return answer === 1
}

interface StudioEnd {
  /** The operator has saved or given up his work. What nobody asked about waits for the next start. */
  readonly decided: boolean
  readonly exitCode?: number
}

/** Ends everything in its order and then quits. Once, whoever decided it. */
function createStudioEnd(root: Root) {
  const { application } = root.shell
  const window = root.need('operatorWindow')
  const lifecycle = root.need('lifecycle')
  const unsavedWork = root.need('unsavedWork')
  let done = false
  // Also where no window is left that could hold it up.
  application.on('quit-requested', (notice) => {
    if (lifecycle.closing && !done) notice.preventDefault()
  })

  return async function endStudio({ decided, exitCode }: StudioEnd): Promise<void> {
    if (lifecycle.closing) return
    lifecycle.closing = true
    try {
      await unsavedWork.finish({ decided }).catch((error: unknown) => console.error('[LYR2 UNSAVED WORK]', error))
      await root.need('shutdown').run()
    } finally {
      done = true
      root.need('rendererShutdown').dispose()
      window.destroy()
      application.quit(exitCode)
    }
  }
}

function installCloseGuard(root: Root): void {
  const { shell } = root
  const window = root.need('operatorWindow')
  const lifecycle = root.need('lifecycle')
  const endStudio = createStudioEnd(root)
  const guard = installProjectCloseGuard({
    app: shell.application,
    channels: shell.channels,
    window,
    needsDecision: () => lifecycle.pageReady,
    confirmExit: () => confirmExit(root),
    decisionTimeoutMs: PAGE_DECISION_MS,
    recoverConsent: () => confirmWithoutPage(root),
    onApproved: ({ pageAnswered }) => endStudio({ decided: pageAnswered }),
    onError: (error) => console.error('[LYR2 CLOSE REQUEST FAILED]', error),
  })
  shell.application.on('session-ending', (notice) => {
    notice.preventDefault()
    void endStudio({ decided: false })
  })
  window.on('closed', () => {
    guard.dispose()
    root.need('rendererShutdown').dispose()
    root.need('operatorWindowRules').dispose()
    if (lifecycle.closing) return
    if (lifecycle.pageReady)
      console.error("The studio's window was lost and could not be brought back. The studio ends; unsaved work is kept.")
    void endStudio({ decided: false, exitCode: 1 })
  })
}

export const windowSection: MainSection = {
  name: 'window',
  steps: {
    3: installStudioIcon,
    63: createOperatorWindow,
    74: installPageRules,
    75: buildShutdownSequence,
    76: installCloseGuard,
    80: openPage,
  },
}
