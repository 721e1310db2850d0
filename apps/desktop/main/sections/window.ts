import { join } from 'node:path'
import { createShutdownSequence, type ShutdownSequence } from '#application/core/shutdown-sequence.ts'
import { codedError } from '#contracts/core/coded-error.ts'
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
    lifecycle: { pageReady: boolean; closing: boolean }
  }
  interface Registries {
    /** What still runs, in the operator's words; asked again before the studio closes. */
    runningOutputs: () => readonly string[]
  }
}

const ICON = 'morvane-studio-icon-1024.png'
const PAGE_DECISION_MS = 8_000
const PAGE_RESTART_PAUSE_MS = 10_000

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
  // A page or a whole browser that ends takes nothing with it: the project and what is on air live here. One that ends
  // again at once is left alone.
  let lastRestart = Number.NEGATIVE_INFINITY
  window.page.on('render-process-gone', () => {
    const now = performance.now()
    if (root.need('lifecycle').closing || now - lastRestart < PAGE_RESTART_PAUSE_MS) return
    lastRestart = now
    window.page.reload().catch((error: unknown) => console.error('[LYR2 PAGE RESTART FAILED]', error))
  })
  window.page.on('console-message', ({ text }) => {
    if (text.includes('[LYR2')) console.error(text)
  })
  root.need('operatorChannels').on('main-window-simple-fullscreen-toggle', () => setImmediate(rules.toggleFullscreen))

  const getWindow = () => (window.isDestroyed() ? undefined : window)
  const handshake = createRendererShutdownHandshake({ channels: root.shell.channels, getWindow })
  root.provide('rendererShutdown', handshake)
  const lifecycle = root.need('lifecycle')
  root.atShutdown('renderer', 1, async () => {
    if (!lifecycle.pageReady) return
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
    const running = root.contributions('runningOutputs').flatMap((names) => names())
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

function installCloseGuard(root: Root): void {
  const { shell } = root
  const window = root.need('operatorWindow')
  const lifecycle = root.need('lifecycle')
  const handshake = root.need('rendererShutdown')
  const sequence = root.need('shutdown')
  const guard = installProjectCloseGuard({
    app: shell.application,
    channels: shell.channels,
    window,
    needsDecision: () => lifecycle.pageReady,
    confirmExit: () => confirmExit(root),
    decisionTimeoutMs: PAGE_DECISION_MS,
    recoverConsent: () => confirmWithoutPage(root),
    async onApproved() {
      lifecycle.closing = true
      try {
        await sequence.run()
      } finally {
        handshake.dispose()
        window.destroy()
        shell.application.quit()
      }
    },
    onError: (error) => console.error('[LYR2 CLOSE REQUEST FAILED]', error),
  })
  window.on('closed', () => {
    guard.dispose()
    handshake.dispose()
    root.need('operatorWindowRules').dispose()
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
    80: (root) => root.need('operatorWindow').page.load(),
  },
}
