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

/** Packets asked for at once: on a busy machine it may take longer to fetch one than it lasts. */
const AT_ONCE = 8

/**
 * Asks the mixer's tap for the next packets, so that what nobody can take yet stays there. The memory of a packet goes back to it
 * once the next one is read: left behind, it would gather by the ten thousand until the browser tidies up.
 */
export function readTap(port: MessagePort): SoundReader<TapPacket> {
  let received: TapPacket[] = []
  let failure: Error | undefined
  let ended = false
  let cancelled = false
  let wake = () => {}
  let last: TapPacket | undefined
  let used: ArrayBufferLike[] = []

  function takeBack(): void {
    const buffer = last?.packet.buffer
    // Who handed it on has none left.
    if (buffer && buffer.byteLength > 0) used.push(buffer)
    last = undefined
  }

  port.onmessage = ({ data }: MessageEvent<TapReply>) => {
    if (data.type === 'pcm') received.push(data)
    else if (data.type === 'end') ended = true
    else failure = codedError(data.code, data.code)
    wake()
  }
  return {
    async read() {
      takeBack()
      while (received.length === 0 && !ended) {
        if (failure) throw failure
        port.postMessage({ type: 'pull', packets: AT_ONCE, used }, used as ArrayBuffer[])
        used = []
        await new Promise<void>((resolve) => (wake = resolve))
      }
      return (last = received.shift())
    },
    async finish() {
      if (!cancelled) port.postMessage({ type: 'finish' })
    },
    async cancel() {
      if (cancelled) return
      cancelled = ended = true
      received = []
      wake()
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
