import { mkdir } from 'node:fs/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openOperatorPage } from './operator-page.ts'

const SCRIPT = `
import { createDomProjectShellView } from './apps/desktop/renderer/project/project-shell-view.ts'
import { createPreviewController } from './apps/desktop/renderer/scene/preview-controller.ts'
import { createTakeTransitionController } from './apps/desktop/renderer/take/take-transition-controller.ts'
document.body.inert = false
const listeners = new Set()
const events = { subscribe: (listener) => (listeners.add(listener), () => listeners.delete(listener)) }
globalThis.commands = []
createTakeTransitionController({ document, events })
createPreviewController({
  view: createDomProjectShellView(document),
  events,
  commandPort: { handle: async (command) => void commands.push(command) },
  report: () => {},
  idFactory: () => crypto.randomUUID(),
  now: () => new Date().toISOString(),
})
globalThis.send = (event) => { for (const listener of listeners) listener(event) }
globalThis.ready = true`

interface Shown {
  readonly kind: string
  readonly url?: string
  readonly [field: string]: unknown
}

type Probe = typeof globalThis & {
  ready: boolean
  commands: readonly { readonly type: string; readonly payload: unknown }[]
  send(event: object): void
}

const picture = (colour: string, width = 160, height = 90): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${colour}"/></svg>`)}`
const image = (url: string, settings: object = {}): Shown => ({ kind: 'image', url, width: 1600, height: 900, settings })

let desk: Awaited<ReturnType<typeof openOperatorPage>>
let revision = 0

beforeAll(async () => {
  desk = await openOperatorPage(SCRIPT)
  await desk.page.waitForFunction(() => (globalThis as Probe).ready)
})
afterAll(() => desk?.dispose())
beforeEach(() => take(null, null))

const send = (event: object) => desk.page.evaluate((one) => (globalThis as Probe).send(one), event)

const assign = (materialId: string, presentation: Shown) =>
  send({
    type: 'scene.preview.changed.v1',
    scene: { revision: ++revision, previewMaterialId: materialId, programMaterialId: null },
    presentation,
  })

function take(previewPresentation: Shown | null, programPresentation: Shown | null): Promise<void> {
  const previewMaterialId = previewPresentation && 'old'
  const programMaterialId = programPresentation && 'new'
  const scene = { revision: ++revision, previewMaterialId, programMaterialId }
  return send({ type: 'scene.program.committed.v1', scene, previewPresentation, programPresentation })
}

/** The colours of the Program or Preview picture at places given in percent of its sides. */
async function colours(frame: string, places: readonly (readonly [number, number])[]): Promise<readonly string[]> {
  const shot = await desk.page.locator(frame).screenshot()
  return desk.page.evaluate(
    async ([data, all]) => {
      const bitmap = await createImageBitmap(await (await fetch(`data:image/png;base64,${data}`)).blob())
      const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!
      context.drawImage(bitmap, 0, 0)
      return all.map(([x, y]) => {
        const at = [(x / 100) * (bitmap.width - 1), (y / 100) * (bitmap.height - 1)].map(Math.round)
        const [red, green, blue] = context.getImageData(at[0]!, at[1]!, 1, 1).data
        return `${red},${green},${blue}`
      })
    },
    [shot.toString('base64'), places] as const,
  )
}

const RED = '255,0,0'
const BLUE = '0,0,255'
const BLACK = '0,0,0'

test('a picture that comes late never shows, and one that fails leaves the old one', async () => {
  const { page } = desk
  const held: (() => void)[] = []
  await page.route('**/media/lyr-image/**', async (route) => {
    const colour = route.request().url().split('/').at(-1) ?? ''
    if (colour === 'red') await new Promise<void>((resolve) => held.push(resolve))
    if (colour === 'broken') return route.fulfill({ status: 404 })
    const body = decodeURIComponent(picture(colour).split(',').slice(1).join(','))
    return route.fulfill({ body, contentType: 'image/svg+xml' })
  })
  await page.evaluate(() => {
    const seen: string[] = []
    Object.assign(globalThis, { seen })
    new MutationObserver((records) => {
      for (const { addedNodes } of records)
        for (const node of addedNodes) if (node instanceof HTMLImageElement) seen.push(node.getAttribute('src') ?? '')
    }).observe(document.querySelector('#previewFrame')!, { childList: true })
  })

  await assign('a', image('lyr-image://frame/red'))
  await expect.poll(() => held.length).toBe(1)
  await assign('b', image('lyr-image://frame/blue'))
  await page.locator('#previewFrame[data-material-id=b]').waitFor()
  held[0]?.()
  await assign('c', image('lyr-image://frame/broken'))
  await page.waitForTimeout(200)

  expect(await page.evaluate(() => (globalThis as never as { seen: string[] }).seen)).toEqual(['/media/lyr-image/frame/blue'])
  expect(await colours('#previewFrame', [[50, 50]])).toEqual([BLUE])
})

