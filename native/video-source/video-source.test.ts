import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loopProperties } from '#application/video/video-loops.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { numberOf, openDecoder } from '../../tests/decoder.ts'
import { rowsOf } from '../tests/pictures.ts'
import { loadOutputView } from '../output-view/index.ts'

/** Two seconds of pictures that show their numbers. */
async function openFilm(name: string, ...coding: readonly string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-film-'))
  const { processes, dispose } = createProcesses()
  onTestFinished(() => {
    dispose()
    rmSync(folder, { recursive: true })
  })
  const film = join(folder, name)
  const numbers = `nullsrc=s=640x64:r=25:d=2,geq=lum='255*mod(floor(N/pow(2,floor(X/40))),2)':cb=128:cr=128,format=yuv420p`
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', numbers, ...coding, film], { stdio: 'ignore' })
  const transport = loadFrameTransport()
  const decoder = await openDecoder({ processes }, transport, transport.createReceiver())
  const place = async () => (await decoder.ask({ type: 'status' }))['time-pos']
  const size = { width: 640, height: 64, frameCount: 50, frameRate: '25/1', duration: 2 }
  return {
    decoder,
    play: (options: Parameters<typeof decoder.play>[1]) => decoder.play(film, { ...size, ...options }),
    /** Answers where the film begins anew. */
    async turn(): Promise<number> {
      let [before, now] = [0, await place()]
      while (now >= before) [before, now] = [now, await place()]
      return now
    },
  }
}

test('the end of a film repeats also when that is asked for while it plays', async () => {
  const { decoder, play, turn } = await openFilm('film.mp4')
  const range = { trimStart: 1, trimEnd: 2, duration: 2 }
  await play({ ...range, position: 1, loopProperties: loopProperties({ ...range, loop: false }) })
  await decoder.ask({ type: 'properties', values: loopProperties({ ...range, loop: true }) })
  expect(await turn()).toBeLessThan(1.5)
  decoder.close()
})

test('a film whose sound ends long before its pictures repeats at its own pace', async () => {
  const { decoder, play, turn } = await openFilm('film.mp4', '-f', 'lavfi', '-i', 'sine=d=0.5')
  await play({ trimEnd: 2 })
  await turn()
  const begun = performance.now()
  await turn()
  await turn()
  // It may be late on a busy machine, but never hurries through its two rounds.
  expect(performance.now() - begun).toBeGreaterThan(3200)
  decoder.close()
})

test.each([
  ['film.mkv', 'libx264'],
  ['film.webm', 'libvpx-vp9', '-deadline', 'realtime'],
  ['film.mov', 'prores_ks'],
  ['film.avi', 'mpeg4', '-bf', '2', '-q:v', '2'],
  ['film.mp4', 'libx265', '-pix_fmt', 'yuv420p10le'],
])('a seek in a %s of %s reaches the picture that it names', async (name, ...coding) => {
  const { decoder, play } = await openFilm(name, '-c:v', ...coding)
  await play({ loopProperties: { 'loop-file': 'no' } })
  await decoder.ask({ type: 'properties', values: { pause: true } })
  for (const position of [1.6, 0.44]) {
    const { 'time-pos': reached } = await decoder.ask({ type: 'seek', position })
    expect(reached).toBeCloseTo(position, 1)
    const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
    expect(picture && numberOf(picture.textureInfo)).toBe(Math.round(reached * 25))
    picture?.release()
  }
  decoder.close()
})

test('a film whose pictures stand for long goes to any place in them, and shows the last one to its end', async () => {
  const { decoder, play } = await openFilm('film.mp4', '-vf', "select='not(mod(n,20))'", '-fps_mode', 'vfr')
  await play({ frameCount: 3, loopProperties: { 'loop-file': 'no' } })
  await decoder.ask({ type: 'properties', values: { pause: true } })
  for (const [position, number] of [
    [1.2, 20],
    [1.8, 40],
  ] as const) {
    const { 'time-pos': reached } = await decoder.ask({ type: 'seek', position })
    expect(reached).toBeCloseTo(position, 1)
    const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
    expect(picture && numberOf(picture.textureInfo)).toBe(number)
    picture?.release()
  }
  decoder.close()
})

