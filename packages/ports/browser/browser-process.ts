import type { BrowserRequest } from '#contracts/browser/managed-browser.ts'

/** A program that the studio runs beside itself and speaks to in plain messages. */
export interface ChildProgram {
  readonly pid: number | undefined
  /** Whether it hears what it is told. */
  isConnected(): boolean
  hasEnded(): boolean
  /** `failed` is called when the message did not reach it. */
  send(message: BrowserRequest, failed?: () => void): void
  signal(name: 'SIGTERM' | 'SIGKILL'): void
  on(name: 'message', listener: (message: unknown) => void): () => void
  on(name: 'exit', listener: () => void): () => void
  /** It could not even be started. */
  on(name: 'error', listener: (error: Error) => void): () => void
}

export interface BrowserStart {
  readonly url: string
  readonly slotId: number
}