test('a crop cuts the picture, not the bars beside it', async () => {
  const shown = { ...image(picture('red', 120, 90), { cropLeft: 10 }), width: 1200, height: 900 }
  await assign('a', shown)
  await desk.page.locator('#previewFrame img').waitFor()
  // The picture of 4:3 begins at 12.5 % of the frame, a tenth of its 75 % is gone.
  const places = [11, 19.5, 20.5, 87, 88].map((x) => [x, 50] as const)
  expect(await colours('#previewFrame', places)).toEqual([BLACK, BLACK, RED, RED, BLACK])

  await assign('a', { ...shown, settings: { cropLeft: 10, fit: 'stretch' } })
  const stretched = [9.5, 10.5, 99.5].map((x) => [x, 50] as const)
  expect(await colours('#previewFrame', stretched)).toEqual([BLACK, RED, RED])
})

/** At the middle of the take: places that still show the old picture, and places that show the new one. */
const HALF: Readonly<
  Record<string, { readonly old: readonly (readonly [number, number])[]; readonly new: readonly (readonly [number, number])[] }>
> = {
  'wipe-left': { old: [[51, 50]], new: [[49, 50]] },
  'wipe-right': { old: [[49, 50]], new: [[51, 50]] },
  'wipe-up': { old: [[50, 49]], new: [[50, 51]] },
  'wipe-down': { old: [[50, 51]], new: [[50, 49]] },
  blinds: {
    old: [
      [6, 50],
      [96, 50],
    ],
    new: [
      [4, 50],
      [94, 50],
    ],
  },
  iris: {
    old: [
      [50, 13],
      [13, 50],
    ],
    new: [
      [50, 15],
      [15, 50],
    ],
  },
  // Between 18 % and all: 59 % of each side.
  zoom: {
    old: [
      [20, 50],
      [50, 80],
    ],
    new: [
      [21, 50],
      [50, 79],
    ],
  },
}

test.each(['cut', 'dissolve', 'fade-black', 'wipe-left', 'wipe-right', 'wipe-up', 'wipe-down', 'iris', 'blinds', 'zoom'])(
  'a take by "%s" goes from the old picture to the new one',
  async (type) => {
    const { page } = desk
    await take(image(picture('blue')), image(picture('red')))
    await page.locator('#programFrame > img').waitFor()
    await page.selectOption('#takeEffectKind1', type)
    await page.selectOption('#takeDuration', '3000')
    await page.locator('#takeEffect1').click()
    const durationMs = type === 'cut' ? 0 : 3000
    const command = await page.evaluate(() => (globalThis as Probe).commands.at(-1))
    expect(command).toMatchObject({ type: 'scene.take.v1', payload: { transition: { type, durationMs } } })

    await send({ type: 'scene.take.prepared.v1' })
    await take(image(picture('red')), image(picture('blue')))
    if (type !== 'cut') await page.locator('#programFrame .lyr-take-old-frame-running').waitFor()
    const folder = process.env['TAKE_PICTURES']
    const at = async (share: number) => {
      await page.evaluate((time) => {
        for (const animation of document.getAnimations()) {
          animation.pause()
          animation.currentTime = time
        }
      }, share * durationMs)
      if (folder) await mkdir(folder, { recursive: true })
      if (folder) await page.locator('#programFrame').screenshot({ path: `${folder}/${type}-${share * 100}.png` })
    }
    const corners = [
      [1, 1],
      [99, 99],
      [70, 50],
    ] as const

    await at(0)
    const expected = type === 'cut' ? BLUE : RED
    expect(await colours('#programFrame', corners)).toEqual([expected, expected, expected])
    await at(0.5)
    const half = HALF[type]
    if (half) {
      expect(await colours('#programFrame', half.old)).toEqual(half.old.map(() => RED))
      expect(await colours('#programFrame', half.new)).toEqual(half.new.map(() => BLUE))
    }
    if (type === 'dissolve') expect((await colours('#programFrame', [[50, 50]]))[0]).toMatch(/^12[78],0,12[78]$/)
    if (type === 'fade-black') expect(await colours('#programFrame', [[50, 50]])).toEqual([BLACK])
    await at(1)
    expect(await colours('#programFrame', corners)).toEqual([BLUE, BLUE, BLUE])
  },
)
