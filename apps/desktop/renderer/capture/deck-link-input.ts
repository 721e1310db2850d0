import type { InputPcmPacket } from '#contracts/audio/input-pcm.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import type {
  DeckLinkCredit,
  DeckLinkDevice,
  DeckLinkMessage,
  DeckLinkOpening,
  DeckLinkPacket,
  DeckLinkPicture,
} from '#contracts/capture/deck-link.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SoundReceiver, SoundReceivers } from '../audio/sound-receivers.ts'
import { requireDeckLinkSource } from './deck-link-devices.ts'

export interface DeckLinkInputOptions {
  readonly window: Window
  /** Absent where no card can be read. */
  readonly bridge: { list<Devices>(): Promise<Devices>; open(opening: DeckLinkOpening): Promise<unknown> } | null
  readonly audioContext: AudioContext
  readonly openReceiver: SoundReceivers['openDevice']
}

export interface DeckLinkOpenOptions {
  readonly signal?: AbortSignal | undefined
  /** The sound of the opening before: it goes on in the same track. */
  readonly retainedAudio?: MediaStreamTrack | undefined
  /** Between two pictures, where a few of them are enough. */
  readonly videoIntervalMs?: number
}

/** Sound on its way from a card into one track. */
interface Feed {
  readonly track: MediaStreamTrack
  readonly receiver: SoundReceiver
  readonly port: MessagePort
  /** Closes the opening that feeds it. */
  owner: (() => void) | undefined
}

type Finish = (error?: Error) => void

const OPEN_MS = 5000
const LOOK_MS = 1000
const SILENCE_MS = 6500
const BUFFER = { channels: 2, initialBufferMs: 90, targetBufferMs: 95 }
const RATE = 48_000

const feeds = new WeakMap<MediaStreamTrack, Feed>()

/** The node that plays the sound of a card: the mixer takes it from there, not by way of the track. */
export function deckLinkAudioNode(stream: MediaStream): AudioNode | null {
  const [track] = stream.getAudioTracks()
  return (track && feeds.get(track)?.receiver.node) ?? null
}

const unavailable = (message: string) => codedError('CAPTURE_SOURCE_UNAVAILABLE', message)
/** Whatever went wrong, the card is asked for again. */
const fail = (error: unknown): never => {
  throw unavailable(errorMessage(error))
}

/** Calls back when somebody stops the track, which tells nobody by itself. */
function onStop(track: MediaStreamTrack, stopped: () => void): void {
  const { stop } = track
  track.stop = () => {
    stop.call(track)
    stopped()
  }
}

/** The samples as the mixer wants them; the bytes may begin anywhere. */
function samplesOf({ data, frames }: DeckLinkPacket): Float32Array {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  return Float32Array.from({ length: frames * 2 }, (_, index) => view.getInt16(index * 2, true) / 32_768)
}

function frameOf({ data, width, height, duration, rec601 }: DeckLinkPicture, timestamp: number): VideoFrame {
  return new VideoFrame(data, {
    format: 'I422',
    codedWidth: width,
    codedHeight: height,
    timestamp,
    ...(duration > 0 && { duration }),
    colorSpace: { matrix: rec601 ? 'smpte170m' : 'bt709', primaries: 'bt709', transfer: 'bt709', fullRange: false },
  })
}

