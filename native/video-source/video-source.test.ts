import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loopProperties } from '#application/video/video-loops.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { openDecoder } from '../../tests/decoder.ts'

/** Two seconds of pictures, with so many of sound. */
async function openFilm(soundSeconds = 0) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-film-'))
  const { processes, dispose } = createProcesses()
  onTestFinished(() => {
    dispose()
    rmSync(folder, { recursive: true })
  })
  const film = join(folder, 'film.mp4')
  const sound = soundSeconds > 0 ? ['-f', 'lavfi', '-i', `sine=d=${soundSeconds}`] : []
  const pictures = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25:d=2']
  execFileSync('ffmpeg', ['-v', 'error', ...pictures, ...sound, '-preset', 'ultrafast', film])
  const transport = loadFrameTransport()
  const decoder = await openDecoder({ processes }, transport, transport.createReceiver())
  const place = async () => (await decoder.ask({ type: 'status' }))['time-pos']
  const size = { width: 320, height: 180, frameCount: 50, frameRate: '25/1', duration: 2 }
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
  const { decoder, play, turn } = await openFilm()
  const range = { trimStart: 1, trimEnd: 2, duration: 2 }
  await play({ ...range, position: 1, loopProperties: loopProperties({ ...range, loop: false }) })
  await decoder.ask({ type: 'properties', values: loopProperties({ ...range, loop: true }) })
  expect(await turn()).toBeLessThan(1.5)
  decoder.close()
})

test('a film whose sound ends long before its pictures repeats at its own pace', async () => {
  const { decoder, play, turn } = await openFilm(0.5)
  await play({ trimEnd: 2 })
  await turn()
  const begun = performance.now()
  await turn()
  await turn()
  // It may be late on a busy machine, but never hurries through its two rounds.
  expect(performance.now() - begun).toBeGreaterThan(3200)
  decoder.close()
})
