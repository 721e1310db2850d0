import { codedError } from '#contracts/core/coded-error.ts'
import type { Channels, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from './is-page-main-frame.ts'

export interface PageShutdownResult {
  readonly ok?: boolean
  readonly failures?: readonly { readonly step: string; readonly code: string; readonly message: string }[]
  readonly alreadyClosed?: true
}

export interface RendererShutdownHandshakeOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly getWindow: () => StudioWindow | undefined
  readonly timeoutMs?: number
  readonly idFactory?: () => string
}

interface PendingAnswer {
  readonly token: string
  readonly resolve: (result: PageShutdownResult) => void
  readonly reject: (error: Error) => void
  readonly timer: NodeJS.Timeout
}

/** Asks the operator page, once, to stop its own controllers, and hands on what it answers. */
export function createRendererShutdownHandshake({
  channels,
  getWindow,
  timeoutMs = 45_000,
  idFactory = () => crypto.randomUUID(),
}: RendererShutdownHandshakeOptions) {
  let result: Promise<PageShutdownResult> | undefined
  let pending: PendingAnswer | undefined
  let disposed = false

  function take(): PendingAnswer | undefined {
    const answer = pending
    pending = undefined
    if (answer) clearTimeout(answer.timer)
    return answer
  }

  const stopListening = channels.on('lyr2:lifecycle:closed', (sender, payload) => {
    const message = payload as (PageShutdownResult & { token?: unknown }) | null
    if (!pending || !isPageMainFrame(sender, getWindow()) || message?.token !== pending.token) return
    take()?.resolve(message)
  })

  function ask(): Promise<PageShutdownResult> {
    if (disposed) return Promise.reject(new Error('RENDERER_SHUTDOWN_DISPOSED'))
    const window = getWindow()
    if (!window || window.isDestroyed()) return Promise.resolve({ alreadyClosed: true })
    return new Promise((resolve, reject) => {
      const token = idFactory()
      const timer = setTimeout(
        () => take()?.reject(codedError('RENDERER_SHUTDOWN_TIMEOUT', 'Окно не подтвердило завершение работы.')),
        timeoutMs,
      )
      pending = { token, resolve, reject, timer }
      try {
        window.page.send('lyr2:lifecycle:prepare-close', { token })
      } catch (error) {
        take()?.reject(error as Error)
      }
    })
  }

  function dispose(): void {
    if (disposed) return
    disposed = true
    stopListening()
    take()?.reject(codedError('RENDERER_SHUTDOWN_INTERRUPTED', 'Окно закрыто до завершения очистки.'))
  }

  return Object.freeze({ request: () => (result ??= ask()), dispose })
}

export type RendererShutdownHandshake = ReturnType<typeof createRendererShutdownHandshake>