/** Opens the inputs of DeckLink cards as streams, which the page treats like those of cameras. */
export function createDeckLinkInput({ window, bridge, audioContext, openReceiver }: DeckLinkInputOptions) {
  /** What waits for its port, by token. */
  const waiting = new Map<string, (port: MessagePort) => void>()
  const open = new Set<Finish>()
  let closed = false

  const listening = new AbortController()
  window.addEventListener(
    'message',
    ({ data, ports: [port] }: MessageEvent<unknown>) => {
      if (ownField(data, 'type') !== 'lyr2-decklink-port' || !port) return
      const take = waiting.get(String(ownField(data, 'token')))
      if (take) take(port)
      else port.close()
    },
    { signal: listening.signal },
  )

  async function openFeed(): Promise<Feed> {
    const receiver = await openReceiver(BUFFER)
    const destination = audioContext.createMediaStreamDestination()
    receiver.node.connect(destination)
    const { port1, port2 } = new MessageChannel()
    // What the receiver says is of no use here, but unheard it would pile up.
    port1.onmessage = () => {}
    receiver.connect(port2)
    const [track] = destination.stream.getAudioTracks()
    if (!track) throw unavailable('Текущая версия Студии не поддерживает кадры DeckLink.')
    const feed: Feed = { track, receiver, port: port1, owner: undefined }
    feeds.set(track, feed)
    onStop(track, () => {
      receiver.dispose()
      port1.close()
    })
    return feed
  }

  function play({ port }: Feed, packet: DeckLinkPacket): void {
    const samples = samplesOf(packet)
    const position = Math.round(packet.timestamp * 0.048)
    const message: InputPcmPacket = {
      type: 'pcm',
      samples,
      position,
      sampleRate: RATE,
      frames: packet.frames,
      sequence: position,
    }
    port.postMessage(message, [samples.buffer])
  }

  /** Pictures and sound of one opening; answers how it is closed. */
  function follow(port: MessagePort, video: MediaStreamTrackGenerator, feed: Feed | undefined, rest: FollowOptions): void {
    const { close, ready, videoIntervalMs } = rest
    const writer = video.writable.getWriter()
    let last = -1
    const credit = (type: DeckLinkCredit['type']) => port.postMessage({ type } satisfies DeckLinkCredit)

    async function show(picture: DeckLinkPicture): Promise<void> {
      rest.seen()
      last = Math.max(picture.timestamp, last + 1)
      const frame = frameOf(picture, last)
      try {
        if (video.readyState === 'live') await writer.write(frame)
      } finally {
        frame.close()
      }
      if (videoIntervalMs > 0) setTimeout(() => credit('video-credit'), videoIntervalMs)
      else credit('video-credit')
    }

    port.onmessage = ({ data }: MessageEvent<DeckLinkMessage>) => {
      try {
        if (data.type === 'error') close(unavailable(data.message))
        else if (data.type === 'video') show(data).catch((error: unknown) => close(unavailable(errorMessage(error))))
        else if (data.type === 'audio' && feed) {
          if (feed.track.readyState === 'live') for (const packet of data.packets) play(feed, packet)
          credit('audio-credit')
        } else if (data.type === 'ready') {
          ready()
          credit('video-credit')
          if (feed) credit('audio-credit')
        }
      } catch (error) {
        close(unavailable(errorMessage(error)))
      }
    }
    port.addEventListener('close', () => close(unavailable('Соединение с DeckLink закрыто.')))
  }

  async function openStream(device: DeckLinkDevice, withAudio: boolean, options: DeckLinkOpenOptions): Promise<MediaStream> {
    const { signal, retainedAudio, videoIntervalMs = 0 } = options
    if (!bridge || closed) throw unavailable('Захват DeckLink закрыт.')
    const retained = withAudio && retainedAudio?.readyState === 'live' ? feeds.get(retainedAudio) : undefined
    const feed = retained ?? (withAudio ? await openFeed().catch(fail) : undefined)
    const video = new MediaStreamTrackGenerator({ kind: 'video' })
    const token = crypto.randomUUID()

    return new Promise((resolve, reject) => {
      let port: MessagePort | undefined
      let delivered = false
      let lastFrame = performance.now()
      const { stop } = video

      const close: Finish = (error) => {
        if (!open.delete(close)) return
        waiting.delete(token)
        clearTimeout(timer)
        clearInterval(look)
        signal?.removeEventListener('abort', cancel)
        port?.close()
        if (feed?.owner === close) feed.owner = undefined
        if (!delivered && !retained) feed?.track.stop()
        stop.call(video)
        // Whoever holds the stream hears of the end only when it wasn't he who stopped it.
        if (delivered && error) video.dispatchEvent(new Event('ended'))
        if (!delivered) reject(error ?? unavailable('Подготовка входа DeckLink отменена.'))
      }
      const cancel = () => close(unavailable('Подготовка входа DeckLink отменена.'))
      const timer = setTimeout(() => close(unavailable('DeckLink не открыл вход вовремя.')), OPEN_MS)
      let look: ReturnType<typeof setInterval> | undefined

      open.add(close)
      video.stop = () => close()
      if (feed) {
        feed.owner?.()
        feed.owner = close
      }
      waiting.set(token, (given) => {
        waiting.delete(token)
        port = given
        follow(given, video, feed, {
          close,
          videoIntervalMs,
          seen: () => (lastFrame = performance.now()),
          ready() {
            delivered = true
            clearTimeout(timer)
            signal?.removeEventListener('abort', cancel)
            lastFrame = performance.now()
            look = setInterval(() => {
              if (performance.now() - lastFrame > SILENCE_MS) close(unavailable('Поток DeckLink завершился.'))
            }, LOOK_MS)
            resolve(new MediaStream(feed ? [video, feed.track] : [video]))
          },
        })
      })
      if (signal?.aborted) return cancel()
      signal?.addEventListener('abort', cancel)
      bridge
        .open({ token, deviceId: device.id, audio: withAudio })
        .catch((error: unknown) => close(unavailable(errorMessage(error))))
    })
  }

  async function list(): Promise<readonly DeckLinkDevice[]> {
    return bridge ? bridge.list<readonly DeckLinkDevice[]>().catch(fail) : []
  }

  return Object.freeze({
    list,
    /** The card behind a material; null: it is a camera. */
    resolve: async (material: Pick<Material, 'source'>): Promise<DeckLinkDevice | null> =>
      bridge ? requireDeckLinkSource(await list(), captureSourceOf(material)) : null,
    open: (device: DeckLinkDevice, withAudio: boolean, options: DeckLinkOpenOptions = {}) =>
      openStream(device, withAudio, options),
    dispose(): void {
      closed = true
      listening.abort()
      for (const close of [...open]) close(unavailable('Захват DeckLink закрыт.'))
    },
  })
}

interface FollowOptions {
  readonly close: Finish
  readonly ready: () => void
  readonly seen: () => void
  readonly videoIntervalMs: number
}

export type DeckLinkInput = ReturnType<typeof createDeckLinkInput>
