import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { BLACK, BLUE, RED } from './colours.ts'
import { image, openStages, picture, type Shown } from './stage-page.ts'

let desk: Awaited<ReturnType<typeof openStages>>
beforeAll(async () => void (desk = await openStages()))
afterAll(() => desk?.dispose())
beforeEach(() => desk.take(null, null))

test('a picture that comes late never shows, and one that fails leaves the old one and is told', async () => {
  const { page, assign, colours } = desk
  const held: (() => void)[] = []
  await page.route('**/media/lyr-image/**', async (route) => {
    const colour = new URL(route.request().url()).pathname.split('/').at(-1) ?? ''
    if (colour === 'red') await new Promise<void>((resolve) => held.push(resolve))
    if (colour === 'broken') return route.fulfill({ status: 404 })
    const body = decodeURIComponent(picture(colour).split(',').slice(1).join(','))
    return route.fulfill({ body, contentType: 'image/svg+xml' })
  })
  await page.evaluate(() => {
    const seen: unknown[] = []
    Object.assign(globalThis, { seen })
    document.addEventListener('lyr-runtime-error', (event) => seen.push((event as CustomEvent).detail.code))
    new MutationObserver((records) => {
      for (const { addedNodes } of records)
        for (const node of addedNodes) if (node instanceof HTMLImageElement) seen.push(node.getAttribute('src'))
    }).observe(document.querySelector('#previewFrame')!, { childList: true })
  })

  await assign('a', image('lyr-image://frame/red'))
  await expect.poll(() => held.length).toBe(1)
  await assign('b', image('lyr-image://frame/blue'))
  await page.locator('#previewFrame[data-material-id=b]').waitFor()
  held[0]?.()
  await assign('c', image('lyr-image://frame/broken'))

  const seen = () => page.evaluate(() => (globalThis as never as { seen: unknown[] }).seen)
  await expect.poll(seen).toEqual(['/media/lyr-image/frame/blue?variant=stage', 'SCENE_PICTURE_FAILED'])
  expect(await colours('#previewFrame', [[50, 50]])).toEqual([BLUE])
})

test('a crop cuts the picture, not the bars beside it', async () => {
  const { page, assign, colours } = desk
  const shown = { ...image(picture('red', 120, 90), { cropLeft: 10 }), width: 120 }
  await assign('a', shown)
  await page.locator('#previewFrame > img').waitFor()
  // The picture of 4:3 begins at 12.5 % of the frame, a tenth of its 75 % is gone.
  const places = [11, 19.5, 20.5, 87, 88].map((x) => [x, 50] as const)
  expect(await colours('#previewFrame', places)).toEqual([BLACK, BLACK, RED, RED, BLACK])

  await assign('a', { ...shown, settings: { cropLeft: 10, fit: 'stretch' } })
  const stretched = [9.5, 10.5, 99.5].map((x) => [x, 50] as const)
  expect(await colours('#previewFrame', stretched)).toEqual([BLACK, RED, RED])
})

test('a page that is asked for while another one turns takes its place', async () => {
  const { page, assign, colours } = desk
  const settings = { transitionType: 'dissolve', transitionDurationMs: 10_000 }
  const pdf = (colour: string): Shown => ({ ...image(picture(colour), settings), kind: 'pdf' })
  await assign('pages', pdf('red'))
  await page.locator('#previewFrame > img').first().waitFor()
  await assign('pages', pdf('lime'))
  await expect.poll(() => page.evaluate(() => document.getAnimations().length)).toBe(2)
  await assign('pages', pdf('blue'))
  // The page that was turning is gone at once: from here on there is only red and blue.
  expect((await colours('#previewFrame', [[50, 50]]))[0]).toMatch(/^\d+,0,\d+$/)
  const finish = () => page.evaluate(() => document.getAnimations().forEach((animation) => animation.finish()))
  await expect.poll(() => finish().then(() => colours('#previewFrame', [[50, 50]]))).toEqual([BLUE])
})

test('a composition shows its layers in their places, cropped and covering their windows', async () => {
  const { page, assign, colours } = desk
  const whole = { x: 0, y: 0, width: 100, height: 100 }
  const layers = [
    { ...whole, id: 'background', role: 'background', materialId: 'a', presentation: image(picture('blue')) },
    { ...whole, id: 'sound', role: 'window', materialId: 'b', presentation: { kind: 'audio' } },
    {
      ...{ x: 50, y: 25, width: 25, height: 50, id: 'window:1', role: 'window', materialId: 'c', scale: 100 },
      presentation: { ...image(picture('red', 40, 90)), width: 40 },
    },
  ]
  await assign('set', { kind: 'composition', width: 1920, height: 1080, settings: { scale: 50 }, layers })
  await page.locator('[data-composition-layer-id="window:1"] > img').waitFor()
  // At half size the composition lies from 25 to 75 %, its window from 50 to 62.5 % across and from 37.5 to 62.5 % down.
  const across = [24, 26, 49, 51, 62, 63, 74, 76].map((x) => [x, 50] as const)
  const colour = [BLACK, BLUE, BLUE, RED, RED, BLUE, BLUE, BLACK]
  expect(await colours('#previewFrame', across)).toEqual(colour)
  const down = [36, 39, 61, 64].map((y) => [56, y] as const)
  expect(await colours('#previewFrame', down)).toEqual([BLUE, RED, RED, BLUE])
})

