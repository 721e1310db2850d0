/*
 * Runs the card field of the materials in a browser page and checks layout, drags, moving pictures
 * and the Tab key there. The script builds the view over 601 made-up materials and leaves handles
 * on the global object, which the tests reach through page.evaluate. One page serves the whole
 * file, so scroll position, recorded calls and switched settings pass from one test to the next,
 * and the order of the tests matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openOperatorPage } from './operator-page.ts'

/**
 * Numbers divisible by three become images and the others audio, so material-6 and material-9 have
 * pictures to draw while material-7 and material-8 do not. The page takes its ids from the sixth
 * on, which makes material-5 its first card and the film its last. The ready flag is set at the
 * very end, after the first show, so whoever waits for it finds the handles and the cards in
 * place.
 */
const SCRIPT = `
import { createDomProjectShellView } from './apps/desktop/renderer/project/project-shell-view.ts'
const view = createDomProjectShellView(document)
document.body.inert = false
const materials = Array.from({ length: 600 }, (_, index) => ({ id: 'material-' + index, kind: 'image', name: 'Материал ' + index, source: { uri: '' }, settings: {} }))
const shown = materials.map((material) => ({ material, status: 'ready' }))
view.renderImages(shown.filter((_, index) => index % 3 === 0))
const still = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
const film = { ...materials[599], id: 'film', kind: 'video' }
view.renderVideos([{ material: film, status: 'ready', frame: { duration: 9, thumbnailUrl: still, motionThumbnailUrl: still + '#moving' } }])
view.renderAudioMaterials(shown.filter((_, index) => index % 3 > 0))
const ids = [...materials.map(({ id }) => id), 'film']
globalThis.drawPictures = () => view.renderImages(shown.filter((_, index) => index % 3 === 0).map((one) => ({ ...one, frame: { thumbnailUrl: still } })))
globalThis.calls = []
const record = (name) => (...args) => void calls.push([name, ...args])
const catalog = { activePageId: 'page-1', materialOrder: ids, pages: [{ id: 'page-1', name: 'Страница 1', materialIds: ids.slice(5) }, { id: 'compositions', name: 'Композиции', materialIds: [] }] }
view.bindCatalogActions(Object.fromEntries(['moveCatalogMaterial', 'compactCatalogMaterial', 'selectCatalogPage'].map((name) => [name, record(name)])))
globalThis.show = (compactMaterialIds) => view.render({ status: 'ready', title: 'Показ', recentProjects: [], error: null, warning: null, catalog: { ...catalog, compactMaterialIds } })
view.bindMaterialDropAction(() => {})
show([])
globalThis.ready = true`

/**
 * These names exist at run time because the script assigns them. The compiler does not look into
 * that string, so a change there has to be repeated here by hand.
 */
type Probe = typeof globalThis & {
  ready: boolean
  calls: readonly unknown[]
  show(compact: readonly string[]): void
  drawPictures(): void
}

let desk: Awaited<ReturnType<typeof openOperatorPage>>
beforeAll(async () => {
  desk = await openOperatorPage(SCRIPT)
  await desk.page.waitForFunction(() => (globalThis as Probe).ready)
})
// When opening the page fails, desk is still undefined and this hook runs all the same, hence the
// optional call.
afterAll(() => desk?.dispose())

