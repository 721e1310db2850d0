import type { HardwareAudioStart } from '#contracts/audio/hardware-audio-protocol.ts'
import type { SoundReceiver, SoundReceivers } from '../sound-receivers.ts'

export interface HardwareAudioBridge {
  list<Answer>(): Promise<Answer>
  start<Answer>(uid: string): Promise<Answer>
  connect(uid: string): Promise<unknown>
  stop(uid: string): Promise<unknown>
}

/** The sound of one device with all its channels, for every input that takes some of them. */
export interface DeviceStream {
  readonly uid: string
  readonly channels: number
  readonly receiver: SoundReceiver
  /** The inputs that use it. */
  readonly users: Set<string>
  /** Settles with the first sound. */
  readonly heard: Promise<void>
  close(): void
}

const FIRST_SOUND_MS = 5000

function waitForSound() {
  let resolve = () => {}
  let reject: (error: Error) => void = () => {}
  const heard = new Promise<void>((...settle) => ([resolve, reject] = settle))
  // Nobody may be waiting when it fails.
  heard.catch(() => undefined)
  const timer = setTimeout(() => reject(new Error('От пульта не поступили звуковые данные.')), FIRST_SOUND_MS)
  return {
    heard,
    onSound: () => resolve(),
    end() {
      clearTimeout(timer)
      reject(new Error('Аудиовход отключён.'))
    },
  }
}

/** Opens each device once, however many inputs it has. */
export function createDeviceStreams(
  bridge: HardwareAudioBridge,
  openDevice: SoundReceivers['openDevice'],
  isDisposed: () => boolean,
) {
  const streams = new Map<string, DeviceStream>()
  const opening = new Map<string, Promise<DeviceStream>>()
  const stop = (uid: string) => bridge.stop(uid).catch(() => undefined)

  function close(stream: DeviceStream): void {
    streams.delete(stream.uid)
    stream.close()
  }

  async function start(uid: string): Promise<DeviceStream> {
    const { channels } = await bridge.start<HardwareAudioStart>(uid)
    let stream: DeviceStream | undefined
    try {
      if (isDisposed()) throw new Error('Аудиовходы закрыты.')
      const sound = waitForSound()
      const receiver = await openDevice({ channels, onSound: sound.onSound })
      stream = {
        uid,
        channels,
        receiver,
        users: new Set(),
        heard: sound.heard,
        close() {
          sound.end()
          receiver.dispose()
        },
      }
      // The port comes while this is being asked for.
      streams.set(uid, stream)
      await bridge.connect(uid)
      return stream
    } catch (error) {
      if (stream) close(stream)
      await stop(uid)
      throw error
    }
  }

  return {
    async open(uid: string): Promise<DeviceStream> {
      const started = opening.get(uid) ?? streams.get(uid)
      if (started) return started
      const own = start(uid).finally(() => opening.delete(uid))
      opening.set(uid, own)
      return own
    },
    /** The way on which the sound of a device comes. */
    connect(uid: string, port: MessagePort): void {
      const stream = streams.get(uid)
      if (stream) stream.receiver.connect(port)
      else port.close()
    },
    /** A device that nobody listens to any more is let go. */
    async leave(stream: DeviceStream, user: string): Promise<void> {
      stream.users.delete(user)
      if (stream.users.size > 0 || streams.get(stream.uid) !== stream) return
      close(stream)
      await stop(stream.uid)
    },
    async dispose(): Promise<void> {
      const open = [...streams.values()]
      for (const stream of open) close(stream)
      await Promise.all(open.map(({ uid }) => stop(uid)))
    },
  }
}