test('a film goes on where it should, repeats its trimmed part, and moves on its card', async () => {
  const { page, take, call } = desk
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=160x90:rate=25:duration=4']
  const film = execFileSync('ffmpeg', ['-v', 'error', ...source, '-c:v', 'libvpx', '-f', 'webm', '-'], { encoding: 'base64' })
  const url = `data:video/webm;base64,${film}`
  const settings = { loop: true, trimStart: 1, trimEnd: 2 }
  const shown = { kind: 'video', url, width: 160, height: 90, duration: 4, position: 1.5, playing: false, settings }
  await call('render', {
    ...{ status: 'ready', title: 'Показ', recentProjects: [], error: null, warning: null },
    catalog: { activePageId: 'page-1', pages: [{ id: 'page-1', name: 'Страница 1', materialIds: ['new'] }] },
  })
  await call('renderVideos', [
    { material: { id: 'new', name: 'Ролик', kind: 'video', settings }, status: 'ready', frame: { thumbnailUrl: picture('red') } },
  ])
  await take(null, shown)
  const video = page.locator('#programFrame > video')
  const time = () => video.evaluate((one) => (one as HTMLVideoElement).currentTime)
  expect(await time()).toBeCloseTo(1.5, 1)
  await page.locator('.media-item canvas[data-live-video-card=program]').waitFor()

  await video.evaluate((one) => Object.assign(globalThis, { first: one }))
  await take(null, { ...shown, position: 1.8, playing: true })
  expect(await video.evaluate((one) => one === Reflect.get(globalThis, 'first'))).toBe(true)
  for (const _ of ['first', 'second']) {
    await expect.poll(time).toBeLessThan(1.5)
    expect(await time()).toBeGreaterThan(0.95)
    await expect.poll(time).toBeGreaterThan(1.6)
  }
})

const idle = { pages: '0 / 0', time: '00:00 - 00:00', range: ['0', '0', '0'], enabled: [], lit: [] }
const backwards = { position: 20, duration: 65, min: 5, max: 65, playing: true, pingPong: true, direction: 'reverse' }
test.each([
  ['renderPdfTransport', { materialId: 'other', page: 2, pageCount: 9, playing: false }, idle],
  [
    'renderPdfTransport',
    { materialId: 'new', page: 1, pageCount: 12, playing: false },
    { ...idle, pages: '1 / 12', range: ['1', '12', '1'], enabled: ['restart', 'play', 'pause', 'next'], lit: ['pause'] },
  ],
  [
    'renderVideoTransport',
    { materialId: 'new', ...backwards },
    {
      ...{ ...idle, time: '00:20 ← 00:05', range: ['5', '65', '20'] },
      ...{ enabled: ['restart', 'previous', 'play', 'pause', 'next'], lit: ['play'] },
    },
  ],
  [
    'renderAudioTransport',
    { materialId: 'new', position: 30, duration: 30, playing: false },
    {
      ...{ ...idle, time: '00:30 - 00:30', range: ['0', '30', '30'] },
      ...{ enabled: ['restart', 'previous', 'play', 'pause'], lit: ['pause'] },
    },
  ],
])('%s of %o', async (render, program, expected) => {
  const { page, take, call } = desk
  await take(null, image(picture('red')))
  await call(render, { preview: null, program })
  const shown = await page.locator('.lyr-program-panel .lyr-stage-transport').evaluate((bar) => {
    const text = (selector: string) => bar.querySelector(selector)?.textContent
    const buttons = [...bar.querySelectorAll('button')]
    const { min, max, value } = bar.querySelector('input')!
    return {
      pages: text('.screen-counter'),
      time: text('.time-counter'),
      range: [min, max, value],
      enabled: buttons.filter(({ disabled }) => !disabled).map(({ dataset }) => dataset['transportAction']),
      lit: buttons.filter(({ ariaPressed }) => ariaPressed === 'true').map(({ dataset }) => dataset['transportAction']),
    }
  })
  await call(render, { preview: null, program: null })
  expect(shown).toEqual(expected)
})
