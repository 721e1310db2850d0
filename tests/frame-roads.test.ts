import { afterAll, beforeAll, expect, test } from 'vitest'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { pictureOf } from '#native/tests/pictures.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'

const [WIDTH, HEIGHT] = [1280, 722]

/** Numbers are written as sixteen squares, once at the top and once at the bottom: a torn picture shows two. */
const COMPOSITOR = {
  html: `<div id="top"></div><canvas id="bottom" width="640" height="40" style="position:absolute;left:0;top:680px"></canvas>
<div style="position:absolute;left:700px;top:0;width:100px;height:100px;background:rgb(255 0 0 / 50%)"></div>`,
  script: `
const squares = Array.from({ length: 16 }, (_, bit) => {
  const square = document.createElement('div')
  square.style.cssText = 'position:absolute;width:40px;height:40px;top:0;left:' + bit * 40 + 'px'
  document.getElementById('top').append(square)
  return square
})
const bottom = document.getElementById('bottom').getContext('2d')
let number = 0
let running = true
function show() {
  if (!running) return
  requestAnimationFrame(show)
  number++
  squares.forEach((square, bit) => {
    const colour = number >> bit & 1 ? '#fff' : '#000'
    square.style.background = colour
    bottom.fillStyle = colour
    bottom.fillRect(bit * 40, 0, 40, 40)
  })
}
link.on('run', (on) => { running = on; if (on) show() })
show()`,
}

/** Reads what stands on the surface at every beat of the screen. */
const OPERATOR = {
  html: '',
  script: `
const copy = new OffscreenCanvas(1280, 720).getContext('2d', { willReadFrequently: true })
const seen = []
const numberAt = (y) => {
  const row = copy.getImageData(0, y, 640, 1).data
  return Array.from({ length: 16 }, (_, bit) => (row[(bit * 40 + 20) * 4 + 1] > 128 ? 1 << bit : 0)).reduce((a, b) => a + b)
}
function look() {
  requestAnimationFrame(look)
  const surface = document.querySelector('canvas[data-surface]')
  if (!surface?.width) return
  copy.drawImage(surface, 0, 0)
  seen.push([numberAt(20), numberAt(700)])
}
look()
link.on('report', () => link.send('seen', seen.splice(0)))
receiveTextures(link, (texture, metadata) => {
  const frame = texture.getVideoFrame()
  copy.drawImage(frame, 0, 0)
  link.send('received', { metadata, size: [frame.displayWidth, frame.displayHeight], colour: [...copy.getImageData(750, 50, 1, 1).data], number: numberAt(20) })
  frame.close()
})`,
}

let desk: FrameDesk
beforeAll(async () => {
  desk = await openFrameDesk({ compositor: COMPOSITOR, operator: OPERATOR })
})
afterAll(() => desk?.dispose())

const answer = <Value>(channel: string) =>
  new Promise<Value>((resolve) => {
    const end = desk.shell.channels.on(channel, (_, value) => {
      end()
      resolve(value as Value)
    })
  })

const openCompositor = () =>
  desk.open({
    page: 'compositor',
    width: WIDTH,
    height: HEIGHT,
    partition: 'composition-1',
    offscreen: { frameRate: 60, transparent: true },
  })

test('pictures go from a page through the mixer into a page, each in its turn and whole', async () => {
  const compositor = await openCompositor()
  let last: FrameTexture | undefined
  compositor.painting!.onPaint((texture) => {
    last?.release()
    last = texture
  })
  await expect.poll(() => last?.textureInfo.codedSize).toEqual({ width: WIDTH, height: HEIGHT })
  const picture = pictureOf(last!.textureInfo)
  expect([picture.at(750, 50), picture.at(1000, 300)]).toEqual([
    [128, 0, 0, 128],
    [0, 0, 0, 0],
  ])

  const core = loadProgramCompositor().createInstance()
  const { provider } = last!.textureInfo.handle
  const options = { transform: { cropBottom: (2 / HEIGHT) * 100 }, frameToken: 1, transactionId: 1, strictBaseCadence: true }
  core.start(provider, null, 1280, 720, 60, options)
  await expect.poll(() => core.getFrame().ok).toBe(true)
  core.accept(1)

  const operator = await desk.open({ page: 'operator', width: 1400, height: 900 })
  const { surfaces } = desk.shell
  const place = { x: 10, y: 10, width: 1280, height: 720 }
  expect(surfaces!.bindFrameProviderSurface('program', operator.nativeHandle(), place, core.getCommittedHandle()).ok).toBe(true)
  await expect.poll(() => surfaces!.getNativeSurfaceDiagnostics('program')['painted']).toBeGreaterThan(30)
  operator.page.send('report')
  await answer('seen')
  await new Promise((resolve) => setTimeout(resolve, 2000))
  operator.page.send('report')
  const seen = await answer<[number, number][]>('seen')
  console.log(seen.length, JSON.stringify(seen.slice(0, 20)), core.diagnostics())
  expect(seen.filter(([top, bottom]) => top !== bottom)).toEqual([])
  const numbers = seen.map(([top]) => top)
  expect(numbers).toEqual(numbers.toSorted((a, b) => a - b))
  expect(new Set(numbers).size).toBeGreaterThan(60)
  await core.stopAsync()
})
