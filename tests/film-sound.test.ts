import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { openDecoder } from './decoder.ts'
import { openSoundDesk } from './sound-desk.ts'
import { levelOf, openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'

let server: SoundServer
let desk: Awaited<ReturnType<typeof openSoundDesk>>
beforeAll(async () => {
  server = await openSoundServer()
  desk = await openSoundDesk()
})
afterAll(async () => {
  await desk?.dispose()
  await server?.close()
})

test('a film and another program reach the hall by way of the page, and only so', async () => {
  const film = join(desk.folder, 'film.mp4')
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25', '-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '4', '-preset', 'ultrafast', '-c:a', 'aac', film])
  const transport = loadFrameTransport()
  const receiver = transport.createReceiver((frame) => frame.release())
  const decoder = await openDecoder(desk.shell, transport, receiver)
  await decoder.play(film, { width: 320, height: 180, duration: 4, trimEnd: 4, frameCount: 100, frameRate: '25/1' })
  const program = server.play(880)

  const SILENT = expect.toSatisfy((level: number) => level < -35)
  /** The loudest moments count: a busy machine may tear holes into the rest. */
  const hall = async () => {
    const samples = await server.record('hall', 0.5)
    const moments = Array.from({ length: 10 }, (_, part) => samples.subarray(part * 2400, part * 2400 + 2400))
    return [440, 880].map((frequency) => Math.max(...moments.map((moment) => levelOf(moment, frequency))))
  }
  const settled = { timeout: 30_000 }
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, expect.closeTo(-6, 0)]), settled)
  await vi.waitFor(() => desk.listenTo('program', program.pid ?? 0), settled)
  await desk.listenTo('film', decoder.worker.pid ?? 0)
  await vi.waitFor(async () => expect(await hall()).toEqual([expect.closeTo(-21, 0), expect.closeTo(-6, 0)]), settled)

  await desk.ask({ type: 'stop', sourceId: 'film' })
  await vi.waitFor(async () => expect(await hall()).toEqual([SILENT, expect.closeTo(-6, 0)]), settled)
  await expect(desk.ask({ type: 'shutdown' })).resolves.toEqual({ ok: true, errors: [] })
  await vi.waitFor(() => expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(1), settled)
})
