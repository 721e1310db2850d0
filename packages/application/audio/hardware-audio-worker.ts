/*
 * Reads started devices on a beat and passes their sound on, either as numbered packets through a
 * port or by way of a shared place that the page names. `receive` maps a request to a job and
 * answers it. `start` makes the entry in `sources`, `connect` gives it a port, and `ready` from
 * the far end of that port lets `tick` serve it. Packets are held back by credits that have to
 * return, while carried sound is only watched. A source that stalls, falls silent or throws is
 * reported and then stopped.
 */
import type { HardwareAudioInputs } from '#contracts/audio/hardware-audio-protocol.ts'
import { type InputPcmPacket, isSoundPlace, PACKET_WINDOW } from '#contracts/audio/input-pcm.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'
import { createAwakeClock } from '../core/awake-clock.ts'
import { createBeat } from '../core/beat.ts'

export interface HardwareAudioWorkerOptions {
  readonly inputs: HardwareAudioInputs
  readonly send: (message: unknown) => void
  /** Ends the process once everything sent has gone out. */
  readonly exit: (code: number) => void
  readonly now: () => number
}

interface Source {
  port: PcmPort | undefined
  ready: boolean
  /**
   * Sequence numbers that were sent and have not come back yet.
   */
  readonly credits: Set<unknown>
  /**
   * Runs on across connections: `connect` clears the credits but not this.
   */
  sequence: number
  /**
   * Moved on by a returned credit for packets and by a new beat for carried sound.
   */
  lastProgress: number
  /** What was known at the last look at sound that goes its own way. */
  carried: { readonly frames: number; readonly beats: number } | undefined
  lastSound: number
}

const BEAT_MS = 5
/** Sound that goes its own way only wants to be looked after. */
const LOOK_MS = 100
const STALL_MS = 3000
const SILENCE_MS = 5000

