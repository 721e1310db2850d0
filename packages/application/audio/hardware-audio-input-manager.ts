/*
 * Starts a separate worker on first need, asks it through numbered messages and gives the page one
 * end of a fresh channel, so that the sound does not pass through here. `call` spawns or reuses
 * the worker, waits for its `ready` and parks a promise in `pending` until `settle` finds the same
 * id. `started` remembers which devices run: it answers a repeated `start` and decides whether a
 * loss is still worth telling. A device has to be started before it is connected. When the worker
 * exits, both maps are emptied and the next call spawns another.
 */
import {
  HARDWARE_AUDIO_CHANNELS as CHANNEL,
  type HardwareAudioDevice,
  type HardwareAudioStart,
} from '#contracts/audio/hardware-audio-protocol.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField, textOf } from '#contracts/core/shape.ts'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'

export interface HardwareAudioInputManagerOptions {
  readonly spawnWorker: () => SoundProcess
  readonly createMessageChannel: () => { readonly port1: PcmPort; readonly port2: PcmPort }
  /** The operator's page. */
  readonly getRenderer: () => { send(channel: string, payload: unknown, ports?: readonly PcmPort[]): void } | undefined
  /** Hears of a worker that did not end as it should. */
  readonly onError: (error: unknown) => void
  readonly deadlineMs?: number
}

interface Pending {
  readonly resolve: (value: unknown) => void
  readonly reject: (error: Error) => void
  readonly timer: ReturnType<typeof setTimeout>
}

interface Running {
  readonly worker: SoundProcess
  readonly ready: Promise<void>
}

const LONGEST_UID = 1024
const CLOSED = 'Аудиовходы закрыты.'

function requireUid(uid: unknown): string {
  if (isFilledText(uid) && uid.length <= LONGEST_UID) return uid
  throw new Error('Некорректное аудиоустройство.')
}

/** Multichannel devices, read by a process of their own whose sound goes straight to the page. */
export function createHardwareAudioInputManager({
  spawnWorker,
  createMessageChannel,
  getRenderer,
  onError,
  deadlineMs = 8000,
}: HardwareAudioInputManagerOptions) {
  const pending = new Map<number, Pending>()
  const started = new Map<string, HardwareAudioStart>()
  let running: Running | undefined
  let lastId = 0
  let closed = false
  let disposing: Promise<void> | undefined

  // Only a device still in `started` is reported, so a loss told twice, or one that arrives after
  // `stop`, does not reach the page again.
  function lose(uid: string, message: string): void {
    if (started.delete(uid)) getRenderer()?.send(CHANNEL.error, { uid, message })
  }

  function failAll(message: string): void {
    for (const { reject, timer } of pending.values()) {
      clearTimeout(timer)
      reject(new Error(message))
    }
    pending.clear()
    for (const uid of [...started.keys()]) lose(uid, message)
  }

  function startWorker(): Running {
    const worker = spawnWorker()
    const ready = new Promise<void>((resolve, reject) => {
      // `running` is cleared by the exit handler and not here, so calls made before that exit get
      // this same rejection.
      const timer = setTimeout(() => {
        reject(new Error('Не запустился адаптер многоканального входа.'))
        worker.kill()
      }, deadlineMs)
      worker.on('message', (message) => {
        const type = ownField(message, 'type')
        if (type === 'ready') {
          clearTimeout(timer)
          resolve()
        } else if (type === 'input-error') lose(String(ownField(message, 'uid')), errorMessage(message))
        else settle(message)
      })
      worker.on('exit', () => {
        clearTimeout(timer)
        // Does nothing once `ready` has settled; it matters for a worker that ends before it has
        // reported.
        reject(new Error('Адаптер аудиовходов завершился.'))
        if (running?.worker !== worker) return
        running = undefined
        failAll('Адаптер аудиовходов завершился.')
      })
    })
    // Keeps a failed start from becoming an unhandled rejection. Callers that await `ready` still
    // get the error.
    ready.catch(() => undefined)
    return { worker, ready }
  }

  // An answer that comes after its deadline finds no request and passes without effect.
  function settle(message: unknown): void {
    const id = Number(ownField(message, 'id'))
    const request = pending.get(id)
    pending.delete(id)
    clearTimeout(request?.timer)
    const error = ownField(message, 'error')
    if (error) request?.reject(new Error(textOf(error)))
    else request?.resolve(ownField(message, 'value'))
  }

  async function call(type: string, fields: object = {}): Promise<unknown> {
    if (closed) throw new Error(CLOSED)
    // Calls made while the worker starts share one process. The request's own deadline begins
    // after `ready`, so a first call can take up to two of them, 16 s with the default.
    const { worker, ready } = (running ??= startWorker())
    await ready
    const id = ++lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        pending.delete(id)
        reject(new Error('Аудиовход не ответил.'))
      }, deadlineMs)
      pending.set(id, { resolve, reject, timer })
      worker.postMessage({ id, type, ...fields })
    })
  }

  // `closed` is set only after the shutdown request, because `call` would otherwise refuse that
  // request too. Without a worker none is spawned just to be ended.
  async function dispose(): Promise<void> {
    const worker = running?.worker
    try {
      if (worker) await call('shutdown')
    } catch (error) {
      onError(error)
      worker?.kill()
    }
    closed = true
    failAll(CLOSED)
  }

  return Object.freeze({
    list: async () => (await call('list')) as readonly HardwareAudioDevice[],
    async start(given: unknown): Promise<HardwareAudioStart> {
      const uid = requireUid(given)
      const known = started.get(uid)
      if (known) return known
      const result = (await call('start', { uid })) as HardwareAudioStart
      started.set(uid, result)
      return result
    },
    async connect(given: unknown): Promise<{ readonly ok: true }> {
      const uid = requireUid(given)
      if (!started.has(uid) || !running) throw new Error('Аудиовход не запущен.')
      const page = getRenderer()
      if (!page) throw new Error('Окно Студии закрыто.')
      const { port1, port2 } = createMessageChannel()
      running.worker.postMessage({ type: 'connect', uid }, [port1])
      // Neither message carries an id, so no answer is awaited: `ok` means that the ports were
      // handed out, not that sound flows yet.
      page.send(CHANNEL.port, { uid }, [port2])
      return { ok: true }
    },
    async stop(given: unknown): Promise<unknown> {
      const uid = requireUid(given)
      // Forgotten before the worker is asked. A device that was not started costs no request and
      // spawns no worker.
      return started.delete(uid) ? call('stop', { uid }) : undefined
    },
    dispose: (): Promise<void> => (disposing ??= dispose()),
  })
}

export type HardwareAudioInputManager = ReturnType<typeof createHardwareAudioInputManager>
