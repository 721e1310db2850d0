import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { Application, Channels, Stoppable, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from './is-page-main-frame.ts'

export interface ProjectCloseGuardOptions {
  readonly app: Pick<Application, 'on'>
  readonly channels: Pick<Channels, 'on'>
  readonly window: StudioWindow
  /** Whether the page can be asked yet. */
  readonly needsDecision?: () => boolean
  /** The operator's leave to stop what still runs. */
  readonly confirmExit?: () => Promise<boolean>
  /** How long the page may take for its first answer; 0 waits for ever. */
  readonly decisionTimeoutMs?: number
  /** Asked instead of a page that does not answer. */
  readonly recoverConsent?: () => Promise<boolean>
  /** Shuts everything down. Called once. A page that did not answer has decided nothing about unsaved work. */
  readonly onApproved: (how: { readonly pageAnswered: boolean }) => Promise<void>
  readonly onError?: (error: unknown) => void
  readonly idFactory?: () => string
}

interface PendingDecision {
  readonly token: string
  readonly settle: (outcome: boolean | Error) => void
  readonly stopTimer: () => void
}

const UNANSWERED = new Set(['CLOSE_RENDERER_TIMEOUT', 'CLOSE_RENDERER_GONE'])

const rendererGone = () => codedError('CLOSE_RENDERER_GONE', 'Окно не смогло подтвердить закрытие. Проект не закрыт.')

/** Nothing closes the studio at once: the page is asked, then the operator, and only then everything shuts down. */
export function installProjectCloseGuard({
  app,
  channels,
  window,
  needsDecision = () => true,
  confirmExit = async () => true,
  decisionTimeoutMs = 0,
  recoverConsent,
  onApproved,
  onError = () => {},
  idFactory = () => crypto.randomUUID(),
}: ProjectCloseGuardOptions) {
  let pending: PendingDecision | undefined
  let running: Promise<void> | undefined
  let pageAnswered = true
  let approved = false
  let disposed = false

  function endPending(outcome: boolean | Error): void {
    const decision = pending
    pending = undefined
    decision?.stopTimer()
    decision?.settle(outcome)
  }

  function askPage(): Promise<boolean> {
    return new Promise((resolve, reject) => {
      const token = idFactory()
      const timer =
        decisionTimeoutMs > 0
          ? setTimeout(
              () => endPending(codedError('CLOSE_RENDERER_TIMEOUT', 'Окно Студии не ответило на запрос закрытия.')),
              decisionTimeoutMs,
            )
          : undefined
      pending = {
        token,
        stopTimer: () => clearTimeout(timer),
        settle: (outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome)),
      }
      try {
        if (window.page.isCrashed()) throw rendererGone()
        if (window.isMinimized()) window.restore()
        window.show()
        window.focus()
        window.page.send('lyr2:lifecycle:request-close', { token })
      } catch (error) {
        endPending(error instanceof Error ? error : new Error(String(error)))
      }
    })
  }

  async function decide(): Promise<boolean> {
    pageAnswered = true
    if (!needsDecision()) return true
    try {
      return await askPage()
    } catch (error) {
      // The window went away with its question.
      if (disposed) return false
      if (!recoverConsent || !UNANSWERED.has(errorCode(error) ?? '')) throw error
      pageAnswered = false
      return recoverConsent()
    }
  }

  async function close(): Promise<void> {
    if (!(await decide()) || disposed) return
    if (!(await confirmExit()) || disposed) return
    approved = true
    await onApproved({ pageAnswered })
  }

  function request(): Promise<void> {
    if (running) return running
    if (disposed || approved) return Promise.resolve()
    // On the next turn: the window's own close notice must have ended first.
    const current = new Promise<void>((resolve) => setImmediate(resolve))
      .then(close)
      .catch((error: unknown) => {
        try {
          onError(error)
        } catch {
          // A report that fails must not keep the studio from closing later.
        }
      })
      .finally(() => {
        running = undefined
      })
    running = current
    return current
  }

  function intercept(notice: Stoppable): void {
    if (disposed || window.isDestroyed()) return
    notice.preventDefault()
    void request()
  }

  const registrations = [
    app.on('quit-requested', intercept),
    window.on('close', intercept),
    window.on('closed', () => dispose()),
    window.page.on('render-process-gone', () => endPending(rendererGone())),
    channels.on('lyr2:lifecycle:close-decision', (sender, payload) => {
      const answer = payload as { token?: unknown; approved?: unknown; pendingUser?: unknown } | null
      if (!pending || !isPageMainFrame(sender, window) || answer?.token !== pending.token) return
      pending.stopTimer()
      // The operator decides in the page now and may take his time.
      if (answer.pendingUser === true) return
      endPending(answer.approved === true)
    }),
  ]

  function dispose(): void {
    if (disposed) return
    disposed = true
    for (const unsubscribe of registrations) unsubscribe()
    endPending(rendererGone())
  }

  return Object.freeze({ request, dispose })
}

export type ProjectCloseGuard = ReturnType<typeof installProjectCloseGuard>
