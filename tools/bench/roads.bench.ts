import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadVideoEncoder } from '#native/video-encoder/index.ts'
import type { StudioWindow } from '#platform/shell.ts'
import { makeNumberedVideo, numberOf, openDecoder } from '../../tests/decoder.ts'
import { type FrameDesk, openFrameDesk } from '../../tests/frame-desk.ts'

const SIZE = { width: 1920, height: 1080 }
const SECONDS = 5
const VIDEO_FRAMES = 600

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

const view = loadOutputView()
const transport = loadFrameTransport()
const receiver = transport.createReceiver()

const COMPOSITOR = {
  html: '<div id="box" style="position:absolute;top:200px;width:600px;height:400px;background:rgb(255 0 0 / 50%);font-size:200px"></div>',
  script: `let moving = false, step = 0
const move = () => {
  if (!moving) return
  box.style.left = (step++ % 1200) + 'px'
  box.textContent = step
  requestAnimationFrame(move)
}
const box = document.getElementById('box')
link.on('move', (on) => { moving = on; move() })`,
}

/** Notes when each numbered picture is first found on the surface. A look takes some milliseconds, so its begin counts. */
const OPERATOR = {
  html: '',
  script: `
const copy = new OffscreenCanvas(640, 1).getContext('2d', { willReadFrequently: true })
let looking = false, seen = []
function look() {
  if (!looking) return
  setTimeout(look)
  const surface = document.querySelector('canvas[data-surface]')
  if (!surface?.width) return
  const now = performance.timeOrigin + performance.now()
  copy.drawImage(surface, 0, -20)
  const row = copy.getImageData(0, 0, 640, 1).data
  const number = Array.from({ length: 16 }, (_, bit) => (row[(bit * 40 + 20) * 4 + 1] > 128 ? 1 << bit : 0)).reduce((a, b) => a + b)
  if (number !== seen.at(-1)?.[0]) seen.push([number, now])
}
link.on('look', (on) => { looking = on; if (on) look(); else link.send('seen', seen.splice(0)) })`,
}

/**
 * Processor time of some processes since the start, in seconds: the sum of their living threads. The totals that the system
 * keeps of whole processes are samples, and miss or double what always runs between two of them.
 */
function processorTime(pids: readonly number[]): number {
  let nanoseconds = 0
  for (const pid of new Set([process.pid, ...pids]))
    try {
      for (const thread of readdirSync(`/proc/${pid}/task`))
        nanoseconds += Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').split(' ')[0])
    } catch {
      // It ended meanwhile.
    }
  return nanoseconds / 1e9
}

/** What happens in a second, by the median: cores in use, and how much `count` grows. */
async function watch(pids: readonly number[], count: () => number, seconds = SECONDS) {
  const cores: number[] = []
  const counts: number[] = []
  for (let second = 0; second < seconds; second++) {
    const before = { used: processorTime(pids), count: count(), time: performance.now() }
    await sleep(1000)
    const elapsed = (performance.now() - before.time) / 1000
    cores.push((processorTime(pids) - before.used) / elapsed)
    counts.push((count() - before.count) / elapsed)
  }
  return { cores: median(cores), perSecond: median(counts) }
}

async function startCore(provider: FrameProviderHandle) {
  const core = loadProgramCompositor().createInstance()
  const options = { transform: {}, frameToken: 1, transactionId: 1, strictBaseCadence: true }
  core.start(provider, null, SIZE.width, SIZE.height, 60, options)
  while (!core.getFrame().ok) await sleep(5)
  core.accept(1)
  return core
}

async function startVideo(desk: FrameDesk, video: string) {
  const decoder = await openDecoder(desk.shell, transport, receiver)
  await decoder.play(video, { ...SIZE, silent: true })
  return decoder
}

async function end(decoder: Awaited<ReturnType<typeof startVideo>>): Promise<void> {
  decoder.worker.postMessage({ type: 'shutdown' })
  await decoder.exited
  decoder.close()
}

/** Reads the number of every frame that comes out of a core, and counts those that the video has and the core did not show. */
function countFrames(provider: FrameProviderHandle) {
  const counted = { shown: 0, lost: 0 }
  let generation = 0
  let last: number | undefined
  const timer = setInterval(() => {
    for (let frame; (frame = view.acquireFrameProviderSharedTexture(provider, generation)); frame.release()) {
      generation = frame.generation
      const number = numberOf(frame.textureInfo)
      const step = last === undefined ? 1 : (number - last + VIDEO_FRAMES) % VIDEO_FRAMES
      last = number
      if (step === 0) continue
      counted.shown++
      counted.lost += step - 1
    }
  }, 10)
  return { counted, end: () => clearInterval(timer) }
}

async function videos(desk: FrameDesk, video: string, count: number) {
  const decoders = await Promise.all(Array.from({ length: count }, () => startVideo(desk, video)))
  const cores = await Promise.all(decoders.map(({ provider }) => startCore(provider)))
  await sleep(1500)
  const pids = [process.pid, ...decoders.map(({ worker }) => worker.pid ?? 0)]
  const counts = cores.map((core) => countFrames(core.getCommittedHandle()))
  const measured = await watch(pids, () => Math.min(...counts.map(({ counted }) => counted.shown)))
  const lost = counts.reduce((sum, { counted }) => sum + counted.lost, 0)
  for (const { end } of counts) end()
  await Promise.all(cores.map((core) => core.stopAsync()))
  await Promise.all(decoders.map(end))
  return { ...measured, lost }
}

