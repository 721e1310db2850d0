import { spawn } from 'node:child_process'
import { readdirSync, statSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { loadFrameRelay, type FrameRelay } from '../frame-relay/index.ts'
import { loadOutputView } from '../output-view/index.ts'
import { loadProgramCompositor } from '../program-compositor/index.ts'
import { pngOf } from './pictures.ts'

/** SOAK_SECONDS=1800 is the long form, run by hand. */
const SECONDS = Number(process.env['SOAK_SECONDS'] ?? 8)
const SIZES = [
  [1920, 1080],
  [1280, 720],
] as const
const TAKES_PER_SIZE = 2

const view = loadOutputView()
const relays = loadFrameRelay()
const core = loadProgramCompositor().createInstance()

const stills = [0, 1, 2].map((still) => {
  const png = pngOf(96, 54, (x, y) => [x * 2, y * 4, still * 100, 255])
  const texture = view.acquireFrameProviderSharedTexture(view.createStaticImageFrameProvider(png, 1280, 720))
  if (!texture) throw new Error('A still shows nothing')
  return texture
})

/** A source that moves sixty times a second. */
function startSource() {
  const relay = relays.create()
  let running = true
  const work = (async () => {
    for (let frame = 0; running; frame++) {
      const { textureInfo } = stills[frame % stills.length]!
      await Promise.all([relay.copy({ textureInfo }), sleep(16)])
    }
  })()
  return {
    handle: relay.handle,
    async stop() {
      running = false
      await work
      relay.dispose()
    },
  }
}

/** A process that takes every frame it can get, lets none go, and is killed. */
async function greedyConsumer(handle: string) {
  const component = fileURLToPath(new URL('../../build/native/tq_mpv_output_view.node', import.meta.url))
  const script = `const view = require(${JSON.stringify(component)}), held = []
    setInterval(() => {
      const frame = view.acquireFrameProviderSharedTexture('${handle}', held.at(-1)?.generation)
      if (frame && held.push(frame) === 1) process.stdout.write('.')
    }, 2)`
  const child = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  await new Promise((resolve) => child.stdout.once('data', resolve))
  await sleep(400)
  const ended = new Promise((resolve) => child.once('exit', resolve))
  child.kill('SIGKILL')
  await ended
}

/** What the run and this process hold now. */
function use() {
  const folder = `/dev/shm/${process.env['LYR_FRAME_RUN']}`
  const files = readdirSync(folder)
  const bytes = files.reduce((sum, name) => sum + statSync(`${folder}/${name}`).blocks * 512, 0)
  const count = (path: string) => readdirSync(path).length
  return { providers: files.length, megabytes: bytes / 1e6, handles: count('/proc/self/fd'), threads: count('/proc/self/task') }
}

type Use = ReturnType<typeof use>

const most = (a: Use, b: Use): Use => ({
  providers: Math.max(a.providers, b.providers),
  megabytes: Math.max(a.megabytes, b.megabytes),
  handles: Math.max(a.handles, b.handles),
  threads: Math.max(a.threads, b.threads),
})

test(
  'takes, resizes and killed consumers leave nothing behind',
  async () => {
    const thumbnail: FrameRelay = relays.createThumbnail()
    let source = startSource()
    let generation = 0
    // The first takes see both sizes; whatever comes later may not need more than they did.
    let early = use()
    let late = early
    const start = performance.now()
    for (let token = 1; performance.now() - start < SECONDS * 1000; token++) {
      const [width, height] = SIZES[Math.floor((token - 1) / TAKES_PER_SIZE) % SIZES.length]!
      const next = startSource()
      const options = { transform: { fit: 'contain' }, frameToken: token, transactionId: token, transitionId: 'dissolve' }
      expect(core.start(next.handle, null, width, height, 60, { ...options, durationMs: 250 }).ok).toBe(true)
      await expect.poll(() => core.getFrame().ok, { interval: 4 }).toBe(true)
      expect(core.acceptTransition(token)).toBe(true)
      await expect.poll(() => core.diagnostics().transitionActive, { interval: 4 }).toBe(false)
      await source.stop()
      source = next

      await greedyConsumer(core.getCommittedHandle())
      const { painted } = core.diagnostics()
      await expect.poll(() => core.diagnostics().painted).toBeGreaterThan(painted + 5)

      const frame = view.acquireFrameProviderSharedTexture(core.getCommittedHandle())!
      expect(frame.generation).toBeGreaterThan(generation)
      generation = frame.generation
      await thumbnail.copy(frame)
      frame.release()
      if (token <= 2 * TAKES_PER_SIZE) early = most(early, use())
      else late = most(late, use())
    }
    await source.stop()
    console.log('most used early', early, 'and later', late, core.diagnostics())
    await core.stopAsync()
    expect(late.providers).toBeLessThanOrEqual(early.providers)
    expect(late.megabytes).toBeLessThan(early.megabytes * 1.1)
    expect(late.handles).toBeLessThanOrEqual(early.handles + 2)
    expect(late.threads).toBeLessThanOrEqual(early.threads + 1)
  },
  (SECONDS + 30) * 1000,
)