/** Reads multichannel devices and sends their sound to the operator's page. */
export function createHardwareAudioWorker({ inputs, send, exit, now }: HardwareAudioWorkerOptions) {
  const sources = new Map<string, Source>()
  const awake = createAwakeClock(now)
  let closing = false

  function stop(uid: string): void {
    const source = sources.get(uid)
    sources.delete(uid)
    source?.port?.close()
    inputs.stop(uid)
  }

  function fail(uid: string, message: string): void {
    send({ type: 'input-error', uid, message })
    stop(uid)
  }

  function sendPacket(uid: string, source: Source): void {
    // With a full window nothing is read. The receiver is given up once more than 3000 ms have
    // passed without a returned credit.
    if (source.credits.size >= PACKET_WINDOW) {
      if (awake() - source.lastProgress > STALL_MS) fail(uid, 'Получатель аудиовхода не отвечает.')
      return
    }
    const piece = inputs.read(uid)
    if (!piece.frames) {
      if (awake() - source.lastProgress > SILENCE_MS) fail(uid, 'От аудиоустройства больше не поступает сигнал.')
      return
    }
    const sequence = ++source.sequence
    source.credits.add(sequence)
    source.port?.postMessage({ type: 'pcm', sequence, ...piece } satisfies InputPcmPacket)
  }

  /** Sound in shared memory waits for nobody on its way. Where that can't be had, packets do it. */
  function carry(uid: string, source: Source, place: unknown): void {
    if (!inputs.carry || !isSoundPlace(place)) return
    // If this throws, `carried` stays undefined and `tick` goes on with packets.
    try {
      inputs.carry(uid, place)
      source.carried = { frames: 0, beats: 0 }
      source.lastSound = awake()
    } catch (error) {
      console.warn('[LYR2 AUDIO INPUT] The sound goes in packets', errorMessage(error))
    }
  }

  // Frames tell of the device and beats of the page; only a change since the last look moves the
  // matching time on. Silence is tested first, so a source past both limits is put down to the
  // device.
  function lookAfter(uid: string, source: Source): void {
    const now = inputs.carried?.(uid) ?? { frames: 0, beats: 0 }
    if (now.beats !== source.carried?.beats) source.lastProgress = awake()
    if (now.frames !== source.carried?.frames) source.lastSound = awake()
    source.carried = now
    if (awake() - source.lastSound > SILENCE_MS) fail(uid, 'От аудиоустройства больше не поступает сигнал.')
    else if (awake() - source.lastProgress > STALL_MS) fail(uid, 'Получатель аудиовхода не отвечает.')
  }

  function tick(): void {
    // `fail` may delete from this map during the walk, which a Map allows.
    for (const [uid, source] of sources) {
      if (!source.port || !source.ready) continue
      try {
        if (source.carried) lookAfter(uid, source)
        else sendPacket(uid, source)
      } catch (error) {
        fail(uid, errorMessage(error))
      }
    }
    keepPace()
  }

  const beat = createBeat(tick)
  function keepPace(): void {
    const heard = [...sources.values()].filter(({ port, ready }) => port && ready)
    // A single source in packets is enough for the 5 ms pace. The empty case comes first because
    // `every` is true for an empty list.
    beat.keep(heard.length === 0 ? 0 : heard.every(({ carried }) => carried) ? LOOK_MS : BEAT_MS)
  }

  function start(uid: string): unknown {
    if (closing) throw new Error('Аудиовходы закрываются.')
    // Comes before the entry is made, so a device that fails to start leaves nothing in `sources`.
    const started = inputs.start(uid)
    if (!sources.has(uid))
      sources.set(uid, {
        port: undefined,
        ready: false,
        credits: new Set(),
        sequence: 0,
        lastProgress: awake(),
        carried: undefined,
        lastSound: awake(),
      })
    return started
  }

  function connect(uid: string, port: PcmPort | undefined): void {
    const source = sources.get(uid)
    if (!source || !port) throw new Error('Аудиовход не запущен.')
    source.port?.close()
    // Has to happen before `carried` is reset below, since that field says whether there is
    // anything to let go.
    if (source.carried) inputs.letGo?.(uid)
    Object.assign(source, { port, ready: false, carried: undefined })
    source.credits.clear()
    port.on('message', (message) => {
      // A late `closed` from a replaced port must not stop the source that a newer port now
      // serves.
      if (source.port !== port) return
      const type = ownField(message, 'type')
      if (type === 'ready') {
        source.ready = true
        source.lastProgress = awake()
        if (!source.carried) carry(uid, source, ownField(message, 'place'))
        keepPace()
      } else if (type === 'credit') {
        // `delete` is false for a number already returned or never sent, so a repeated credit does
        // not put off the stall limit.
        if (source.credits.delete(ownField(message, 'sequence'))) source.lastProgress = awake()
      } else if (type === 'closed' && sources.get(uid) === source) stop(uid)
    })
    port.start()
  }

  function shutdown(): unknown {
    closing = true
    beat.keep(0)
    for (const uid of [...sources.keys()]) stop(uid)
    // Put off so that `receive` can still send the answer, which goes out after this method
    // returns.
    setImmediate(() => exit(0))
    return { ok: true }
  }

  return Object.freeze({
    begin(): void {
      send({ type: 'ready' })
    },
    receive(message: unknown, [port]: readonly PcmPort[]): void {
      const [id, uid] = [ownField(message, 'id'), String(ownField(message, 'uid'))]
      const jobs: Readonly<Record<string, () => unknown>> = {
        list: inputs.list,
        start: () => start(uid),
        connect: () => connect(uid, port),
        stop() {
          stop(uid)
          return { ok: true }
        },
        shutdown,
      }
      const job = jobs[String(ownField(message, 'type'))]
      if (!job) return
      try {
        const value = job()
        if (id !== undefined) send({ id, value, error: null })
      } catch (error) {
        send({ id, value: null, error: errorMessage(error) })
      }
    },
  })
}
