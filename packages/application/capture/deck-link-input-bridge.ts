/*
 * Connects the operator's page with a separate process that reads DeckLink cards, starting that
 * process on first need. Listing is a question with an id, answered by a message from the process
 * within a deadline. Opening gives one end of a new channel to the process and the other to the
 * page, so pictures do not pass through here. When the process exits, its open questions fail and
 * the next request starts a new one; disposal removes the handlers before it asks for a shutdown.
 */
import { DECK_LINK_CHANNELS as CHANNEL, type DeckLinkDevice } from '#contracts/capture/deck-link.ts'
import { isText, ownField, textOf } from '#contracts/core/shape.ts'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'

interface PageWindow {
  readonly page: { send(channel: string, payload: unknown, ports?: readonly PcmPort[]): void }
  isDestroyed(): boolean
}

type Handle = (channel: string, denied: string, run: (payload: unknown) => unknown) => () => void

export interface DeckLinkInputBridgeOptions {
  /** Answers the operator's page and nobody else. */
  readonly channels: { readonly handle: Handle }
  readonly spawnWorker: () => SoundProcess
  readonly createChannel: () => { readonly port1: PcmPort; readonly port2: PcmPort }
  /** The operator's. */
  readonly getWindow: () => PageWindow | undefined
  readonly supported: boolean
  readonly deadlineMs?: number
}

interface Pending {
  readonly resolve: (answer: unknown) => void
  readonly reject: (error: Error) => void
  readonly timer: ReturnType<typeof setTimeout>
}

const DENIED = 'DECKLINK_SENDER_DENIED'
/**
 * Up to 20 digits with an optional minus sign: 'decklink:-3' passes, 'decklink:1a' does not.
 */
const DEVICE_ID = /^decklink:-?\d{1,20}$/
/**
 * Takes 36 lower-case hex digits or hyphens, which a UUID from crypto.randomUUID fits; where the
 * hyphens stand is not checked.
 */
const TOKEN = /^[\da-f-]{36}$/

/** Lets the operator's page open the inputs of DeckLink cards, which a process of their own reads. */
export function createDeckLinkInputBridge(options: DeckLinkInputBridgeOptions) {
  const { channels, spawnWorker, createChannel, getWindow, supported, deadlineMs = 3000 } = options
  const pending = new Map<string, Pending>()
  let worker: SoundProcess | undefined
  let disposing: Promise<void> | undefined
  let closed = false

  // Takes a request out of the map before it is answered, so that answer, deadline and exit cannot
  // settle it twice. An id no longer pending, as with a late answer, gives undefined.
  function settle(id: string): Pending | undefined {
    const request = pending.get(id)
    pending.delete(id)
    clearTimeout(request?.timer)
    return request
  }

  function startWorker(): SoundProcess {
    if (closed) throw new Error('Захват DeckLink закрыт.')
    const started = spawnWorker()
    started.on('message', (message) => {
      const request = settle(textOf(ownField(message, 'id')))
      const error = textOf(ownField(message, 'error'))
      if (error) request?.reject(new Error(error))
      else request?.resolve(message)
    })
    started.on('exit', () => {
      if (worker !== started) return
      worker = undefined
      // Fails the open questions at once instead of leaving them to their deadlines. The keys are
      // copied because settle deletes from the map.
      for (const id of [...pending.keys()]) settle(id)?.reject(new Error('Адаптер DeckLink завершился.'))
    })
    return started
  }

  function call(type: string): Promise<unknown> {
    const running = (worker ??= startWorker())
    const id = crypto.randomUUID()
    return new Promise((resolve, reject) => {
      // A missed deadline fails this question only: the process stays and receives the next one.
      const timer = setTimeout(() => settle(id)?.reject(new Error('Адаптер DeckLink не ответил.')), deadlineMs)
      pending.set(id, { resolve, reject, timer })
      running.postMessage({ id, type })
    })
  }

  async function list(): Promise<readonly DeckLinkDevice[]> {
    if (!supported) return []
    const devices = ownField(await call('list'), 'devices')
    return Array.isArray(devices) ? devices : []
  }

  async function open(request: unknown): Promise<void> {
    const [token, deviceId] = [ownField(request, 'token'), ownField(request, 'deviceId')]
    if (!supported || !isText(deviceId) || !DEVICE_ID.test(deviceId) || !isText(token) || !TOKEN.test(token))
      throw new Error('Некорректный видеовход DeckLink.')
    const running = (worker ??= startWorker())
    const { port1, port2 } = createChannel()
    try {
      // A connect carries no id and gets no answer here. If the card cannot be started, the worker
      // says so over the port.
      running.postMessage({ type: 'connect', deviceId, audio: ownField(request, 'audio') === true }, [port1])
      const window = getWindow()
      if (!window || window.isDestroyed()) throw new Error('Окно Студии закрыто.')
      window.page.send(CHANNEL.port, { token }, [port2])
    } catch (error) {
      port1.close()
      port2.close()
      throw error
    }
  }

  const registrations = [channels.handle(CHANNEL.list, DENIED, list), channels.handle(CHANNEL.open, DENIED, open)]

  async function dispose(): Promise<void> {
    for (const end of registrations) end()
    const running = worker
    try {
      // Without a running process there is nothing to shut down, and none is started for it. A
      // process that fails to answer in time is killed.
      if (running) await call('shutdown')
    } catch {
      running?.kill()
    }
    closed = true
  }

  return Object.freeze({ dispose: (): Promise<void> => (disposing ??= dispose()) })
}
