/*
 * Reads DeckLink inputs on a steady beat and shares each reading among the ports connected to that
 * input. A connect message starts the input if nobody uses it yet, and the last port to close
 * stops it. Pictures and sound go only to clients that have given a credit, and each delivery uses
 * the credit up. An input that throws or stays silent too long is stopped, and its clients get the
 * error before their ports close.
 */
import type { DeckLinkInputs, DeckLinkMessage } from '#contracts/capture/deck-link.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'

export interface DeckLinkWorkerOptions {
  readonly inputs: DeckLinkInputs
  readonly send: (message: unknown) => void
  /** Ends the process once everything sent has gone out. */
  readonly exit: (code: number) => void
  readonly now: () => number
}

interface Client {
  readonly port: PcmPort
  readonly withAudio: boolean
  /**
   * One credit allows one message. The client has to send another before it gets the next, so a
   * slow page misses pictures instead of queueing them.
   */
  videoCredit: boolean
  audioCredit: boolean
}

interface Source {
  readonly clients: Set<Client>
  /**
   * The counter from the last reading; a change in it is the sign that the signal is alive.
   */
  received: number
  lastVideo: number
}

const BEAT_MS = 4
const SILENCE_MS = 4500

/** Reads DeckLink inputs, each once however many pages look at it. Who has no room misses a picture. */
export function createDeckLinkWorker({ inputs, send, exit, now }: DeckLinkWorkerOptions) {
  const sources = new Map<string, Source>()
  const say = ({ port }: Client, message: DeckLinkMessage) => port.postMessage(message)

  function stop(id: string, error?: unknown): void {
    const source = sources.get(id)
    if (!source) return
    // Removed before the ports close, so that a close event arriving from one of them finds
    // another state and does not stop the input again.
    sources.delete(id)
    try {
      inputs.stop(id)
    } catch (failure) {
      // The card may be gone already.
      error ??= failure
    }
    for (const client of source.clients) {
      if (error !== undefined) say(client, { type: 'error', message: errorMessage(error) })
      client.port.close()
    }
  }

  function readSource(id: string, source: Source): void {
    const looking = [...source.clients].filter(({ videoCredit }) => videoCredit)
    const listening = [...source.clients].filter(({ audioCredit }) => audioCredit)
    const { video, audio, ...signal } = inputs.read(id, looking.length > 0, listening.length > 0)
    // Watches the counter rather than the picture, because a picture is requested only when
    // somebody has credit. With no change since 0 ms, a beat at 4500 still passes and one at 4501
    // throws.
    if (signal.received !== source.received) Object.assign(source, { received: signal.received, lastVideo: now() })
    if (now() - source.lastVideo > SILENCE_MS) throw new Error('DeckLink не получает видео с выбранного входа.')
    if (video)
      for (const client of looking) {
        client.videoCredit = false
        say(client, { type: 'video', ...video, ...signal })
      }
    if (audio && audio.length > 0)
      for (const client of listening) {
        client.audioCredit = false
        say(client, { type: 'audio', packets: audio })
      }
  }

  function tick(): void {
    for (const [id, source] of sources) {
      // Caught for each source, so that one failing card does not keep the others from being read.
      try {
        readSource(id, source)
      } catch (error) {
        stop(id, error)
      }
    }
  }

  function sourceOf(id: string): Source {
    const known = sources.get(id)
    if (known) return known
    // Started before it is registered: if start throws, no entry remains and a later connect tries
    // again.
    inputs.start(id)
    const source: Source = { clients: new Set(), received: 0, lastVideo: now() }
    sources.set(id, source)
    return source
  }

  function connect(id: string, withAudio: boolean, port: PcmPort | undefined): void {
    if (!port) return
    const client: Client = { port, withAudio, videoCredit: false, audioCredit: false }
    try {
      const source = sourceOf(id)
      source.clients.add(client)
      port.on('message', (message) => {
        const type = ownField(message, 'type')
        if (type === 'video-credit') client.videoCredit = true
        else if (type === 'audio-credit') client.audioCredit = withAudio
      })
      port.on('close', () => {
        // The identity check matters when the same id has been started anew: a port of the former
        // source must not stop the present one.
        if (source.clients.delete(client) && source.clients.size === 0 && sources.get(id) === source) stop(id)
      })
      // Started after the listeners are attached, so that credits already waiting in the port are
      // not lost.
      port.start()
      say(client, { type: 'ready' })
    } catch (error) {
      say(client, { type: 'error', message: errorMessage(error) })
      port.close()
    }
  }

  let timer: NodeJS.Timeout | undefined

  // Sends the id back with the result or the error text, by which the bridge finds the waiting
  // question.
  function answer(id: unknown, work: () => object): void {
    try {
      send({ id, ...work() })
    } catch (error) {
      send({ id, error: errorMessage(error) })
    }
  }

  return Object.freeze({
    begin(): void {
      timer = setInterval(tick, BEAT_MS)
    },
    receive(message: unknown, [port]: readonly PcmPort[]): void {
      const id = ownField(message, 'id')
      switch (ownField(message, 'type')) {
        case 'connect':
          connect(String(ownField(message, 'deviceId')), ownField(message, 'audio') === true, port)
          break
        case 'list':
          answer(id, () => ({ devices: inputs.list() }))
          break
        case 'shutdown':
          // The beat ends first, so no reading follows. The answer is sent before the exit is
          // scheduled, otherwise the bridge would wait for it in vain.
          clearInterval(timer)
          answer(id, () => {
            for (const source of [...sources.keys()]) stop(source)
            return {}
          })
          setImmediate(() => exit(0))
          break
      }
    },
  })
}
