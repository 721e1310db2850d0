import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { loadProcessAudio } from '#native/process-audio/index.ts'
import { rowsOf } from '#native/tests/pictures.ts'
import { USUAL_PICTURE_DELAY } from '../../apps/desktop/renderer/audio/sound-receivers.ts'
import { openDecoder } from '../../tests/decoder.ts'
import { openSoundDesk } from '../../tests/sound-desk.ts'
import { openSoundServer, SAMPLE_RATE } from '../../tests/sound-server.ts'

/** MINUTES=10 npm run bench -- film-sound */
const MINUTES = Number(process.env['MINUTES'] ?? 1)
const CALM_SECONDS = 20
const BUSY_THREADS = Number(process.env['BUSY'] ?? 14)

/** A flash and a beep each second. */
function makeFlashes(path: string): void {
  const picture = "color=black:s=1280x720:r=60,geq=lum='if(lt(mod(N,60),3),235,16)':cb=128:cr=128"
  const sound = `aevalsrc='if(lt(mod(t,1),0.05),0.7*sin(2*PI*1000*t),0)':s=${SAMPLE_RATE}`
  const coding = ['-t', '20', '-pix_fmt', 'yuv420p', '-preset', 'ultrafast', '-c:a', 'aac']
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', sound, ...coding, path])
}

/** Milliseconds at which loud sound begins that was silence before. */
function createEar() {
  let quiet = SAMPLE_RATE
  let origin = Infinity
  const beeps: number[] = []
  return {
    beeps,
    hear(samples: Float32Array, position: number, now: number): void {
      const frames = samples.length / 2
      // What arrived the quickest tells where the timeline lies; the rest had to wait.
      origin = Math.min(origin, now - ((position + frames) * 1000) / SAMPLE_RATE)
      for (let frame = 0; frame < frames; ++frame) {
        const loud = Math.abs(samples[frame * 2] ?? 0) > 0.05
        if (loud && quiet > SAMPLE_RATE / 5) beeps.push(origin + ((position + frame) * 1000) / SAMPLE_RATE)
        quiet = loud ? 0 : quiet + 1
      }
    },
  }
}

export async function rows() {
  const server = await openSoundServer()
  const desk = await openSoundDesk()
  const transport = loadFrameTransport()
  const receiver = transport.createReceiver()
  const hall = loadProcessAudio()
  try {
    const film = join(desk.folder, 'flashes.mp4')
    makeFlashes(film)
    const decoder = await openDecoder(desk.shell, transport, receiver)
    const clip = { duration: 20, trimEnd: 20, frameCount: 1200, frameRate: '60/1' }
    await decoder.play(film, clip)
    await desk.listenTo('film', decoder.worker.pid ?? 0)
    const tone = server.play(440, { seconds: 60 * MINUTES + 60, level: 0.01 })
    await sleep(3000)
    await desk.listenTo('program', tone.pid ?? 0)
    await sleep(4000)

    const flashes: number[] = []
    let bright = false
    const end = transport.follow(decoder.provider, (frame) => {
      const white = (rowsOf(frame.textureInfo, 360, 1)[640 * 4] ?? 0) > 128
      if (white && !bright) flashes.push((frame.textureInfo.timestamp ?? 0) / 1000)
      bright = white
      frame.release()
    })
    // The page plays from a process of its browser.
    const page = hall.list().find(({ ownProcess, name }) => ownProcess && /chrom/i.test(name))
    hall.start('hall', [{ pid: page?.pid ?? 0 }], 0, false, true)
    const ear = createEar()
    for (const until = performance.now() + CALM_SECONDS * 1000; performance.now() < until; await sleep(2)) {
      const { frames, pcmFloat32, position } = hall.read('hall', 8192)
      const now = Number(process.hrtime.bigint()) / 1e6
      if (frames) ear.hear(new Float32Array(pcmFloat32.slice().buffer), position, now)
    }
    end()
    hall.stop('hall')

    const before = await desk.report()
    const busy = Array.from({ length: BUSY_THREADS }, () => new Worker('for (;;) {}', { eval: true }))
    await sleep(MINUTES * 60_000)
    const after = await desk.report()
    await Promise.all(busy.map((thread) => thread.terminate()))
    const grown = (lane: number, what: 'gaps' | 'missing') => (after[lane]?.[what] ?? NaN) - (before[lane]?.[what] ?? 0)
    const off = flashes
      .map(
        (flash) =>
          ear.beeps.map((beep) => beep - flash - USUAL_PICTURE_DELAY).toSorted((a, b) => Math.abs(a) - Math.abs(b))[0] ?? NaN,
      )
      .filter((distance) => Math.abs(distance) < 450)
      .toSorted((a, b) => a - b)
    return [
      {
        name: 'Beep of a film after its flash, less the way of the picture: middle',
        value: off[off.length >> 1] ?? NaN,
        unit: 'ms',
      },
      { name: 'the same, farthest', value: Math.max(...off.map(Math.abs)), unit: 'ms', goal: '<= 40' },
      { name: `Film sound, all cores busy for ${MINUTES} min: gaps`, value: grown(0, 'gaps'), unit: '', goal: '<= 0' },
      { name: 'Sound of another program meanwhile: gaps', value: grown(1, 'gaps'), unit: '' },
      { name: 'the same, missing', value: grown(1, 'missing') / 48, unit: 'ms' },
    ]
  } finally {
    await desk.dispose()
    await server.close()
  }
}
