import { spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { loadFrameRelay } from '#native/frame-relay/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { loadProgramWindow } from '#native/program-window/index.ts'
import { numberOf } from '../../tests/decoder.ts'
import { startMonitors } from '../../tests/monitors.ts'

/** MINUTES=10 npm run bench -- window */
const MINUTES = Number(process.env['MINUTES'] ?? 0.25)
const SIZE = { width: 1920, height: 1080 }
const NUMBERS = 16
const LOOKS_PER_SECOND = 240

const view = loadOutputView()

/** A picture that shows its number as the numbered films do, in squares of 40 pixels. */
function numbered(number: number): Buffer {
  const pixels = new Uint32Array(SIZE.width * SIZE.height).fill(0xff40_3020 + number * 0x0a0806)
  for (let y = 0; y < 40; y++)
    for (let x = 0; x < 640; x++) pixels[y * SIZE.width + x] = (number >> Math.floor(x / 40)) & 1 ? 0xffff_ffff : 0xff00_0000
  return Buffer.from(pixels.buffer)
}

/** A program whose pictures count from 0 to 15, sixty times a second. */
async function startCountingProgram() {
  const stills = await Promise.all(
    Array.from({ length: NUMBERS }, (_, number) => view.createStill({ pixels: numbered(number), ...SIZE })),
  )
  const textures = stills.flatMap(({ handle }) => view.acquireFrameProviderSharedTexture(handle) ?? [])
  const relay = loadFrameRelay().create()
  let running = true
  const work = (async () => {
    const start = performance.now()
    for (let frame = 0; running;)
      for (const texture of textures) {
        await relay.copy(texture)
        await sleep(Math.max(0, start + (++frame * 1000) / 60 - performance.now()))
      }
  })()
  const core = loadProgramCompositor().createInstance()
  const options = { transform: {}, frameToken: 1, transactionId: 1, strictBaseCadence: true }
  core.start(relay.handle, null, SIZE.width, SIZE.height, 60, options)
  while (!core.getFrame().ok) await sleep(5)
  core.accept(1)
  return {
    core,
    async stand() {
      running = false
      await work
    },
  }
}

/** Counts what is missing in a row of numbers, and what stands longer than it should. */
function createCounter(longest: number) {
  const counted = { pictures: 0, lost: 0, long: 0 }
  let last = -1
  let times = 0
  return {
    counted,
    see(number: number): void {
      times++
      if (number === last) {
        if (times === longest + 1) counted.long++
        return
      }
      if (last >= 0) {
        counted.pictures++
        counted.lost += ((number - last + NUMBERS) % NUMBERS) - 1
      }
      last = number
      times = 1
    },
  }
}

/** What the program really showed, frame by frame. */
function followProgram(provider: string) {
  const { counted, see } = createCounter(1)
  let generation = 0
  const timer = setInterval(() => {
    for (let frame; (frame = view.acquireFrameProviderSharedTexture(provider, generation)); frame.release()) {
      generation = frame.generation
      see(numberOf(frame.textureInfo))
    }
  }, 8)
  return { counted, end: () => clearInterval(timer) }
}

/** What stands on the screen, looked at four times a frame. */
function watchScreen(display: string, { x, y }: { readonly x: number; readonly y: number }) {
  const row = ['-f', 'x11grab', '-draw_mouse', '0', '-framerate', `${LOOKS_PER_SECOND}`, '-video_size', '640x2']
  const output = ['-fps_mode', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'gray', '-']
  const camera = spawn('ffmpeg', ['-v', 'fatal', ...row, '-i', `${display}+${x},${y + 20}`, ...output], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // One and a half frames.
  const { counted, see } = createCounter((LOOKS_PER_SECOND / 60) * 1.5)
  let rest = Buffer.alloc(0)
  camera.stdout.on('data', (chunk: Buffer) => {
    const looks = Buffer.concat([rest, chunk])
    const whole = looks.length - (looks.length % 1280)
    for (let at = 0; at < whole; at += 1280)
      see([0, 1, 2, 3].reduce((sum, bit) => sum + ((looks[at + bit * 40 + 20] ?? 0) > 128 ? 1 << bit : 0), 0))
    rest = looks.subarray(whole)
  })
  return { counted, end: () => camera.kill() }
}

/** Seconds of processor time: of this process's threads of that name, or of a whole process. */
function used(pid: number | 'self', name?: string): number {
  return readdirSync(`/proc/${pid}/task`)
    .filter((thread) => !name || readFileSync(`/proc/${pid}/task/${thread}/comm`, 'utf8').trim() === name)
    .reduce((sum, thread) => sum + Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').split(' ')[0]) / 1e9, 0)
}

/** The program on displays of its own: every frame once, for next to nothing. */
export const rows = async () => {
  const monitors = await startMonitors([SIZE, SIZE, SIZE])
  const { core, stand } = await startCountingProgram()
  const { openScreenWindow } = loadProgramWindow()
  const windows = monitors.places.map((place) => {
    const window = openScreenWindow(monitors.display)
    window.place(place)
    return window
  })
  const show = (count: number) => {
    for (const [index, window] of windows.entries())
      window.show(index < count ? core.getCommittedHandle() : null, { transform: {}, framesPerSecond: 60 })
  }

  async function measure(count: number, seconds: number) {
    show(count)
    await sleep(1000)
    const program = followProgram(core.getCommittedHandle())
    const screen = watchScreen(monitors.display, monitors.places[count - 1] ?? { x: 0, y: 0 })
    await sleep(1000)
    const before = {
      window: used('self', 'program window'),
      server: used(monitors.serverId),
      screen: { ...screen.counted },
      program: { ...program.counted },
    }
    await sleep(seconds * 1000)
    const grown = (what: 'lost' | 'long') =>
      screen.counted[what] - before.screen[what] - (program.counted[what] - before.program[what])
    const result = {
      pictures: screen.counted.pictures - before.screen.pictures,
      lost: grown('lost'),
      long: grown('long'),
      window: (used('self', 'program window') - before.window) / seconds / count,
      server: (used(monitors.serverId) - before.server) / seconds / count,
    }
    screen.end()
    program.end()
    return result
  }

  try {
    const one = await measure(1, MINUTES * 60)
    const three = await measure(3, 10)
    await stand()
    await sleep(500)
    const drawn = () => windows.reduce((sum, window) => sum + window.figures().shown, 0)
    const before = drawn()
    await sleep(5000)
    return [
      { name: `program in a window of its own, 1080p60, ${MINUTES} min: pictures`, value: one.pictures, unit: '' },
      { name: '  of the program lost', value: one.lost, unit: '', goal: '<= 0' },
      { name: '  stood for more than one and a half frames', value: one.long, unit: '', goal: '<= 0' },
      { name: '  its thread', value: one.window, unit: 'cores', goal: '<= 0.02' },
      { name: '  the X server, the look at its screen included', value: one.server, unit: 'cores' },
      { name: 'three at once, the last: pictures lost in 10 s', value: three.lost, unit: '', goal: '<= 0' },
      { name: '  the thread of each', value: three.window, unit: 'cores', goal: '<= 0.02' },
      { name: '  the X server for each', value: three.server, unit: 'cores' },
      { name: 'a program that stands still: pictures drawn in 5 s', value: drawn() - before, unit: '', goal: '<= 0' },
    ]
  } finally {
    for (const window of windows) window.close()
    await core.stopAsync()
    await monitors.dispose()
  }
}