test('a card far below stands where it would stand if all cards were laid out', async () => {
  // The callback runs inside the page: it sees no variable of this file, and what it returns has
  // to survive serialisation. So differences come back as strings, numbers and arrays, never as
  // elements.
  const differences = await desk.page.evaluate(async () => {
    // One animation frame and 20 ms more give the page time to answer a scroll before anything is
    // measured.
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 20)))
    const field = document.querySelector('.materials-card-field')!
    // An element that is not displayed has an offsetWidth of 0 and drops out, so this lists what
    // is really laid out at the moment. The offsets do not move with scrolling and can be compared
    // later.
    const places = () =>
      [...document.querySelectorAll<HTMLElement>('.media-item, #imageAdd')]
        .filter(({ offsetWidth }) => offsetWidth > 0)
        .map((element) => ({ element, left: element.offsetLeft, top: element.offsetTop }))
    const found: unknown[] = []
    // 0 makes no card compact, 7 makes material-0, 7, 14 and so on compact, 2 every second one.
    // Mixed sizes are the hard case, because the space kept for absent cards then depends on which
    // ones are absent.
    for (const every of [0, 7, 2]) {
      ;(globalThis as Probe).show(
        every ? Array.from({ length: 600 }, (_, index) => `material-${index}`).filter((_, index) => index % every === 0) : [],
      )
      for (const share of [0, 0.37, 1]) {
        // A share of 1 asks for more than can be scrolled, and the browser stops at the end.
        field.scrollTop = field.scrollHeight * share
        await frame()
        const seen = places()
        // The page holds 596 cards. Without this bound the comparison would also pass if all of
        // them were laid out all the time.
        if (seen.length > 300) found.push(`${seen.length} cards are laid out`)
        // Read before the sheet below overrides it, so that a failure reports the padding that led
        // to the wrong place.
        const padding = document.querySelector<HTMLElement>('.media-tray')!.style.paddingBlock
        const all = new CSSStyleSheet()
        all.replaceSync(
          '.media-tray > div > .media-item:not([hidden]), .media-tray > #imageAdd { display: grid !important } .media-tray { padding-block: 0 !important }',
        )
        // Now the browser itself places every card, with no padding standing in for absent ones.
        // Reading an offset forces the new layout at once, and as nothing is awaited until the
        // sheet is gone, the page cannot react in between.
        document.adoptedStyleSheets = [all]
        for (const { element, left, top } of seen) {
          // Offsets are whole pixels. One pixel off in both directions gives 1.41 and passes as
          // rounding; two pixels in one direction fail.
          const off = Math.hypot(element.offsetLeft - left, element.offsetTop - top)
          if (off > 1.5) found.push([every, share, padding, element.title, off])
        }
        document.adoptedStyleSheets = []
      }
    }
    return found.slice(0, 5)
  })
  expect(differences).toEqual([])
})

test('cards are dragged, made compact and chosen by mouse and keyboard', async () => {
  const { page } = desk
  await page.evaluate(() => {
    ;(globalThis as Probe).show([])
    document.querySelector('.materials-card-field')!.scrollTop = 0
  })
  const card = (index: number) => page.locator(`.media-item[data-material-id="material-${index}"]`)
  const onPicture = { position: { x: 40, y: 40 } }
  const drag = (from: number, to: ReturnType<typeof card>) => card(from).dragTo(to, { sourcePosition: onPicture.position })
  await drag(6, card(9))
  await drag(7, page.locator('[data-material-page-id="compositions"]'))
  await drag(8, page.locator('[data-material-page-id="page-1"]'))
  // A drag that begins on a button of the card must not move the card, just as the right click on
  // such a button further down must not make it compact.
  await card(10).locator('[data-material-control="remove"]').dragTo(card(9))
  await card(11).click({ button: 'right', ...onPicture })
  await card(12).locator('[data-material-control="remove"]').click({ button: 'right' })
  // The list is compared whole, so it also proves what left no call: the drop on the compositions
  // tab and both gestures on the remove button. A drop on a card names that card as the last
  // argument, a drop on a tab gives null.
  expect(await page.evaluate(() => (globalThis as Probe).calls)).toEqual([
    ['moveCatalogMaterial', 'material-6', 'page-1', 'material-9'],
    ['moveCatalogMaterial', 'material-8', 'page-1', null],
    ['compactCatalogMaterial', 'material-11', true],
  ])
})

