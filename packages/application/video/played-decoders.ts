import type { DecoderOrder } from '#contracts/video/decoder-protocol.ts'
import type { DecoderFrames, DecoderProcess, VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { continuousTimelineOf } from './continuous-timeline.ts'
import { createNativeVideoWorkerPool } from './decoder-pool.ts'

export interface PlayedDecoder extends DecoderProcess {
  /** All that it was asked, in order. */
  readonly orders: DecoderOrder[]
  say(message: object): void
  end(code: number | null): void
  tellTime(): void
}

export interface PlayedDecodersOptions {
  /** What they fail. */
  readonly refuses?: (order: DecoderOrder) => boolean
  /** What they never answer. */
  readonly ignores?: (order: DecoderOrder) => boolean
  /** Films that play get on, instead of standing where they were told to be. */
  readonly getOn?: boolean
}

/** Decoder processes that do at once what they are asked. */
export function createPlayedDecoders({
  refuses = () => false,
  ignores = () => false,
  getOn = false,
}: PlayedDecodersOptions = {}) {
  const all: PlayedDecoder[] = []

  function spawnWorker(): PlayedDecoder {
    const listeners = { message: new Set<(message: unknown) => void>(), exit: new Set<(code: number | null) => void>() }
    const orders: DecoderOrder[] = []
    let state = {
      continuousTimeline: false,
      ready: true,
      paused: true,
      seekPending: false,
      generation: 1,
      'time-pos': 0,
      width: 0,
      height: 0,
    }
    let lookedAt = Date.now()
    function look(): typeof state {
      const seconds = getOn && !state.paused ? (Date.now() - lookedAt) / 1000 : 0
      lookedAt = Date.now()
      return { ...state, 'time-pos': state['time-pos'] + seconds }
    }
    const tell = (message: object) => [...listeners.message].forEach((listener) => listener(message))
    const end = (code: number | null) => [...listeners.exit].forEach((listener) => listener(code))

    function follow(order: DecoderOrder): void {
      state = look()
      if (order.type === 'start') {
        const { position, width, height } = order
        state = { ...state, continuousTimeline: continuousTimelineOf(order) !== null, 'time-pos': position, width, height }
      }
      if (order.type === 'resize') state = { ...state, width: order.width, height: order.height }
      if (order.type === 'seek') state = { ...state, 'time-pos': order.position }
      if (order.type === 'properties' && 'pause' in order.values) state = { ...state, paused: order.values['pause'] === true }
    }

    function answer(order: DecoderOrder): void {
      if (order.type === 'shutdown') return end(0)
      if (!('id' in order) || ignores(order)) return
      const { id } = order
      if (refuses(order)) return tell({ id, error: { code: 'REFUSED', message: 'REFUSED' } })
      follow(order)
      tell({ id, value: { ...state, providerReady: true, parked: order.type === 'park' } })
    }

    const decoder: PlayedDecoder = {
      pid: 1000 + all.length,
      orders,
      say: tell,
      tellTime() {
        state = look()
        tell({ type: 'clock', state: { 'estimated-vf-fps': 25, eofReached: false, ...state } })
      },
      end,
      postMessage(order) {
        orders.push(order)
        queueMicrotask(() => answer(order))
      },
      kill: () => end(null),
      on(name: 'message' | 'exit', listener: never) {
        listeners[name].add(listener)
        return () => void listeners[name].delete(listener)
      },
    }
    all.push(decoder)
    queueMicrotask(() => tell({ type: 'ready' }))
    return decoder
  }

  const frames: DecoderFrames = {
    receiver: 'main',
    open: (sourceId) => sourceId as ReturnType<DecoderFrames['open']>,
    hasPicture: () => true,
    close() {},
    dispose() {},
  }

  return {
    all,
    frames,
    /** Every film says where it is, as it does all the time. */
    tellTime: () => all.forEach((decoder) => decoder.tellTime()),
    pool: (maxWorkers = 14) => createNativeVideoWorkerPool({ spawnWorker, warmFile: '/warm.mp4', maxWorkers }),
  }
}

export const playedRequest = (change: Partial<VideoSourceRequest> = {}): VideoSourceRequest => ({
  materialId: 'film',
  surface: 'preview',
  location: '/film.mp4',
  version: 'first',
  width: 1920,
  height: 1080,
  frameCount: 250,
  clockStart: 0,
  firstPicture: 0,
  soundEnd: null,
  frameRate: '25/1',
  rotation: 0,
  duration: 10,
  position: 0,
  playing: false,
  trimStart: 0,
  trimEnd: 10,
  loop: false,
  trimPreview: false,
  hasAudio: false,
  settings: { pauseOnHide: true },
  revision: 0,
  ...change,
})
