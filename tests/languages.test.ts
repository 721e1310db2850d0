/*
 * Switches the interface language of a running studio and looks for texts that stayed behind. The
 * tests run in order on one folder: the second starts the studio anew and leaves it in English,
 * and the third goes on from there. Texts are read from the whole document, attributes included,
 * with hidden panes too. The last test also presses its way along ROADS, because many texts come
 * into being only when something opens.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addAllOf } from './choose-file.ts'
import { startStudio, temporaryFolder, until, untilClosed, type Studio } from './studio.ts'

/**
 * Kept apart from the studio, so that a second one can start on the same folder.
 */
let folder: string
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  studio = await startStudio({ folder })
})
afterAll(() => studio?.dispose())

/**
 * Returns once the document carries the new language.
 */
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
      // Leaves out meters, health and events, which change without a change of language, and
      // whatever is marked as not to be translated.
      if (element?.closest('script, .system-monitor-mac, .header-health, [data-events-list], [translate="no"]')) continue
      // Text nodes give their text, elements their attributes; a missing one counts as an empty
      // string.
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
  // Cyrillic texts that read the same in both languages have not been translated, or are names.
  const kept = german.filter((text) => isRussian(text) && russian.includes(text))
  // Allows less than two percent: with 500 Russian texts, at most 9 may stay.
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
  // Finding the button by its English name already shows that the start page is translated.
  await page.getByRole('button', { name: 'Open project' }).first().click()
  const dialog = await studio.dialog()
  expect(await dialog.locator('body').textContent()).not.toMatch(/[А-Яа-яЁё]/)
  await untilClosed(dialog, () => dialog.keyboard.press('Escape'))
})

/** Every "Экран" of the studio's own is a "Display". */
const OWN_NAME = 'Экран 77'

/** Leads through every pane, menu and dialog: what is pressed there, one after another, and at most how many of them. */
const ROADS: readonly (readonly [pressed: string, most?: number, event?: 'contextmenu'])[] = [
  ['#appSettingsBtn'],
  ['#appSettingsPanel [data-app-settings-tab]', 11],
  ['[data-app-settings-tab="audio"]'],
  ['[data-audio-section]', 4],
  ['[data-app-settings-close]'],
  ['#sourcesModeBtn'],
  ['#compositionModeBtn'],
  ['#compositionWorkspacePane button', 12],
  ['#overlayModeBtn'],
  ['[id^="overlayAdd"]', 3],
  ['[data-overlay-slot]', 8],
  ['#showQueueModeBtn'],
  ['#showQueueWorkspacePane button', 20],
  ['#playerModeBtn'],
  ['#musicPlaylistAdd'],
  ['#samplerModeBtn'],
  ['#samplerBank'],
  ['#materialsModeBtn'],
  ['.media-item.ready .media-preview', 3],
  ['[data-material-page-id]', 1, 'contextmenu'],
  ['.media-item.ready [data-material-settings]'],
  ['[data-material-quick-section]'],
  ['[data-settings-tab]', 5],
  ['[data-settings-close]'],
  ['#outputSettingsBtn'],
  ['[data-output-close]'],
  ['[data-sign="sets"]'],
  ['dialog[open] button'],
  ['#clickerBtn'],
  ['dialog[open] button'],
  ['#streamWorkspaceBtn'],
  ['#streamWorkspacePanel .tab', 9],
  ['#streamWorkspaceBtn'],
  ['#direction-physical-1'],
  ['#directionWorkspacePanel .tab', 4],
]

test('no Russian is left on any pane, in any menu or dialog, but for the names that the operator gave', async () => {
  const { page } = studio
  const toggleSettings = () => page.locator('#appSettingsBtn').click()
  // The studio still speaks English from the test before. The materials are added in Russian, so a
  // text that is fixed at that moment would be found after the switch.
  await toggleSettings()
  await speak('ru')
  await toggleSettings()
  const folder = join(studio.folder, 'files')
  mkdirSync(folder)
  const source = ['-f', 'lavfi', '-i', 'testsrc=s=64x36:d=1', '-f', 'lavfi', '-i', 'sine=440:d=1']
  // One call writes two files: the film, and a single frame of it as a picture with the operator's
  // own name.
  execFileSync('ffmpeg', [
    '-loglevel',
    'error',
    ...source,
    join(folder, 'film.mp4'),
    '-frames:v',
    '1',
    join(folder, `${OWN_NAME}.png`),
  ])
  writeFileSync(join(folder, 'broken.pdf'), 'no document')
  await addAllOf(studio, folder)
  // The film and the picture; the broken document never becomes ready, but its error has texts to
  // check as well.
  await until(async () => (await page.locator('.media-item.ready:visible').count()) === 2, { what: 'Two materials' })
  await toggleSettings()
  await speak('en')
  await toggleSettings()

  const { left, missing } = await page.evaluate(
    async ([roads, ownName]) => {
      const names = ['alt', 'aria-description', 'aria-label', 'aria-valuetext', 'placeholder', 'title']
      const found = new Set<string>()
      function look(): void {
        const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
        for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
          const element = node instanceof Element ? node : node.parentElement
          // The journal tells what was said; names and the brand stay as they are.
          if (!element || element.closest('script, [data-events-list], .meter-studio, [translate="no"], [data-own-title]'))
            continue
          const texts = node instanceof Text ? [node.data] : names.map((name) => element.getAttribute(name) ?? '')
          for (const text of texts)
            if (/[А-Яа-яЁё]|Display 77/.test(text.replaceAll(ownName, '')))
              found.add(`${text.trim()} (${element.tagName} ${element.className})`)
        }
      }
      const untrodden: string[] = []
      for (const [selector, most = 1, event = 'click'] of roads) {
        // Only elements that are visible now, so each road relies on what the ones before it have
        // opened.
        const seen = [...document.querySelectorAll<HTMLElement>(selector)].filter(({ offsetWidth }) => offsetWidth > 0)
        // A selector that finds nothing is reported. Otherwise a renamed button would leave its
        // pane unread and the test would still pass.
        if (seen.length === 0) untrodden.push(selector)
        for (const element of seen.slice(0, most)) {
          element.dispatchEvent(new MouseEvent(event, { bubbles: true, cancelable: true }))
          // Gives the pane time to draw. The look follows each press, since the next one may close
          // what has just opened.
          await new Promise((resolve) => setTimeout(resolve, 100))
          look()
        }
      }
      return { left: [...found], missing: untrodden }
    },
    [ROADS, OWN_NAME] as const,
  )
  // Checked first: an empty list of leftovers means little if a road was not walked.
  expect(missing).toEqual([])
  expect(left).toEqual([])
})
