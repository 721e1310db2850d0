import { afterAll, beforeAll, expect, test } from 'vitest'
import { openOverlays } from './overlay-desk.ts'
import { picture } from './stage-page.ts'

let desk: Awaited<ReturnType<typeof openOverlays>>
beforeAll(async () => void (desk = await openOverlays()))
afterAll(() => desk?.dispose())

const RED = '255,0,0'
const plate = { kind: 'text', text: ' ', background: '#ff0000', backgroundOpacity: 100, width: 50, height: 50 }

/** Stops everything that moves on the Program frame at one part of its way. */
const holdAt = (share: number) =>
  desk.page.evaluate((part) => {
    for (const animation of document.querySelector('#programFrame')?.getAnimations({ subtree: true }) ?? []) {
      animation.pause()
      animation.currentTime = Number(animation.effect?.getComputedTiming().duration) * part
    }
  }, share)
const letGo = () =>
  desk.page.evaluate(() => {
    for (const animation of document.querySelector('#programFrame')?.getAnimations({ subtree: true }) ?? []) animation.finish()
  })

test('an overlay fills exactly its box, fades in and out, and leaves the page', async () => {
  const { page, send, colours } = desk
  await send('slot.put', { slot: 1, overlay: { ...plate, x: 25, y: 50, transitionDuration: 3 } })
  await page.locator('[data-overlay-quick-slot="1"]').click()
  await page.keyboard.press('Space')
  const box = page.locator('#programFrame .studio-overlay-object')
  await box.waitFor()
  await page.waitForFunction(() => document.querySelector('#programFrame')?.getAnimations({ subtree: true }).length)
  await holdAt(0.5)
  const [half] = await colours([[25, 50]])
  expect(Number(half?.split(',')[0])).toBeGreaterThan(125)
  expect(Number(half?.split(',')[0])).toBeLessThan(145)
  await letGo()
  const edges = [
    [0.5, 50],
    [49.5, 50],
    [25, 26],
    [25, 74],
  ] as const
  const outside = [
    [50.5, 50],
    [25, 24],
    [25, 76],
  ] as const
  expect(await colours(edges)).toEqual(edges.map(() => RED))
  expect(await colours(outside)).not.toContain(RED)

  await page.locator('[data-overlay-quick-slot="1"]').click()
  await page.waitForFunction(() => document.querySelector('#programFrame')?.getAnimations({ subtree: true }).length)
  await letGo()
  await box.waitFor({ state: 'detached' })
})

test('a picture is cropped as it is seen, turned, and stays until the next one is there', async () => {
  const { page, send, colours } = desk
  const square = { kind: 'image', transitionDuration: 0, imageFit: 'contain' }
  // A square in the middle of a wide box: its left half is cut away, its margins with it.
  await send('slot.put', { slot: 2, overlay: { ...square, sourceUrl: picture('#f00', 90, 90), cropLeft: 50 } })
  await send('slot.show', { slot: 2 })
  await page.locator('#programFrame img').waitFor()
  const places = [
    [45, 50],
    [55, 50],
    [90, 50],
  ] as const
  await expect.poll(() => colours(places)).toEqual([expect.not.stringMatching(RED), RED, expect.not.stringMatching(RED)])
  await send('slot.put', { slot: 2, overlay: { ...square, sourceUrl: picture('#f00', 90, 90), cropLeft: 50, flipX: true } })
  await expect.poll(async () => (await colours(places)).indexOf(RED)).toBe(0)

  await send('slot.put', {
    slot: 2,
    overlay: { ...square, sourceUrl: 'data:image/png;base64,broken', cropLeft: 50, flipX: true },
  })
  await page.waitForTimeout(100)
  expect((await colours(places)).indexOf(RED)).toBe(0)
  await send('slot.hide', { slot: 2 })
})

test('thirty steps of a slider are one stored change, and what is on air follows each', async () => {
  const { page, commands, slot, send } = desk
  await send('slot.put', { slot: 3, overlay: { ...plate, transitionDuration: 0 } })
  await send('slot.show', { slot: 3 })
  await page.locator('[data-overlay-slot="3"]').click()
  await page.locator('[data-overlay-tab="offset"]').click()
  await commands()
  const slider = page.locator('input[type="range"][data-overlay-field="x"]')
  // In one go: on a busy machine the keys of a hand come so far apart that each step is a change of its own.
  await slider.evaluate((input: HTMLInputElement) => {
    for (let step = 0; step < 30; step++) {
      input.stepUp()
      input.dispatchEvent(new Event('input', { bubbles: true }))
    }
  })
  await expect.poll(async () => (await slot(3))?.x).toBe(80)
  await expect.poll(() => page.locator('#programFrame .studio-overlay-object').evaluate((box) => box.style.left)).toBe('55%')
  const sent = await commands()
  expect(sent.filter((type) => type === 'slot.put')).toHaveLength(1)
  expect(sent.at(-1)).toBe('slot.put')
  expect(await page.locator('input[type="number"][data-overlay-field="x"]').inputValue()).toBe('80')

  // The wheel scrolls the settings, and never moves what is on air.
  await slider.hover()
  await page.mouse.wheel(0, 90)
  const scrolled = () => page.locator('.overlay-control-column').evaluate((column) => column.scrollTop)
  await expect.poll(scrolled).toBeGreaterThan(0)
  expect([await slider.inputValue(), await commands()]).toEqual(['80', []])
})

