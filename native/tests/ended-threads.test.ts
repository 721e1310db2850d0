import { execFile } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { pngOf } from './pictures.ts'

const COMPONENTS = fileURLToPath(new URL('../../build/native/', import.meta.url))
const PNG = pngOf(32, 18, (x, y) => [x, y, 0, 255]).toString('base64')

/** Copies and follows pictures without a pause. */
const BUSY_THREAD = `
const load = (name) => require('${COMPONENTS}' + name + '.node')
const view = load('tq_mpv_output_view')
const still = view.createStaticImageFrameProvider(Buffer.from('${PNG}', 'base64'), 1920, 1080)
const { textureInfo } = view.acquireFrameProviderSharedTexture(still)
for (let width = 1900; width > 1892; width--) {
  const relay = load('lyr_frame_relay').createThumbnail()
  const copy = (height) =>
    relay.copy({ textureInfo: { ...textureInfo, visibleRect: { x: 0, y: 0, width, height } } }).then(() => copy(height ^ 1))
  copy(1000)
  load('lyr_frame_transport').follow(relay.handle, (frame) => frame.release())
}`

const MAIN = `
const { Worker } = require('node:worker_threads')
async function run() {
  for (let thread = 0; thread < 10; thread++) {
    const worker = new Worker(${JSON.stringify(BUSY_THREAD)}, { eval: true })
    worker.on('error', (error) => { throw error })
    await new Promise((resolve) => setTimeout(resolve, 60 + thread))
    await worker.terminate()
  }
  process.stdout.write('whole')
}
run()`

test('JavaScript may end while native code still has pictures for it', async () => {
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', MAIN])
  expect(stdout).toBe('whole')
})