test('a film of slides that is over stands on its last slide, and not on its first one again', async () => {
  const { decoder, play } = await openFilm('film.mp4', '-vf', "select='not(mod(n,20))',setpts=N*0.8/TB", '-r', '1.25')
  const range = { duration: 2.4, trimEnd: 2.4 }
  await play({
    ...range,
    frameCount: 3,
    frameRate: '5/4',
    loopProperties: loopProperties({ ...range, trimStart: 0, loop: false }),
  })
  await expect.poll(async () => (await decoder.ask({ type: 'status' })).eofReached).toBe(true)
  const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
  expect(picture && numberOf(picture.textureInfo)).toBe(40)
  picture?.release()
  decoder.close()
})

test.each(['film.mkv', 'film.mov'])('a %s is read for seconds ahead, as disks stop answering now and then', async (name) => {
  const { decoder, play } = await openFilm(name, '-vf', 'loop=7:50,format=uyvy422', '-c:v', 'rawvideo')
  await play({ duration: 16, trimEnd: 16, frameCount: 400, loopProperties: { 'loop-file': 'no' } })
  await decoder.ask({ type: 'properties', values: { pause: true } })
  const files = `/proc/${decoder.worker.pid}/fd`
  const film = readdirSync(files).find((file) => readlinkSync(join(files, file)).endsWith(name))
  const secondsRead = () => Number(/\d+/.exec(readFileSync(`${files}info/${film}`, 'utf8'))) / (640 * 64 * 2 * 25)
  await expect.poll(secondsRead).toBeGreaterThan(7)
  decoder.close()
})

test('of an interlaced film each picture shows one moment', async () => {
  const moments = `fps=50,geq=lum='255*mod(floor(N/3),2)':cb=128:cr=128,tinterlace=interleave_top`
  const { decoder, play } = await openFilm('film.mp4', '-vf', moments, '-flags', '+ildct+ilme', '-x264-params', 'tff=1')
  await play({ interlaced: true, loopProperties: { 'loop-file': 'no' } })
  await decoder.ask({ type: 'properties', values: { pause: true } })
  for (const position of [0.4, 0.44, 0.48]) {
    await decoder.ask({ type: 'seek', position })
    const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
    const [upper, lower] = [20, 21].map((row) => rowsOf(picture!.textureInfo, row, 1)[0])
    expect(upper).toBe(lower)
    picture!.release()
  }
  decoder.close()
})

test.each([
  ['arib-std-b67', 0.75],
  ['smpte2084', 0.58],
])('white paper in an HDR film of the kind %s is neither lost in the light nor gray', async (transfer, white) => {
  const paper = ['-vf', `format=yuv420p10le,geq=lum=${64 + 876 * white}:cb=512:cr=512`]
  const light = `colorprim=bt2020:transfer=${transfer}:colormatrix=bt2020nc`
  const { decoder, play } = await openFilm('film.mp4', ...paper, '-c:v', 'libx265', '-x265-params', light)
  await play({ hdr: true, rotation: 180 })
  const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
  expect(rowsOf(picture!.textureInfo, 20, 1)[0]).toBeCloseTo(191, -1)
  picture!.release()
  decoder.close()
})

test.each([
  ['film.mov', '-c:v', 'qtrle'],
  ['film.webm', ...'-c:v libvpx-vp9 -pix_fmt yuva420p -deadline realtime -auto-alt-ref 0'.split(' ')],
])('what is transparent in %s is black, and does not shine in a colour that nobody should see', async (name, ...coding) => {
  const glow = ['-vf', 'format=rgba,geq=r=255:g=255:b=255:a=0.2*X']
  const { decoder, play } = await openFilm(name, ...glow, ...coding)
  await play({ alphaApart: name.endsWith('webm') })
  const picture = loadOutputView().acquireFrameProviderSharedTexture(decoder.provider)
  const row = rowsOf(picture!.textureInfo, 20, 1)
  const shown = [0, 320, 639].map((x) => row[4 * x]!)
  for (const [place, light] of [0, 64, 127].entries()) expect(Math.abs(shown[place]! - light)).toBeLessThan(8)
  picture!.release()
  decoder.close()
})
