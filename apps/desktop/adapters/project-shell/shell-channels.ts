import { codedError } from '#contracts/core/coded-error.ts'
import type { Channels, Sender, StudioWindow, Unsubscribe } from '#platform/shell.ts'

export interface ShellChannelsOptions {
  readonly channels: Pick<Channels, 'handle'>
  readonly getWindow: () => StudioWindow | undefined
  /** True from the moment the operator agreed to close. */
  readonly isClosing?: () => boolean
}

export interface EventSource {
  subscribe(listener: (event: never) => void): Unsubscribe
}

/** The operator page's requests to services, and the services' events to the page. Nobody else is heard. */
export function createShellChannels({ channels, getWindow, isClosing = () => false }: ShellChannelsOptions) {
  const registrations: Unsubscribe[] = []

  function assertOperator(sender: Sender): void {
    const window = getWindow()
    if (!window || window.isDestroyed() || sender.page !== window.page || !sender.mainFrame)
      throw codedError('PROJECT_SHELL_UNTRUSTED_SENDER', 'Запрос получен из другого окна.')
  }

  function handle(channel: string, run: (...args: never[]) => unknown): void {
    registrations.push(
      channels.handle(channel, (sender, ...args) => {
        assertOperator(sender)
        if (isClosing()) throw codedError('APPLICATION_CLOSING', 'Vozora закрывается. Новые действия не принимаются.')
        return (run as (...args: readonly unknown[]) => unknown)(...args)
      }),
    )
  }

  function send(channel: string, payload: unknown): void {
    const window = getWindow()
    if (window && !window.isDestroyed()) window.page.send(channel, payload)
  }

  return Object.freeze({
    handle,
    send,
    forward(channel: string, source: EventSource): void {
      registrations.push(source.subscribe((event: unknown) => send(channel, event)))
    },
    dispose(): void {
      for (const end of registrations.splice(0)) end()
    },
  })
}

export type ShellChannels = ReturnType<typeof createShellChannels>
