import { open, stat } from 'node:fs/promises'
import { extname } from 'node:path'

const CHUNK = 256 * 1024

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.pdf': 'application/pdf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
}

/** An open file that lends its bytes. */
export interface ByteSource {
  /** Fills the buffer from this place on, and answers how far. */
  read(buffer: Uint8Array, position: number): Promise<number>
  close(): unknown
}

/** The bytes from `start` to `end` (inclusive) of a file, read as fast as they are taken. Ending the stream closes it. */
export function fileBody(file: ByteSource, start: number, end: number): ReadableStream<Uint8Array> {
  let at = start
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const buffer = Buffer.allocUnsafe(Math.min(CHUNK, end - at + 1))
          const length = await file.read(buffer, at)
          // A file that shrank meanwhile must not look like a whole answer.
          if (length === 0) throw new Error('The file ended before its announced length')
          at += length
          controller.enqueue(buffer.subarray(0, length))
          if (at > end) {
            await file.close()
            controller.close()
          }
        } catch (error) {
          await file.close()
          throw error
        }
      },
      async cancel() {
        await file.close()
      },
    },
    { highWaterMark: 0 },
  )
}

async function openFile(path: string): Promise<ByteSource> {
  const file = await open(path)
  return {
    read: async (buffer, position) => (await file.read(buffer, 0, buffer.length, position)).bytesRead,
    close: () => file.close(),
  }
}

/** A file of this machine as a response with its type and length. Fails when there is no such file. */
export async function fetchFile(path: string): Promise<Response> {
  const status = await stat(path)
  if (!status.isFile()) throw new Error(`${path} is not a file`)
  const headers = {
    'Content-Type': CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
    'Content-Length': String(status.size),
  }
  return new Response(status.size === 0 ? null : fileBody(await openFile(path), 0, status.size - 1), { headers })
}
