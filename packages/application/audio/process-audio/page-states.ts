import type { ProcessAudioRecord, ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'

export interface PageStatesOptions {
  /** To the operator's page. Throws when there is none. */
  readonly send: (state: ProcessAudioState, ports: readonly PcmPort[]) => void
  readonly deadlineMs: number
}

/** It stands still, and does what it was told as soon as it goes on. */
export const isSilentPage = (error: unknown): boolean => errorCode(error) === 'PROCESS_AUDIO_GRAPH_TIMEOUT'

/** Tells the operator's page how to treat each source, and waits until it has done so. */
export function createPageStates({ send, deadlineMs }: PageStatesOptions) {
  const waiting = new Map<string, (failure?: Error) => void>()

  return Object.freeze({
    deliver(record: ProcessAudioRecord, { ports = [], remove = false }: { ports?: readonly PcmPort[]; remove?: boolean } = {}) {
      return new Promise<void>((resolve, reject) => {
        const token = crypto.randomUUID()
        const settle = (failure?: Error) => {
          clearTimeout(timer)
          waiting.delete(token)
          if (failure) reject(failure)
          else resolve()
        }
        const text = 'Звуковая шина не подтвердила подключение приложения.'
        const timer = setTimeout(() => settle(codedError('PROCESS_AUDIO_GRAPH_TIMEOUT', text)), deadlineMs)
        waiting.set(token, settle)
        try {
          send({ token, ...record, remove }, ports)
        } catch (error) {
          settle(error as Error)
        }
      })
    },
    /** True when somebody waited for it. */
    acknowledge(message: unknown): boolean {
      const settle = waiting.get(String(ownField(message, 'token')))
      if (!settle) return false
      const text = ownField(message, 'message')
      if (ownField(message, 'ok') === true) settle()
      else settle(codedError('PROCESS_AUDIO_GRAPH_FAILED', isFilledText(text) ? text : 'Звуковой источник не подключён.'))
      return true
    },
    fail(error: Error): void {
      for (const settle of [...waiting.values()]) settle(error)
    },
  })
}

export type PageStates = ReturnType<typeof createPageStates>