async function paintedPage(desk: FrameDesk) {
  const empty = await watch(desk.shell.application.processIds(), () => 0)
  const window = await desk.open({
    page: 'compositor',
    width: 1920,
    height: 1082,
    offscreen: { frameRate: 60, transparent: true },
  })
  let pictures = 0
  let content = 0
  window.painting?.onPaint(({ textureInfo, release }) => {
    if (textureInfo.handle.content !== content) pictures++
    content = textureInfo.handle.content
    release()
  })
  await sleep(1000)
  const unchanged = await watch(desk.shell.application.processIds(), () => pictures)
  window.page.send('move', true)
  await sleep(1000)
  const changing = await watch(desk.shell.application.processIds(), () => pictures)
  window.destroy()
  return { unchanged: unchanged.cores - empty.cores, changing }
}

/** From the moment a picture is committed until the page's canvas holds it. */
async function delay(operator: StudioWindow, desk: FrameDesk, provider: FrameProviderHandle): Promise<number> {
  const committed = new Map<number, number>()
  const stop = transport.follow(provider, ({ textureInfo, release }) => {
    const at = Date.now() - (Number(process.hrtime.bigint() / 1000n) - (textureInfo.timestamp ?? 0)) / 1000
    committed.set(numberOf(textureInfo), at)
    release()
  })
  operator.page.send('look', true)
  await sleep(4000)
  const seen = new Promise<readonly [number, number][]>((resolve) =>
    desk.shell.channels.on('seen', (_, list) => resolve(list as [number, number][])),
  )
  operator.page.send('look', false)
  stop()
  return median((await seen).flatMap(([number, at]) => (committed.has(number) ? [at - (committed.get(number) ?? 0)] : [])))
}

/** Encodes what a provider shows, as a stream does. */
async function encode(provider: FrameProviderHandle, fps: number) {
  const encoder = loadVideoEncoder().createVideoEncoder({ ...SIZE, fps, videoBitrateKbps: 6000, gopSeconds: 2 })
  await encoder.prepare()
  let sequence = 0
  const stop = transport.follow(provider, ({ textureInfo, release }) => {
    encoder.submit(textureInfo, ++sequence).then(release, (error: unknown) => {
      release()
      console.error(error)
    })
  })
  const polling = setInterval(() => encoder.poll(12), 5)
  return {
    encoded: () => encoder.diagnostics().encoded,
    async end() {
      stop()
      await encoder.stop()
      clearInterval(polling)
      return encoder.diagnostics()
    },
  }
}

async function together(desk: FrameDesk, video: string) {
  const decoder = await startVideo(desk, video)
  const core = await startCore(decoder.provider)
  const program = core.getCommittedHandle()
  const operator = await desk.open({ page: 'operator', ...SIZE })
  desk.shell.surfaces?.bindFrameProviderSurface('program', operator.nativeHandle(), { x: 0, y: 0, ...SIZE }, program)
  await sleep(2000)
  const latency = await delay(operator, desk, program)

  const measured = []
  for (const fps of [30, 60]) {
    const encoder = await encode(program, fps)
    await sleep(1000)
    const { cores, perSecond } = await watch(desk.shell.application.processIds(), encoder.encoded)
    measured.push({ fps, cores, perSecond, ...(await encoder.end()) })
  }
  await core.stopAsync()
  await end(decoder)
  operator.destroy()
  return { latency, measured }
}

export const rows = async () => {
  const desk = await openFrameDesk({ compositor: COMPOSITOR, operator: OPERATOR })
  try {
    const video = join(desk.folder, 'numbered.mp4')
    makeNumberedVideo(video, SIZE)
    const one = await videos(desk, video, 1)
    const four = await videos(desk, video, 4)
    const { unchanged, changing } = await paintedPage(desk)
    const { latency, measured } = await together(desk, video)
    const encodings = measured.flatMap(({ fps, cores, perSecond, dropped, repeated }) => [
      {
        name: `1080p60 video on air, in a page, and encoded at ${fps}: frames`,
        value: perSecond,
        unit: 'frames/s',
        goal: `>= ${fps - 0.5}`,
      },
      { name: '  frames lost or late', value: dropped + repeated, unit: '', goal: '<= 0' },
      { name: '  all processes together', value: cores, unit: 'cores', ...(fps === 30 && { goal: '<= 3' }) },
    ])
    return [
      { name: '1080p60 H.264 file to committed frame', value: one.perSecond, unit: 'frames/s', goal: '>= 59.5' },
      { name: '  decoder and mixer', value: one.cores, unit: 'cores', goal: '<= 1.3' },
      { name: '  frames lost', value: one.lost, unit: '', goal: '<= 0' },
      { name: 'four of them at once, the slowest', value: four.perSecond, unit: 'frames/s', goal: '>= 59.5' },
      { name: '  frames lost', value: four.lost, unit: '', goal: '<= 0' },
      { name: '  decoders and mixers', value: four.cores, unit: 'cores', goal: '< 3' },
      { name: 'painted page, 1920 x 1082 with alpha, changing', value: changing.perSecond, unit: 'pictures/s', goal: '>= 59.5' },
      { name: '  all processes together', value: changing.cores, unit: 'cores' },
      { name: 'painted page, unchanged', value: unchanged * 100, unit: '% of a core', goal: '< 1' },
      { name: 'committed frame until a page holds it', value: latency, unit: 'ms', goal: '< 33' },
      ...encodings,
    ]
  } finally {
    await desk.dispose()
  }
}
