import type { Page } from 'playwright-core'
import { openOperatorPage } from '../../tests/operator-page.ts'

const CARDS = 2000

/** A page with 2,000 materials of all kinds, fed as the controllers of the kinds feed it. */
const SCRIPT = `
import { createDomProjectShellView } from './apps/desktop/renderer/project/project-shell-view.ts'
import { createInterfaceLanguageController } from './apps/desktop/localization/interface-language-controller.ts'
import { createInterfaceTranslators } from './apps/desktop/localization/interface-translators.ts'
import { createProjectShellReadModel } from './apps/desktop/renderer/project/project-shell-read-model.ts'

const view = createDomProjectShellView(document)
document.body.inert = false
const canvas = Object.assign(document.createElement('canvas'), { width: 256, height: 144 })
const brush = canvas.getContext('2d')
function picture(index) {
  brush.fillStyle = 'hsl(' + index * 7 + ' 60% 40%)'
  brush.fillRect(0, 0, 256, 144)
  return canvas.toDataURL('image/jpeg')
}
const kinds = ['image', 'pdf', 'video', 'audio']
const materials = Array.from({ length: ${CARDS} }, (_, index) => ({
  id: 'material-' + index, kind: kinds[index % 4], name: 'Материал ' + index, source: { uri: '' }, settings: {}, metadata: { hasAudio: true },
}))
const entryOf = (material, index) => ({
  material, status: 'ready', frame: { page: 1, pageCount: 9, duration: 84, thumbnailUrl: picture(index) },
})
const entries = materials.map(entryOf)
const renders = { image: view.renderImages, pdf: view.renderPdfs, video: view.renderVideos, audio: view.renderAudioMaterials }
const render = (kind) => renders[kind](entries.filter(({ material }) => material.kind === kind))
kinds.forEach(render)

let send
const ids = materials.map(({ id }) => id)
const model = createProjectShellReadModel({
  service: { subscribe: (listener) => ((send = listener), () => {}) },
  recentProjects: { subscribe: () => () => {} },
})
model.subscribe((snapshot) => view.render(snapshot))
const project = {
  projectId: 'project', title: 'Показ', revision: 1,
  workspace: { materials, catalog: { activePageId: 'page-1', materialOrder: ids, pages: [{ id: 'page-1', name: 'Страница 1', materialIds: ids }, { id: 'page-2', name: 'Страница 2', materialIds: [] }] } },
}
const copyOfEvent = () => structuredClone({ type: 'project-shell.changed.v1', project })
send(copyOfEvent())

const drawn = () => new Promise((resolve) => requestAnimationFrame(() => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => resolve(performance.now())
  port2.postMessage(0)
}))

/** From the event of the changed material to the end of the frame that shows it. */
globalThis.changeOne = async (round) => {
  await drawn()
  await new Promise((resolve) => setTimeout(resolve, 5))
  const index = round % 16
  const next = { ...materials[index], name: 'Новое имя ' + round, settings: { loop: round % 2 === 0 } }
  materials[index] = next
  entries[index] = { ...entries[index], material: next }
  const event = copyOfEvent()
  const before = performance.now()
  render(next.kind)
  send(event)
  const scripted = performance.now()
  document.querySelector('.media-tray').getBoundingClientRect()
  const laidOut = performance.now()
  return { script: scripted - before, total: laidOut - before }
}

/** Counts the elements that one change touches. */
globalThis.touchedCards = async () => {
  const touched = new Set()
  const observer = new MutationObserver((records) => records.forEach(({ target }) => {
    const card = (target.closest ? target : target.parentElement)?.closest('.media-item')
    if (card) touched.add(card)
  }))
  observer.observe(document.querySelector('.media-tray'), { subtree: true, childList: true, attributes: true, characterData: true })
  await changeOne(1234)
  await drawn()
  observer.disconnect()
  return touched.size
}

const languages = createInterfaceLanguageController({
  document,
  loadTranslator: createInterfaceTranslators(async (code) => (await fetch('locales/' + code + '.json')).json()),
})
/** From the choice of a language to the layout of the page that speaks it. */
globalThis.speak = async (code) => {
  await drawn()
  const before = performance.now()
  if (!(await languages.setLanguage(code))) throw new Error('The page did not change its language')
  document.querySelector('.media-tray').getBoundingClientRect()
  return performance.now() - before
}

/** Scrolls as fast as a wheel can be turned and gives the length of every frame. */
globalThis.scrollFrames = async () => {
  const field = document.querySelector('.materials-card-field')
  const times = []
  let last = await new Promise(requestAnimationFrame)
  for (let step = 0; step < 240; step++) {
    field.scrollTop += 60
    const now = await new Promise(requestAnimationFrame)
    times.push(now - last)
    last = now
  }
  return times
}
/** Gives the length of every frame until it is stopped. */
globalThis.watchFrames = () => {
  const times = []
  let last
  let running = true
  const next = (now) => {
    if (last) times.push(now - last)
    last = now
    if (running) requestAnimationFrame(next)
  }
  requestAnimationFrame(next)
  globalThis.stopFrames = () => ((running = false), times)
}
view.bindCatalogActions({ moveCatalogMaterial: () => Promise.resolve(null) })
globalThis.ready = true
`

