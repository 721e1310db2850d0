import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { DecoderRequest, DecoderStatus } from '#contracts/video/decoder-protocol.ts'
import type { DecoderProcess } from '#ports/video/decoder-process.ts'

/** A decoder's answers: its status, and what the request itself proves. */
export type DecoderAnswer = DecoderStatus & { readonly providerReady?: boolean }

interface Waiting {
  resolve(value: DecoderAnswer): void
  reject(error: Error): void
}

/** Asks one decoder process, each question answered once or failed: by its limit, by the end of the process or by hand. */
export function createDecoderCalls(
  process: DecoderProcess,
  failures: { readonly timeout: (type: string) => Error; readonly exit: () => Error },
) {
  const waiting = new Map<string, Waiting>()
  let ended: Error | undefined

  const endings = [
    process.on('message', (message) => {
      const id = ownField(message, 'id')
      const request = typeof id === 'string' ? waiting.get(id) : undefined
      if (!request) return
      const error = ownField(message, 'error')
      if (isRecord(error)) request.reject(codedError(String(error['code']), errorMessage(error)))
      else request.resolve(ownField(message, 'value') as DecoderAnswer)
    }),
    process.on('exit', () => fail(failures.exit())),
  ]

  /** Everything asked so far fails, and everything asked from now on. */
  function fail(error: Error): void {
    ended ??= error
    for (const request of [...waiting.values()]) request.reject(error)
  }

  return Object.freeze({
    ask(request: DecoderRequest, timeoutMs: number): Promise<DecoderAnswer> {
      if (ended) return Promise.reject(ended)
      const id = crypto.randomUUID()
      return new Promise<DecoderAnswer>((resolve, reject) => {
        const timer = setTimeout(() => settle(() => reject(failures.timeout(request.type))), timeoutMs)
        const settle = (tell: () => void) => {
          clearTimeout(timer)
          waiting.delete(id)
          tell()
        }
        waiting.set(id, { resolve: (value) => settle(() => resolve(value)), reject: (error) => settle(() => reject(error)) })
        process.postMessage({ ...request, id })
      })
    },
    fail,
    /** Leaves the process to the next one who asks it. */
    release(): void {
      for (const end of endings) end()
    },
  })
}

export type DecoderCalls = ReturnType<typeof createDecoderCalls>