test('what is let go right behind an edge is taken: the page has only heard that it entered', async () => {
  const taken = await desk.page.evaluate(() => {
    // dispatchEvent returns false once a listener has called preventDefault, which is how a page
    // accepts a drag. The negation turns that into true for taken.
    const fire = (type: string, selector: string, dataTransfer: DataTransfer) =>
      !document.querySelector(selector)?.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    const card = new DataTransfer()
    fire('dragstart', '.media-item', card)
    const onTab = fire('dragenter', '[data-material-page-id="page-1"] span', card)
    // Ends the first drag, so that the files below do not arrive while a card still counts as
    // being dragged.
    fire('dragend', '.media-item', card)
    const files = new DataTransfer()
    files.items.add(new File([], 'a.png'))
    const onTray = fire('dragenter', '.media-preview', files)
    fire('dragleave', '.media-preview', files)
    return [onTab, onTray]
  })
  expect(taken).toEqual([true, true])
})

test('a moving picture runs only while its card can be seen', async () => {
  const { page } = desk
  const moving = page.locator('[data-motion-video-poster]')
  const scrollTo = (share: number) =>
    page.evaluate((part) => {
      const field = document.querySelector('.materials-card-field')
      field?.scrollTo(0, field.scrollHeight * part)
    }, share)
  // count does not wait. It relies on the field standing at its top, where the drag test has left
  // it, with the film far below.
  expect(await moving.count()).toBe(0)
  await scrollTo(1)
  await moving.waitFor()
  await scrollTo(0)
  await moving.waitFor({ state: 'detached' })
  await scrollTo(1)
  await moving.waitFor()
  // The film is in view here, so its moving picture can disappear only because of this switch. It
  // stays off for the tests that follow.
  await page.evaluate(() => (document.documentElement.dataset['cardMotion'] = 'off'))
  await moving.waitFor({ state: 'detached' })
})

test('the Tab key goes from card to card as they stand, and out of them at both ends', async () => {
  const { page } = desk
  await page.evaluate(() => (globalThis as Probe).show([]))
  await page.evaluate(() => document.querySelector('.materials-card-field')?.scrollTo(0, 0))
  const focused = () =>
    page.evaluate(() => document.activeElement?.getAttribute('data-material-id') ?? document.activeElement?.id)
  /** Until the focus stands on a card, or on something outside of them. */
  async function press(key: string): Promise<string | null | undefined> {
    // A card has buttons that take the focus as well. The selector matches what lies inside a card
    // but not the card itself, so the loop passes over the buttons and stops on the next card or
    // outside.
    do await page.keyboard.press(key)
    while (await page.evaluate(() => document.activeElement?.matches('.media-item *')))
    return focused()
  }
  const first = page.locator('.media-item:visible[data-material-id="material-5"]')
  await first.focus()
  // The elements are evaluated one after another, so this is a walk from material-5: forward to 6,
  // 7 and 8, then back to 7.
  const seen = [await press('Tab'), await press('Tab'), await press('Tab'), await press('Shift+Tab')]
  expect(seen).toEqual(['material-6', 'material-7', 'material-8', 'material-7'])
  await first.focus()
  const before = await press('Shift+Tab')
  expect(before).not.toMatch(/^material-\d/)
  expect(await press('Tab')).toBe('material-5')
})

test('the Tab key reaches all signs of a card, also when its picture has just come', async () => {
  const { page } = desk
  const card = page.locator('.media-item:visible[data-material-id="material-6"]')
  await card.focus()
  // The focus is already on the card when its picture arrives, so a redraw that replaced the card
  // or its buttons would show up in the walk below.
  await page.evaluate(() => (globalThis as Probe).drawPictures())
  await card.locator('img').waitFor()
  const signs: (string | null)[] = []
  for (const key of ['Tab', 'Tab', 'Shift+Tab']) {
    await page.keyboard.press(key)
    signs.push(await page.evaluate(() => document.activeElement?.getAttribute('data-material-control') ?? null))
  }
  expect(signs).toEqual(['settings', 'remove', 'settings'])
})
