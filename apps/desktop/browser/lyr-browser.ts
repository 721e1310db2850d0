import { BROWSER_SHELL, type ManagedBrowserState } from '#contracts/browser/managed-browser.ts'
import { STRIP_HEARS, STRIP_SAYS, type StripMessage } from '#platform/web/strip-link.ts'

/** All that the strip can do: speak to the process of its browser. */
export interface LyrBrowser {
  command(action: string, fields?: object): void
  /** The process answers with its state. */
  ready(): void
  onLanguage(listener: (language: string) => void): void
  onState(listener: (state: ManagedBrowserState) => void): void
}

export function openLyrBrowser(): LyrBrowser {
  const world = globalThis as unknown as Record<string, unknown>
  const says = world[STRIP_SAYS] as (text: string) => void
  const listeners = new Map<string, (message: never) => void>()
  world[STRIP_HEARS] = ({ channel, message }: StripMessage) => listeners.get(channel)?.(message as never)
  const say = (channel: string, message: unknown = null) => says(JSON.stringify({ channel, message } satisfies StripMessage))
  return Object.freeze({
    command: (action: string, fields: object = {}) => say(BROWSER_SHELL.command, { action, ...fields }),
    ready: () => say(BROWSER_SHELL.ready),
    onLanguage: (listener: (language: string) => void) => void listeners.set(BROWSER_SHELL.language, listener),
    onState: (listener: (state: ManagedBrowserState) => void) => void listeners.set(BROWSER_SHELL.state, listener),
  })
}
