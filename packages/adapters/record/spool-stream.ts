import { once } from 'node:events'
import type { FileHandle } from 'node:fs/promises'
import type { QueuedStream } from '../media/bounded-writable-queue.ts'

/** Half a minute of a usual recording: disks that wake up or share a busy bus stop answering for that long. */
const BUFFER_BYTES = 64 * 1024 * 1024

/**
 * Brings a recording to its disk. What comes while the disk is writing goes there in one piece afterwards: a recording has
 * a hundred packets a second, and a busy machine may answer only some ten times in one.
 */
export function createSpoolStream(file: FileHandle) {
  const stream = file.createWriteStream({ highWaterMark: BUFFER_BYTES })

  return Object.freeze({
    write(chunk, completion) {
      const hasRoom = stream.write(chunk)
      completion()
      return hasRoom
    },
    on: (event, listener) => stream.on(event, listener),
    off: (event, listener) => stream.off(event, listener),
    /** Resolves once everything so far is written. */
    async flush(): Promise<void> {
      await new Promise<void>((resolve, reject) => {
        stream.write(new Uint8Array(), (error) => (error ? reject(error) : resolve()))
      })
    },
    /** What is not written by then is written first, unless writing has failed. */
    async close(): Promise<void> {
      if (stream.closed) return
      const closed = once(stream, 'close')
      if (stream.errored) stream.destroy()
      else stream.end()
      await closed
    },
  } satisfies QueuedStream & Record<string, unknown>)
}
