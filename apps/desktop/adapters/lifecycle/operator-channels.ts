import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { Channels, StudioWindow, Unsubscribe } from '#platform/shell.ts'
import { isPageMainFrame } from './is-page-main-frame.ts'

export interface OperatorChannelsOptions {
  readonly channels: Pick<Channels, 'handle' | 'on'>
  readonly getWindow: () => StudioWindow | undefined
  /** True from the moment the operator agreed to close. */
  readonly isClosing: () => boolean
}

interface EventSource {
  subscribe(listener: (event: unknown) => void): Unsubscribe
}

/** The link carries nothing but an error's message: its code goes before the sentence, where the page looks for it. */
function withCode(error: unknown): unknown {
  const code = errorCode(error)
  return code === undefined ? error : new Error(`[${code}] ${errorMessage(error)}`, { cause: error })
}

/** Requests and notices of the operator page's main frame, and events to it. Nobody else is heard. */
export function createOperatorChannels({ channels, getWindow, isClosing }: OperatorChannelsOptions) {
  const send = (channel: string, payload: unknown): void => {
    const window = getWindow()
    if (window && !window.isDestroyed()) window.page.send(channel, payload)
  }

  return Object.freeze({
    /** A request of one area: strangers are refused with the area's own code. */
    handle: (channel: string, denied: string, run: (...args: never[]) => unknown): Unsubscribe =>
      channels.handle(channel, (sender, ...args) => {
        if (!isPageMainFrame(sender, getWindow())) throw new Error(denied)
        return (run as (...args: readonly unknown[]) => unknown)(...args)
      }),

    /** A command or dialog of the project shell; refused once the studio closes. */
    handleCommand: (channel: string, run: (...args: never[]) => unknown): Unsubscribe =>
      channels.handle(channel, async (sender, ...args) => {
        if (!isPageMainFrame(sender, getWindow()))
          throw codedError('PROJECT_SHELL_UNTRUSTED_SENDER', 'Запрос получен из другого окна.')
        if (isClosing()) throw codedError('APPLICATION_CLOSING', 'Vozora закрывается. Новые действия не принимаются.')
        try {
          return await (run as (...args: readonly unknown[]) => unknown)(...args)
        } catch (error) {
          throw withCode(error)
        }
      }),

    on: (channel: string, listener: (payload: unknown) => void): Unsubscribe =>
      channels.on(channel, (sender, payload) => {
        if (isPageMainFrame(sender, getWindow())) listener(payload)
      }),

    send,

    /** Hands every event of a service to the page. */
    forward: (channel: string, source: EventSource): Unsubscribe => source.subscribe((event) => send(channel, event)),
  })
}

export type OperatorChannels = ReturnType<typeof createOperatorChannels>