test('a press beside a slider that still moves takes no step of it back', async () => {
  const { page, send } = desk
  await send('slot.put', { slot: 3, overlay: { ...plate, x: 50, transitionDuration: 0 } })
  await send('slot.show', { slot: 3 })
  await page.locator('[data-overlay-slot="3"]').click()
  await page.locator('[data-overlay-tab="offset"]').click()
  const places = await page.evaluate(async () => {
    const box = document.querySelector<HTMLElement>('#programFrame [data-slot="3"]')!
    const slider = document.querySelector<HTMLInputElement>('[type="range"][data-overlay-field="x"]')!
    const seen = [box.style.left]
    const watch = new MutationObserver(() => seen.at(-1) === box.style.left || seen.push(box.style.left))
    watch.observe(box, { attributeFilter: ['style'] })
    slider.value = '80'
    slider.dispatchEvent(new Event('input', { bubbles: true }))
    await new Promise(requestAnimationFrame)
    document.querySelector<HTMLElement>('button[data-overlay-field="italic"]')!.click()
    await new Promise((resolve) => setTimeout(resolve, 500))
    return seen
  })
  expect(places).toEqual(['25%', '55%'])
})

test('an overlay is moved by mouse from where it is held, but not while it is locked', async () => {
  const { page, slot, send, commands } = desk
  await send('slot.put', { slot: 4, overlay: plate })
  await page.locator('[data-overlay-slot="4"]').click()
  const stage = await page.locator('.overlay-stage-surface').boundingBox()
  if (!stage) throw new Error('There is no stage.')
  const drag = async (from: number, to: number) => {
    const y = stage.y + stage.height / 2
    await page.mouse.move(stage.x + (stage.width * from) / 100, y)
    await page.mouse.down()
    await page.mouse.move(stage.x + (stage.width * to) / 100, y, { steps: 5 })
    await page.mouse.up()
    await commands()
  }
  await drag(60, 80)
  expect((await slot(4))?.x).toBeCloseTo(70, 0)
  await page.locator('[data-overlay-lock]').click()
  await drag(70, 20)
  expect(await slot(4)).toMatchObject({ locked: true, x: expect.closeTo(70, 0) })
  expect([await desk.midi('x', 0), await desk.midi('fontSize', 0.5)]).toEqual([false, true])
  await expect.poll(async () => (await slot(4))?.fontSize).toBe(86)
})

test('what is typed is kept, the field and the place in it too', async () => {
  const { page, slot, send } = desk
  await send('slot.put', { slot: 5, overlay: { kind: 'lower-third', text: 'Имя', subtitle: '' } })
  await page.locator('[data-overlay-slot="5"]').click()
  const name = page.locator('textarea[data-overlay-field="text"]')
  await name.click()
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.type('Андрей Лебедев', { delay: 15 })
  await expect.poll(async () => (await slot(5))?.text).toBe('Андрей Лебедев')
  expect(await name.inputValue()).toBe('Андрей Лебедев')
  expect(await name.evaluate((field) => field === document.activeElement)).toBe(true)
  expect(await page.locator('.overlay-stage .studio-overlay-title').innerText()).toBe('Андрей Лебедев')
  await page.locator('input[data-overlay-field="subtitle"]').fill('ведущий')
  await expect.poll(async () => (await slot(5))?.subtitle).toBe('ведущий')
})

test('a picture scaled up and back in one go has its old size again', async () => {
  const { page, slot, send } = desk
  await send('slot.put', { slot: 6, overlay: { kind: 'image', sourceUrl: picture('#00f'), width: 80, height: 45 } })
  await page.locator('[data-overlay-slot="6"]').click()
  await page.locator('[data-overlay-tab="scale"]').click()
  await page.locator('input[type="number"][data-overlay-field="scale"]').evaluate((field: HTMLInputElement) => {
    for (const value of ['200', '45']) {
      field.value = value
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
  })
  await desk.commands()
  expect(await slot(6)).toMatchObject({ width: 80, height: 45, scale: 100 })
})