type Probe = typeof globalThis & {
  ready: boolean
  changeOne(round: number): Promise<{ script: number; total: number }>
  touchedCards(): Promise<number>
  speak(code: string): Promise<number>
  scrollFrames(): Promise<number[]>
  watchFrames(): void
  stopFrames(): number[]
}

const at = (values: readonly number[], share: number) =>
  [...values].sort((a, b) => a - b)[Math.floor((values.length - 1) * share)] ?? NaN

/** Drags a card to and fro over the others. */
async function dragFrames(page: Page): Promise<number[]> {
  await page.evaluate(() => document.querySelector('.materials-card-field')?.scrollTo(0, 0))
  await page.locator('.media-preview').first().hover()
  await page.mouse.down()
  await page.mouse.move(320, 730, { steps: 3 })
  if ((await page.locator('.dragging').count()) !== 1) throw new Error('No card is being dragged')
  await page.evaluate(() => (globalThis as Probe).watchFrames())
  for (let round = 0; round < 8; round++) await page.mouse.move(round % 2 ? 300 : 1700, 760 + round * 20, { steps: 20 })
  await page.mouse.up()
  return page.evaluate(() => (globalThis as Probe).stopFrames())
}

export const rows = async () => {
  const { page, dispose } = await openOperatorPage(SCRIPT)
  try {
    await page.waitForFunction(() => (globalThis as Probe).ready)
    const changes = await page.evaluate(async () => {
      const times = []
      for (let round = 0; round < 120; round++) times.push(await (globalThis as Probe).changeOne(round))
      return times.slice(20)
    })
    const touched = await page.evaluate(() => (globalThis as Probe).touchedCards())
    const frames = await page.evaluate(() => (globalThis as Probe).scrollFrames())
    const drag = await dragFrames(page)
    const switches = await page.evaluate(async () => {
      const { speak } = globalThis as Probe
      const codes = ['de', 'ja', 'ru', 'de', 'ja', 'ru', 'de', 'ja', 'de']
      const times = []
      for (const code of codes) times.push(await speak(code))
      return times
    })
    const translated = await page.evaluate(async () => {
      const times = []
      for (let round = 0; round < 120; round++) times.push((await (globalThis as Probe).changeOne(round)).total)
      return times.slice(20)
    })
    return [
      {
        name: 'cards: one of 2,000 changed, event to layout, median',
        value: at(
          changes.map(({ total }) => total),
          0.5,
        ),
        unit: 'ms',
        goal: '< 8',
      },
      {
        name: 'cards: the same, 95 of 100',
        value: at(
          changes.map(({ total }) => total),
          0.95,
        ),
        unit: 'ms',
        goal: '< 8',
      },
      { name: 'cards: touched by that change', value: touched, unit: 'cards', goal: '<= 1' },
      { name: 'cards: scrolling through 2,000, 95 of 100 frames', value: at(frames, 0.95), unit: 'ms', goal: '<= 17' },
      {
        name: 'cards: a page with 2,000 changes its language, the slowest of nine',
        value: Math.max(...switches),
        unit: 'ms',
        goal: '< 300',
      },
      {
        name: 'cards: one of 2,000 changed, in another language, 95 of 100',
        value: at(translated, 0.95),
        unit: 'ms',
        goal: '< 8',
      },
      { name: 'cards: dragging one over 2,000, 95 of 100 frames', value: at(drag, 0.95), unit: 'ms', goal: '<= 17' },
    ]
  } finally {
    await dispose()
  }
}
