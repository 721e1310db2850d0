import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { openDecoder } from '../../tests/decoder.ts'

const SECONDS = 10
const LIGHTS = { usual: 'bt709', PQ: 'smpte2084', HLG: 'arib-std-b67' }

/** Whether films of phones and cameras in 4K keep their pace, also where their light has to be converted. */
export async function rows() {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-hdr-'))
  const { processes, dispose } = createProcesses()
  const transport = loadFrameTransport()
  const found = []
  try {
    for (const [light, transfer] of Object.entries(LIGHTS)) {
      const film = join(folder, `${light}.mp4`)
      const picture = `testsrc2=s=3840x2160:r=25:d=${SECONDS},format=yuv420p10le`
      const coding = ['-c:v', 'libx265', '-preset', 'ultrafast', '-x265-params', `log-level=error:transfer=${transfer}`]
      execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', picture, ...coding, film])
      const decoder = await openDecoder({ processes }, transport, transport.createReceiver())
      const clip = { width: 1920, height: 1080, duration: SECONDS, trimEnd: SECONDS, frameCount: 25 * SECONDS, frameRate: '25/1' }
      await decoder.play(film, { ...clip, hdr: light !== 'usual' })
      const begun = performance.now()
      const { generation } = await decoder.ask({ type: 'status' })
      await sleep(SECONDS * 500)
      const shown = (await decoder.ask({ type: 'status' })).generation - generation
      const value = (shown * 1000) / (performance.now() - begun)
      found.push({ name: `a 4K film of 25 pictures a second in ${light} light`, value, unit: 'pictures/s', goal: '>= 24.5' })
      decoder.close()
    }
    return found
  } finally {
    dispose()
    rmSync(folder, { recursive: true })
  }
}
