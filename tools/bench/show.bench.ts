import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { dropFiles } from '../../tests/drop-files.ts'
import { startStudio, type Studio, until } from '../../tests/studio.ts'

const PICTURES = 1000
const TAKES = 500
const PHOTOS = 15

const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[values.length >> 1] ?? NaN

/** Soft shapes under grain, as a lens and a sensor make them. */
function makePhoto(folder: string, name: string, width: number, height: number): string {
  const vips = (...args: string[]) => execFileSync('vips', args, { cwd: folder })
  vips('perlin', 'shapes.v', `${width}`, `${height}`, '--uchar')
  vips('gaussnoise', 'grain.v', `${width}`, `${height}`, '--sigma', '4', '--mean', '0')
  vips('add', 'shapes.v', 'grain.v', 'sum.v')
  vips('cast', 'sum.v', 'grey.v', 'uchar')
  vips('bandjoin', 'grey.v grey.v grey.v', `${name}[Q=90]`)
  return join(folder, name)
}

function copies(file: string, count: number): readonly string[] {
  const folder = `${file} copies`
  mkdirSync(folder)
  const files = Array.from({ length: count }, (_, index) => join(folder, `${index}.jpg`))
  for (const copy of files) copyFileSync(file, copy)
  return files
}

type Probe = typeof globalThis & { pressedAt: number; drawnAt: Record<string, number> }

/** Notes when a button is pressed, and when the new picture of a stage is on the screen. */
async function watchStages(page: Page): Promise<void> {
  await page.evaluate(() => {
    const probe = globalThis as Probe
    Object.assign(probe, { pressedAt: 0, drawnAt: {} })
    document.addEventListener('click', ({ timeStamp }) => (probe.pressedAt = timeStamp), true)
    new MutationObserver((records) => {
      for (const node of records.flatMap(({ addedNodes }) => [...addedNodes]))
        if (node instanceof HTMLImageElement) node.setAttribute('elementtiming', 'preview')
    }).observe(document.querySelector('#previewFrame') as Element, { childList: true })
    // The program's picture comes from outside the page, which is told of it.
    document.querySelector('#programFrame')?.addEventListener('lyr-scene-frame-ready', ({ timeStamp }) => {
      probe.drawnAt['program'] ??= timeStamp
    })
    new PerformanceObserver((list) => {
      for (const entry of list.getEntries()) probe.drawnAt[Reflect.get(entry, 'identifier')] = Reflect.get(entry, 'renderTime')
    }).observe({ type: 'element' })
  })
}

/** From the press of the mouse to the picture on the stage. */
async function timeToPicture(page: Page, stage: 'preview' | 'program', press: () => Promise<void>): Promise<number> {
  await page.evaluate(() => ((globalThis as Probe).drawnAt = {}))
  await press()
  const drawn = await page.waitForFunction((name) => {
    const { drawnAt, pressedAt } = globalThis as Probe
    return drawnAt[name] === undefined ? undefined : drawnAt[name] - pressedAt
  }, stage)
  return (await drawn.jsonValue()) ?? NaN
}

/** Each photo goes on Preview for the first time, and from there to Program. */
async function stageTimes({ page }: Studio) {
  const times = { preview: [] as number[], take: [] as number[] }
  for (const card of await page.locator('.media-item.ready:visible .media-preview').all()) {
    times.preview.push(await timeToPicture(page, 'preview', () => card.click()))
    // Nobody presses faster than this.
    await page.waitForTimeout(200)
    times.take.push(await timeToPicture(page, 'program', () => page.locator('#sceneTake').click()))
    await page.waitForTimeout(200)
  }
  return { preview: median(times.preview), take: median(times.take) }
}

/** Megabytes of the main process and of the page's scripts. The former sways by some 15 between collections. */
async function memoryOf({ page, process }: Studio): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  const pages = Number(readFileSync(`/proc/${process.pid}/statm`, 'utf8').split(' ')[1])
  return (usedSize + pages * 4096) / 1e6
}

async function growthByTakes(studio: Studio): Promise<number> {
  const take = async (count: number) => {
    for (let index = 0; index < count; index++) await studio.page.locator('#sceneTake').click()
  }
  await take(TAKES / 5)
  const before = await memoryOf(studio)
  await take(TAKES)
  return (await memoryOf(studio)) - before
}

async function importTime({ page, folder }: Studio): Promise<number> {
  const files = copies(makePhoto(folder, 'small.jpg', 640, 360), PICTURES)
  const cards = page.locator('.media-item.ready')
  const before = await cards.count()
  const start = performance.now()
  await dropFiles(page, files)
  await until(async () => (await cards.count()) === before + PICTURES, { limit: 200_000, what: 'The import' })
  return (performance.now() - start) / 1000
}

/** What an operator waits for between a press of the mouse and the picture, in the running studio. */
export const rows = async () => {
  const studio = await startStudio()
  try {
    const photo = makePhoto(studio.folder, 'photo.jpg', 4000, 3000)
    await dropFiles(studio.page, copies(photo, PHOTOS))
    await studio.page
      .locator('.media-item.ready:visible')
      .nth(PHOTOS - 1)
      .waitFor()
    await watchStages(studio.page)
    const { preview, take } = await stageTimes(studio)
    const growth = await growthByTakes(studio)
    return [
      { name: 'press on the card of a 12-megapixel photo to its picture on Preview', value: preview, unit: 'ms', goal: '< 100' },
      { name: 'press on TAKE to the picture on Program, cut', value: take, unit: 'ms', goal: '< 50' },
      { name: `memory that ${TAKES} takes leave behind`, value: growth, unit: 'MB', goal: '< 20' },
      { name: `import of ${PICTURES} small pictures`, value: await importTime(studio), unit: 's', goal: '< 30' },
    ]
  } finally {
    await studio.dispose()
  }
}
