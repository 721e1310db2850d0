import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { freePort } from './studio.ts'

const LISTENING = '0A'
/** Sound alone brings as much. */
const SECOND_BYTES = 20_000

/** Asking the port itself would take the place of the one stream it waits for. */
async function isListening(port: number): Promise<boolean> {
  const address = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const sockets = (await readFile('/proc/net/tcp', 'utf8')).split('\n').map((line) => line.trim().split(/\s+/))
  return sockets.some(([, local, , state]) => local?.endsWith(address) && state === LISTENING)
}

/** A server that takes one stream, and the next after that, each into a file of its own. */
export async function startRtmpServer(folder: string, port?: number) {
  const ownPort = port ?? (await freePort())
  const files: string[] = []
  let receiver: ReturnType<typeof receive> | undefined
  let isUp = true

  function receive() {
    const file = join(folder, `${ownPort}-${files.length + 1}.flv`)
    files.push(file)
    const address = `rtmp://127.0.0.1:${ownPort}/live`
    const options = ['-v', 'error', '-listen', '1', '-i', address, '-c', 'copy', '-flush_packets', '1', '-f', 'flv', file]
    const child = spawn('ffmpeg', options, { stdio: 'ignore' })
    const ended = once(child, 'close').then(() => {
      if (isUp) receiver = receive()
    })
    return { child, ended }
  }

  async function start(): Promise<void> {
    isUp = true
    receiver = receive()
    while (!(await isListening(ownPort))) await sleep(50)
  }

  /** Ends like a machine that loses its power. */
  async function kill(): Promise<void> {
    isUp = false
    receiver?.child.kill('SIGKILL')
    await receiver?.ended
  }

  await start()
  return {
    port: ownPort,
    endpoint: `rtmp://127.0.0.1:${ownPort}/live`,
    /** The streams so far; the last one may still be empty. */
    files: () => [...files],
    /** Resolves when a stream has come in for about a second. */
    async streamStart() {
      const sizeOf = async (file = '') => (await stat(file).catch(() => undefined))?.size ?? 0
      while ((await sizeOf(files.at(-1))) < SECOND_BYTES) await sleep(100)
    },
    /** Resolves when the stream that comes in now has ended. */
    async streamEnd() {
      await receiver?.ended
    },
    start,
    kill,
    async [Symbol.asyncDispose]() {
      await kill()
    },
  }
}

export type RtmpServer = Awaited<ReturnType<typeof startRtmpServer>>

export interface ReceivedStream {
  /** Seconds, in the order in which they came. */
  readonly frames: readonly number[]
  readonly sound: readonly number[]
  readonly width: number
  readonly height: number
}

/** What a server has got: the times of its pictures and its sound. */
export async function readReceived(file: string): Promise<ReceivedStream> {
  const entries = ['-show_entries', 'packet=codec_type,pts_time:stream=width,height', '-of', 'json', file]
  const probe = await promisify(execFile)('ffprobe', ['-v', 'quiet', ...entries], { maxBuffer: 1 << 28 })
  const { packets = [], streams = [] } = JSON.parse(probe.stdout) as {
    packets?: { codec_type: string; pts_time: string }[]
    streams?: { width?: number; height?: number }[]
  }
  const timesOf = (kind: string) =>
    packets.filter(({ codec_type: type }) => type === kind).map((packet) => Number(packet.pts_time))
  const { width = 0, height = 0 } = streams.find((stream) => stream.width) ?? {}
  return { frames: timesOf('video'), sound: timesOf('audio'), width, height }
}
