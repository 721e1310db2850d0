/*
 * Drives the page list and the materials of a running studio as an operator would, by mouse,
 * keyboard and dropped files. Both tests share one studio. The first follows the order of the tabs
 * through each change, and the second takes a file from its drop to its removal from the project.
 */
import { cp, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { startStudio, type Studio, until } from './studio.ts'

let studio: Studio
beforeAll(async () => void (studio = await startStudio()))
afterAll(() => studio?.dispose())

/**
 * The text matches as a part of the tab's name, so a short beginning is enough to find the very
 * long one.
 */
const tab = (name: string) => studio.page.locator('.material-page-tab', { hasText: name })
const names = () => studio.page.locator('.material-page-tab').allTextContents()
/**
 * Compares all names and their order, and asks again until they fit, since a tab may change a
 * little after the key or click.
 */
const becomes = (expected: readonly string[]) =>
  until(async () => JSON.stringify(await names()) === JSON.stringify(expected), { what: `The order ${expected.join(', ')}` })

/**
 * The share says how far down the target tab the mouse is let go. 0.2 puts the dragged tab before
 * the target and 0.8 behind it: with 1, 2, 3, 4, 5, dropping 1 on 4 at 0.8 gives 2, 3, 4, 1, 5.
 */
async function drag(from: string, to: string, share: number): Promise<void> {
  const { mouse } = studio.page
  const [start, end] = [await tab(from).boundingBox(), await tab(to).boundingBox()]
  if (!start || !end) throw new Error('There is no such tab')
  await mouse.move(start.x + 40, start.y + start.height / 2)
  await mouse.down()
  // Several steps make the browser see a movement, not a single jump, before the last move settles
  // the side.
  await mouse.move(end.x + 40, end.y + end.height / 2, { steps: 5 })
  await mouse.move(end.x + 40, end.y + end.height * share)
  await mouse.up()
}

test('pages are added, renamed, reordered, selected and removed by mouse and keyboard', async () => {
  const { page } = studio
  // Markup, quotes, an emoji and 480 more characters have to come back unchanged. The trim removes
  // the space that the last repetition leaves, as the comparison is exact.
  const strange = `Гости <b>"эфир"</b> & 🎬 ${'длинное имя '.repeat(40)}`.trim()
  await becomes([1, 2, 3, 4, 5].map((number) => `Страница ${number}`))
  await page.getByTitle('Добавить страницу материалов').focus()
  // Pressed again without having come up, a key repeats: a held one adds a single page.
  for (const _ of [1, 2, 3]) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await tab('Страница 6').dblclick()
  await page.keyboard.type(strange)
  await page.keyboard.press('Enter')
  await becomes(['Страница 1', 'Страница 2', 'Страница 3', 'Страница 4', 'Страница 5', strange])

  await tab('Страница 2').dblclick()
  await page.keyboard.type('Не это')
  // Escape drops the typed name. The next check of the order proves it, as it still expects the
  // old one.
  await page.keyboard.press('Escape')
  await drag('Гости', 'Страница 1', 0.2)
  await becomes([strange, 'Страница 1', 'Страница 2', 'Страница 3', 'Страница 4', 'Страница 5'])
  await drag('Страница 1', 'Страница 4', 0.8)
  await becomes([strange, 'Страница 2', 'Страница 3', 'Страница 4', 'Страница 1', 'Страница 5'])

  await tab('Страница 3').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Удалить страницу' }).click()
  await page.getByRole('button', { name: 'Удалить', exact: true }).click()
  await becomes([strange, 'Страница 2', 'Страница 4', 'Страница 1', 'Страница 5'])
  await tab('Страница 4').click()
  await until(() => tab('Страница 4').evaluate((element) => element.classList.contains('active')))
})

test('dropped files become cards, bad ones are named, and a card leaves its page or the project', async () => {
  const { page, folder } = studio
  const files = join(folder, 'Съёмка')
  await mkdir(files)
  await cp('assets/morvane-studio-icon-1024.png', join(files, 'Знак <b>&"1".png'))
  await writeFile(join(files, 'нет.txt'), '')
  // A good and a bad file come in one drop: the bad one is reported and must not hold up the
  // other.
  await dropFiles(page, [join(files, 'Знак <b>&"1".png'), join(files, 'нет.txt')])
  const card = page.locator('.media-item', { hasText: 'Знак <b>&"1"' })
  await card.waitFor()
  expect(await page.getByRole('alert').textContent()).toContain('Материал недоступен')

  // The same button asks the question in both places; the answer decides how far the card goes.
  const remove = (answer: string) =>
    card
      .getByTitle('Убрать материал')
      .click()
      .then(() => page.getByRole('button', { name: answer }).click())
  await remove('Убрать со страницы')
  // Hidden here and detached at the end are different results: off its page the card can still be
  // found among all materials, out of the project it is gone from the document.
  await card.waitFor({ state: 'hidden' })
  await page.locator('#materialsModeBtn').click()
  await card.waitFor()
  await remove('Удалить из проекта')
  await card.waitFor({ state: 'detached' })
})
