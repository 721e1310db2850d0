import { setTimeout as sleep } from 'node:timers/promises'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor, type ProgramCore } from '#native/program-compositor/index.ts'
import { pngOf, type Colour } from '#native/tests/pictures.ts'

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

const view = loadOutputView()
const { createInstance } = loadProgramCompositor()

const still = (width: number, height: number, colourAt: (x: number, y: number) => Colour) =>
  view.createStaticImageFrameProvider(pngOf(96, 54, colourAt), width, height)

async function whenPainted(core: ProgramCore) {
  while (!core.getFrame().ok) await sleep(2)
}

/** Two pictures dissolve into each other under a half transparent banner for as long as we look. */
async function dissolve(width: number, height: number, fps: number) {
  const core = createInstance()
  const overlay = still(width, height, (x, y) => (y > 36 && x > 8 && x < 88 ? [255, 255, 255, 160] : [0, 0, 0, 0]))
  const pictures = [
    still(width, height, (x, y) => [x * 2, y * 4, 60, 255]),
    still(width, height, (x, y) => [250 - x, 90, y, 255]),
  ]
  for (const [index, picture] of pictures.entries()) {
    const token = index + 1
    const options = { transform: { fit: 'stretch' }, frameToken: token, transactionId: token, transitionId: 'dissolve' }
    core.start(picture, overlay, width, height, fps, { ...options, durationMs: 60_000 })
    await whenPainted(core)
    if (!core.acceptTransition(token)) throw new Error('The transition did not start')
    await sleep(300)
  }

  const rates: number[] = []
  const shares: number[] = []
  for (let second = 0; second < 7; second++) {
    const { painted } = core.diagnostics()
    const [start, cpu] = [performance.now(), process.cpuUsage()]
    await sleep(1000)
    const [elapsed, { user, system }] = [performance.now() - start, process.cpuUsage(cpu)]
    rates.push(((core.diagnostics().painted - painted) * 1000) / elapsed)
    shares.push((user + system) / 1000 / elapsed)
  }
  await core.stopAsync()
  return { rate: median(rates), share: median(shares) }
}

/** The slowest of the calls that the studio makes on its main thread every few milliseconds, while the core is at work. */
async function nativeCalls() {
  const core = createInstance()
  const picture = still(1920, 1080, (x, y) => [x, y, 0, 255])
  const options = { transform: { fit: 'cover', scale: 90 }, transactionId: 1 }
  let token = 0
  let generation = 0
  const calls: Readonly<Record<string, () => void>> = {
    start: () => void core.start(picture, null, 1920, 1080, 60, { ...options, frameToken: ++token }),
    accept: () => void core.accept(token),
    acquire: () => {
      const texture = view.acquireFrameProviderSharedTexture(core.getCommittedHandle())
      generation = texture?.generation ?? 0
      texture?.release()
    },
    frameToken: () => void core.frameToken(generation),
    diagnostics: () => void core.diagnostics(),
  }
  const times = new Map(Object.keys(calls).map((name) => [name, [] as number[]]))
  for (let round = 0; round < 500; round++) {
    for (const [name, call] of Object.entries(calls)) {
      const start = performance.now()
      call()
      times.get(name)?.push((performance.now() - start) * 1000)
    }
    await sleep(2)
  }
  await core.stopAsync()
  return Math.max(...[...times.values()].map(median))
}

export const rows = async () => {
  const hd = await dissolve(1920, 1080, 60)
  const uhd = await dissolve(3840, 2160, 30)
  return [
    { name: 'mixer, 1080p60 dissolve under an overlay', value: hd.rate, unit: 'frames/s', goal: '>= 59.5' },
    { name: 'mixer, 1080p60 dissolve under an overlay: share of a core', value: hd.share, unit: 'cores', goal: '<= 0.4' },
    { name: 'mixer, 2160p30 dissolve under an overlay', value: uhd.rate, unit: 'frames/s', goal: '>= 29.5' },
    { name: 'mixer, 2160p30 dissolve under an overlay: share of a core', value: uhd.share, unit: 'cores', goal: '<= 0.4' },
    { name: 'mixer, slowest synchronous call', value: await nativeCalls(), unit: 'µs', goal: '< 50' },
  ]
}
