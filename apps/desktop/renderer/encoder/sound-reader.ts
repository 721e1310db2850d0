import { codedError } from '#contracts/core/coded-error.ts'
import type { TapReply } from './output-pcm-tap.ts'

/** Gives one piece of sound after the other; nothing when it has ended. */
export interface SoundReader<Piece> {
  read(): Promise<Piece | undefined>
  /** Nothing new comes after this; what has sounded until now can still be read. */
  finish(): Promise<void>
  /** Ends also a read that waits. */
  cancel(): Promise<void>
}

type TapPacket = Extract<TapReply, { readonly type: 'pcm' }>

/** Asks the mixer's tap for each packet, so that what nobody can take yet stays there. */
export function readTap(port: MessagePort): SoundReader<TapPacket> {
  let failure: Error | undefined
  let cancelled = false
  let settle: (reply?: TapReply) => void = () => {}

  port.onmessage = ({ data }: MessageEvent<TapReply>) => {
    if (data.type === 'error') failure = codedError(data.code, data.code)
    settle(data)
  }
  return {
    async read() {
      if (cancelled) return undefined
      if (failure) throw failure
      port.postMessage({ type: 'pull' })
      const reply = await new Promise<TapReply | undefined>((resolve) => (settle = resolve))
      if (reply?.type === 'error') throw failure
      return reply?.type === 'pcm' ? reply : undefined
    },
    async finish() {
      if (!cancelled) port.postMessage({ type: 'finish' })
    },
    async cancel() {
      if (cancelled) return
      cancelled = true
      settle()
      port.postMessage({ type: 'cancel' })
      port.close()
    },
  }
}

export function readTrack(track: ReadableStream<AudioData>): SoundReader<AudioData> {
  const reader = track.getReader()
  return {
    read: async () => (await reader.read()).value,
    finish: () => reader.cancel(),
    cancel: () => reader.cancel(),
  }
}
