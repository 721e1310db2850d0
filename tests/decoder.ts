import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { DecoderMessage, DecoderRequest, DecoderStart, DecoderStatus } from '#contracts/video/decoder-protocol.ts'
import type { FrameTransport } from '#native/frame-transport/index.ts'
import { rowsOf } from '#native/tests/pictures.ts'
import type { Shell } from '#platform/shell.ts'

/** Each frame shows its number as sixteen squares, at the top and at the bottom. */
export function makeNumberedVideo(path: string, { width = 1280, height = 720, seconds = 10, fps = 60 } = {}): void {
  const strip = `nullsrc=s=640x40:r=${fps},geq=lum='255*mod(floor(N/pow(2,floor(X/40))),2)':cb=128:cr=128,format=yuv420p,pad=${width}:40,split[a][b]`
  const middle = `testsrc2=s=${width}x${height - 80}:r=${fps},format=yuv420p[m]`
  const filter = `${strip};${middle};[a][m][b]vstack=inputs=3`
  const coding = ['-t', String(seconds), '-c:v', 'libx264', '-preset', 'veryfast', '-g', String(2 * fps), '-b:v', '10M']
  const sound = ['-f', 'lavfi', '-i', 'sine', '-c:a', 'aac']
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', filter, ...sound, ...coding, path])
}

/** The number that stands in the pixels of row 20. */
export const numberInRow = (row: Buffer): number =>
  Array.from({ length: 16 }, (_, bit) => (row[(bit * 40 + 20) * 4]! > 128 ? 1 << bit : 0)).reduce((a, b) => a + b)

/** The number that a frame of such a video shows. */
export const numberOf = (textureInfo: TextureInfo): number => numberInRow(rowsOf(textureInfo, 20, 1))

/** A decoder process as the main process steers it. */
export async function openDecoder(shell: Pick<Shell, 'processes'>, transport: FrameTransport, receiver: string) {
  const worker = shell.processes.fork(join(process.cwd(), 'build/main/video-decoder-worker.js'), { displayName: 'Test video' })
  const sourceId = `native-video:${crypto.randomUUID()}`
  const provider = transport.openNativeSource(receiver, sourceId, worker.pid)
  const waiting = new Map<unknown, (message: DecoderMessage) => void>()
  let clock: DecoderStatus | undefined
  const exited = new Promise<number | null>((resolve) => worker.on('exit', resolve))
  await new Promise<void>((ready) => {
    worker.on('message', (payload) => {
      const message = payload as DecoderMessage
      if ('id' in message) waiting.get(message.id)?.(message)
      else if (message.type === 'clock') clock = message.state
      else if (message.type === 'ready') ready()
    })
  })
  let lastId = 0

  async function ask(request: DecoderRequest): Promise<DecoderStatus> {
    const id = ++lastId
    const answer = new Promise<DecoderMessage>((resolve) => waiting.set(id, resolve))
    worker.postMessage({ ...request, id })
    const message = await answer
    if ('error' in message) throw new Error(message.error.message)
    return (message as { value: DecoderStatus }).value
  }

  async function play(location: string, options: Partial<DecoderStart> = {}): Promise<void> {
    const clip = { position: 0, trimStart: 0, trimEnd: 10, duration: 10, frameCount: 600, frameRate: '60/1', silent: false }
    const size = { width: 1280, height: 720 }
    await ask({
      type: 'start',
      location,
      sourceId,
      receiver,
      ...clip,
      ...size,
      loopProperties: { 'loop-file': 'inf' },
      ...options,
    })
    await ask({ type: 'properties', values: { pause: false } })
  }

  return { worker, provider, ask, play, exited, clock: () => clock, close: () => transport.closeNativeSource(receiver, sourceId) }
}
