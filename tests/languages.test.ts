import { afterAll, beforeAll, expect, test } from 'vitest'
import { startStudio, temporaryFolder, type Studio } from './studio.ts'

let folder: string
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  studio = await startStudio({ folder })
})
afterAll(() => studio?.dispose())

const speak = async (code: string) => {
  const { page } = studio
  await page.locator('[data-interface-language]').selectOption(code)
  await page.waitForFunction((wanted) => document.documentElement.lang === wanted, code)
}

/** All that the page says, for the eye and for the ear, but for what changes by itself. */
const everyText = () =>
  studio.page.evaluate(() => {
    const texts: string[] = []
    const names = ['alt', 'aria-description', 'aria-label', 'aria-valuetext', 'data-app-tooltip', 'placeholder', 'title']
    const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
    for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
      const element = node instanceof Element ? node : node.parentElement
      if (element?.closest('script, .system-monitor-mac, .header-health, [data-events-list], [translate="no"]')) continue
      if (node instanceof Text) texts.push(node.data)
      else for (const name of names) texts.push(element?.getAttribute(name) ?? '')
    }
    return texts
  })

test('every text changes with the language, and back to the same texts as before', async () => {
  const { page } = studio
  await page.locator('#appSettingsBtn').click()
  const russian = await everyText()
  await speak('de')
  const german = await everyText()
  const isRussian = (text: string) => /[А-Яа-яЁё]/.test(text)
  const kept = german.filter((text) => isRussian(text) && russian.includes(text))
  expect(kept.length).toBeLessThan(russian.filter(isRussian).length / 50)
  expect(await page.locator('#materialsModeBtn').textContent()).toBe('Materialien')
  await speak('ja')
  await speak('ru')
  // Some texts came only meanwhile.
  const back = new Set(await everyText())
  expect(russian.filter((text) => !back.has(text))).toEqual([])
})

test('the language that was chosen is there at the next start, in the dialogs of the studio, too', async () => {
  await speak('en')
  await studio.dispose()
  studio = await startStudio({ folder })
  const { page } = studio
  expect(await page.evaluate(() => document.documentElement.lang)).toBe('en')
  await page.getByRole('button', { name: 'Open project' }).first().click()
  const dialog = await studio.dialog()
  expect(await dialog.locator('body').textContent()).not.toMatch(/[А-Яа-яЁё]/)
})
