import { copyFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { loadOutputView } from '#native/output-view/index.ts'
import { addAllOf } from '../../tests/choose-file.ts'
import { makeNumberedVideo } from '../../tests/decoder.ts'
import { startStudio, type Studio, until } from '../../tests/studio.ts'
import { useOf } from './studio-use.ts'

// The studio inherits the name of this process's run, so that its pictures can be counted here.
loadOutputView()

/** More than wait ready: most of them have to be opened when they are called for. */
const FILMS = 8
const TURNS = 100
const FILM_SECONDS = 10

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN

type Probe = typeof globalThis & { pressedAt: number; shownAt: Record<string, number>; movedAt: number }

/** Notes when a button is pressed, when a stage has its new picture, and when the film on Preview moves. */
async function watchStages(page: Page): Promise<void> {
  await page.evaluate(() => {
    const probe = globalThis as Probe
    Object.assign(probe, { pressedAt: 0, shownAt: {}, movedAt: 0 })
    document.addEventListener('click', ({ timeStamp, isTrusted }) => isTrusted && (probe.pressedAt = timeStamp), true)
    document.addEventListener('lyr-scene-frame-ready', ({ target }) => {
      const { id } = target as HTMLElement
      probe.shownAt[id] ??= performance.now()
      // Whoever waits for the film presses here as soon as he sees it.
      if (id === 'previewFrame')
        document.querySelector<HTMLElement>('[data-transport-surface=preview] [data-transport-action=play]')?.click()
    })
    const progress = document.querySelector('#previewProgress') as HTMLInputElement
    // The film that stood here before leaves its position behind for a moment.
    let last = Infinity
    const look = () => {
      const isNew = probe.shownAt['previewFrame'] !== undefined
      if (isNew && progress.valueAsNumber > last) probe.movedAt ||= performance.now()
      last = isNew ? progress.valueAsNumber : Infinity
      requestAnimationFrame(look)
    }
    look()
  })
}

async function timeTo(page: Page, what: 'moved' | 'taken', press: () => Promise<void>): Promise<number> {
  await page.evaluate(() => Object.assign(globalThis, { shownAt: {}, movedAt: 0 }))
  await press()
  const time = await page.waitForFunction((wanted) => {
    const { shownAt, movedAt, pressedAt } = globalThis as Probe
    const at = wanted === 'moved' ? movedAt : shownAt['programFrame']
    return at ? at - pressedAt : undefined
  }, what)
  return (await time.jsonValue()) ?? NaN
}

async function stageTimes({ page }: Studio) {
  const times = { preview: [] as number[], take: [] as number[] }
  for (const card of await page.locator('.media-item.ready:visible .media-preview').all()) {
    times.preview.push(await timeTo(page, 'moved', () => card.click()))
    await sleep(500)
    times.take.push(await timeTo(page, 'taken', () => page.locator('#sceneTake').click()))
    await sleep(500)
  }
  return { preview: median(times.preview), take: median(times.take) }
}

/** Asks for more films at once than any evening does: decoders that were opened once stay for the next film. */
async function hurry({ page }: Studio): Promise<void> {
  await page.evaluate(async () => {
    const cards = [...document.querySelectorAll<HTMLElement>('.media-item.ready .media-preview')]
    for (let press = 0; press < 100; press++) {
      cards[press % cards.length]?.click()
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
  })
}

async function playInTurn({ page }: Studio, turns: number): Promise<void> {
  await page.evaluate(async (count) => {
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
    const cards = [...document.querySelectorAll<HTMLElement>('.media-item.ready .media-preview')]
    for (let turn = 0; turn < count; turn++) {
      cards[turn % cards.length]?.click()
      await pause(300)
      document.querySelector<HTMLElement>('#sceneTake')?.click()
      await pause(200)
    }
  }, turns)
}

/** What is left once the last film has ended, all decoders rest, and the page has tidied up, which it does when it likes. */
async function useAfter(studio: Studio, turns: number) {
  await playInTurn(studio, turns)
  await sleep(FILM_SECONDS * 1000 + 5000)
  const page = await studio.page.context().newCDPSession(studio.page)
  await page.send('HeapProfiler.collectGarbage')
  await page.detach()
  return useOf(studio)
}

/** How soon films follow the operator, and what many of them leave behind. */
export const rows = async () => {
  const studio = await startStudio()
  try {
    const films = join(studio.folder, 'films')
    mkdirSync(films)
    makeNumberedVideo(join(films, '0.mp4'), { width: 1920, height: 1080, seconds: FILM_SECONDS })
    for (let film = 1; film < FILMS; film++) copyFileSync(join(films, '0.mp4'), join(films, `${film}.mp4`))
    await addAllOf(studio, films)
    await until(async () => (await studio.page.locator('.media-item.ready:visible').count()) === FILMS, { what: 'The import' })
    await sleep(5000)
    await watchStages(studio.page)
    const { preview, take } = await stageTimes(studio)
    await hurry(studio)
    // The first ones open what all others use.
    const before = await useAfter(studio, TURNS)
    const after = await useAfter(studio, TURNS)
    const grown = (what: keyof typeof after) => after[what] - before[what]
    return [
      { name: 'press on the card of a 1080p60 film until it moves on Preview', value: preview, unit: 'ms', goal: '< 400' },
      { name: 'press on TAKE until it is on Program, cut', value: take, unit: 'ms', goal: '< 100' },
      { name: `the next ${TURNS} films played and ended: processes more`, value: grown('processes'), unit: '', goal: '<= 0' },
      { name: '  file handles', value: grown('handles'), unit: '', goal: '<= 10' },
      { name: '  memory of all processes', value: grown('megabytes'), unit: 'MB', goal: '<= 100' },
      { name: '  shared pictures', value: grown('pictures'), unit: 'MB', goal: '<= 50' },
    ]
  } finally {
    await studio.dispose()
  }
}
