/*
 * Walks through the studio and prints what it finds, for a person to read: there are no
 * expectations, and only a failed step or a wait that runs out ends it with an error. It plays
 * materials from /tmp/groundd_pics3, saves a project and kills the studio. Then it deletes some
 * pictures and opens the project again to show how the missing ones are reported. The folder has
 * to be filled beforehand, and red.png is removed from it in each full run.
 */
import { rm } from 'node:fs/promises'
import { test } from 'vitest'
import { addAllOf, chooseFile } from './choose-file.ts'
import { startStudio, until } from './studio.ts'
const wait = (ms: number) => new Promise((r) => setTimeout(r, ms))
test('try', async () => {
  let studio = await startStudio()
  // The variable is set to a second studio after the kill, so the first is kept here for the end.
  const first = studio
  let { page } = studio
  try {
    await addAllOf(studio, '/tmp/groundd_pics3')
    const cards = () => page.locator('.media-item.ready:visible')
    // Goes on with fewer cards too; the list printed next tells which have come.
    await until(async () => (await cards().count()) >= 4, { limit: 30_000, what: 'import' }).catch(() => {})
    console.log(await page.locator('.media-item').allInnerTexts())
    const press = (name: string) => cards().filter({ hasText: name }).first().locator('.media-preview').click()
    const meta = (s: string) => page.locator(`#${s}Meta`).innerText()
    for (const name of ['short', 'turned']) {
      await press(name); await page.locator('#previewMeta').getByText(name).waitFor()
      await page.locator('#sceneTake').click(); await wait(1500)
      await press(name); await wait(500)
      console.log(name, await meta('program'))
      await page.screenshot({ path: `/tmp/groundd_${name}.png` })
    }
    const lefts = await page.evaluate(async () => {
      const bar = document.querySelector<HTMLElement>('#programProgress')!
      return bar.getBoundingClientRect().width
    })
    await press('show'); await page.locator('#previewMeta').getByText('show').waitFor(); await page.locator('#sceneTake').click(); await page.locator('#programMeta').getByText('show').waitFor()
    // Collects the different widths of the bar, rounded to a tenth of a pixel. A single entry
    // means that it kept its width through all 15 steps.
    const widths = new Set<number>()
    await page.locator('#programProgress').focus()
    for (let i = 0; i < 15; i++) { await page.keyboard.press('ArrowRight'); await wait(120); widths.add(await page.locator('#programProgress').evaluate((b) => Math.round(b.getBoundingClientRect().width * 10) / 10)) }
    console.log('bar widths', lefts, [...widths], await page.locator('.lyr-program-panel .screen-counter').innerText())
    await page.getByRole('button', { name: 'Сохранить проект как' }).click()
    await chooseFile(studio, studio.folder + '/Показ')
    await page.getByRole('heading', { name: 'Показ' }).waitFor({ timeout: 60_000 })
    await wait(1500)
    // Killed without a chance to save or tidy up; its end is awaited before the same folder is
    // opened again.
    studio.process.kill('SIGKILL'); await studio.exited
    await rm('/tmp/groundd_pics3/red.png'); 
    const { execSync } = await import('node:child_process')
    // Removes the copies in the studio's folder as well, and prints which ones there were.
    console.log(execSync(`find ${studio.folder} -name "red*.png" -print -delete; find ${studio.folder} -name "07.png" -print -delete`).toString())
    studio = await startStudio({ folder: studio.folder }); page = studio.page
    await page.locator('#recentProjectsBtn').click()
    await page.locator('#recentProjects').getByText('Показ').click()
    await wait(5000)
    console.log(await page.locator('.media-item').allInnerTexts(), await page.locator('[data-material-error]').evaluateAll((l) => l.map((e) => e.getAttribute('title'))), await page.locator('#projectMeta').getAttribute('title'))
    await page.screenshot({ path: `/tmp/groundd_gone.png` })
    console.log(studio.output().slice(0, 1500))
  } finally { await studio.dispose(); await first.dispose() }
}, 300_000)
