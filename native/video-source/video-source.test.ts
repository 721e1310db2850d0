import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loopProperties } from '#application/video/video-loops.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { openDecoder } from '../../tests/decoder.ts'

test('the end of a film repeats also when that is asked for while it plays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-film-'))
  const { processes, dispose } = createProcesses()
  onTestFinished(() => {
    dispose()
    rmSync(folder, { recursive: true })
  })
  const film = join(folder, 'film.mp4')
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25:d=2', '-preset', 'ultrafast', film])
  const transport = loadFrameTransport()
  const decoder = await openDecoder({ processes }, transport, transport.createReceiver())
  const range = { trimStart: 1, trimEnd: 2, duration: 2 }
  const size = { width: 320, height: 180, frameCount: 50, frameRate: '25/1' }
  await decoder.play(film, { ...range, ...size, position: 1, loopProperties: loopProperties({ ...range, loop: false }) })
  await decoder.ask({ type: 'properties', values: loopProperties({ ...range, loop: true }) })

  const place = async () => (await decoder.ask({ type: 'status' }))['time-pos']
  let [before, now] = [0, await place()]
  while (now >= before) [before, now] = [now, await place()]
  expect(now).toBeLessThan(1.5)
  decoder.close()
})
