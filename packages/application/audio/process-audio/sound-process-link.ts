import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord } from '#contracts/core/shape.ts'
import type { ProcessAudioRequest, SourceError } from '#contracts/audio/process-audio-protocol.ts'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'

export interface SoundProcessLinkOptions {
  readonly spawnWorker: () => SoundProcess
  readonly deadlineMs: number
  /** It ended, or never came up. The next request starts another one. */
  readonly onFailure: (error: Error) => void
  readonly onSourceError: (notice: SourceError) => void
}

interface Pending {
  readonly resolve: (value: unknown) => void
  readonly reject: (error: unknown) => void
}

type Fields<Type> = Omit<Extract<ProcessAudioRequest, { type: Type }>, 'type'>

/** Asks the sound process, and starts it when there is something to ask. */
export function createSoundProcessLink(options: SoundProcessLinkOptions) {
  const { spawnWorker, deadlineMs, onFailure, onSourceError } = options
  const requests = new Map<string, Pending>()
  let current: { readonly worker: SoundProcess; readonly ready: Promise<void> } | undefined
  let closed = false

  function failRequests(error: Error): void {
    const pending = [...requests.values()]
    requests.clear()
    for (const { reject } of pending) reject(error)
  }

  function start() {
    const worker = spawnWorker()
    const isCurrent = () => current?.worker === worker
    let begun = () => {}
    let fail = (_error: Error) => {}

    const ready = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        fail(codedError('PROCESS_AUDIO_START_TIMEOUT', 'Не запустился системный адаптер звука.'))
        worker.kill()
      }, deadlineMs)
      begun = () => {
        clearTimeout(timer)
        resolve()
      }
      fail = (error) => {
        clearTimeout(timer)
        reject(error)
        if (!isCurrent()) return
        current = undefined
        failRequests(error)
        onFailure(error)
      }
    })
    ready.catch(() => undefined)

    worker.on('message', (message) => {
      if (!isCurrent() || !isRecord(message)) return
      if (message['type'] === 'ready') begun()
      else if (message['type'] === 'source-error') onSourceError(message as unknown as SourceError)
      else settle(message)
    })
    worker.on('exit', (code) => fail(codedError('PROCESS_AUDIO_EXIT', `Системный адаптер звука завершился (${code}).`)))
    current = { worker, ready }
    return current
  }

  function settle({ id, value, error }: Readonly<Record<string, unknown>>): void {
    const pending = requests.get(String(id))
    requests.delete(String(id))
    if (error) pending?.reject(codedError(errorCode(error) ?? 'PROCESS_AUDIO_FAILED', errorMessage(error)))
    else pending?.resolve(value)
  }

  async function call<Type extends ProcessAudioRequest['type']>(
    type: Type,
    fields: Fields<Type>,
    ports: readonly PcmPort[] = [],
  ): Promise<unknown> {
    if (closed) throw new Error('Звуковой адаптер завершён.')
    const { worker, ready } = current ?? start()
    await ready
    const id = crypto.randomUUID()
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        requests.delete(id)
        reject(codedError('PROCESS_AUDIO_TIMEOUT', 'Системный адаптер звука не ответил.'))
      }, deadlineMs)
      const ended =
        <Value>(settleWith: (value: Value) => void) =>
        (value: Value) => {
          clearTimeout(timer)
          settleWith(value)
        }
      requests.set(id, { resolve: ended(resolve), reject: ended(reject) })
      try {
        worker.postMessage({ id, type, ...fields }, ports)
      } catch (error) {
        requests.get(id)?.reject(error)
        requests.delete(id)
      }
    })
  }

  return Object.freeze({
    call,
    isRunning: () => current !== undefined,
    close(error: Error): void {
      closed = true
      failRequests(error)
    },
  })
}

export type SoundProcessLink = ReturnType<typeof createSoundProcessLink>
