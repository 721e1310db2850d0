/*
 * Drives a whole studio as an operator would, by clicks, keys, drags and file choices, and
 * compares the cards on the screen with what the project file says. The first test builds pages,
 * saves, closes and starts the studio anew in the same folder; the second damages a saved file and
 * takes its copy back. Both share the folder and the running studio, so the second works in the
 * one that the first has restarted.
 */
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { dropFiles } from './drop-files.ts'
import { chooseFile } from './choose-file.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

let folder = ''
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  studio = await startStudio({ folder })
})
afterAll(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

/**
 * The text may match in part: 'Страница 1' would also find a tab called 'Страница 10'.
 */
const tab = (page: Page, name: string) => page.locator('.material-page-tab', { hasText: name })
/** The names on the cards, in the order in which they are drawn. */
const cards = async (page: Page) => {
  const drawn = await page.locator('.media-item:visible').evaluateAll((all) =>
    all.map((card) => ({
      order: Number(getComputedStyle(card).order),
      name: card.querySelector('.media-title-name')?.textContent,
    })),
  )
  // The style property order can place a card elsewhere than its position in the document, so the
  // names are sorted by it.
  return drawn.sort((a, b) => a.order - b.order).map(({ name }) => name)
}
/**
 * Compares the whole list, so a card too many, one missing or two swapped keep it waiting until it
 * gives up.
 */
const shows = (page: Page, names: readonly string[]) =>
  until(async () => JSON.stringify(await cards(page)) === JSON.stringify(names), { what: `The cards ${names.join(', ')}` })

/**
 * Takes the name without its extension, and returns the path with it: 'Беда' becomes
 * 'Беда.lyrstudio2' in the folder. The heading is awaited because it shows the new name once the
 * project has taken it.
 */
async function saveAs(name: string): Promise<string> {
  await studio.page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(folder, name))
  await studio.page.getByRole('heading', { name }).waitFor()
  return join(folder, `${name}.lyrstudio2`)
}

/** What the file says of its pages, by name. */
async function pagesOf(file: string) {
  const { workspace } = JSON.parse(await readFile(file, 'utf8')) as ProjectDocument
  const names = new Map(workspace.materials.map(({ id, name }) => [id, name]))
  // Pages hold ids alone, so names come from the list of materials. An id without a material gives
  // undefined, which equals no expected name.
  return workspace.catalog.pages.map(({ name, materialIds }) => ({ name, cards: materialIds.map((id) => names.get(id)) }))
}

test('what was built in an evening is there the next morning, one click away', async () => {
  // Not a constant, because the second studio brings a page of its own.
  let { page } = studio
  const pictures = ['1.png', '2.png', '3.png'].map((name) => join(folder, 'in', name))
  await mkdir(join(folder, 'in'))
  for (const picture of pictures) await cp('assets/morvane-studio-icon-1024.png', picture)

  await page.getByTitle('Добавить страницу материалов').click()
  await tab(page, 'Страница 6').dblclick()
  await page.keyboard.type('Гости')
  await page.keyboard.press('Enter')
  await dropFiles(page, pictures)
  await shows(page, ['1.png', '2.png', '3.png'])
  const card = (name: string) => page.locator('.media-item:visible', { hasText: name })
  const onPicture = { sourcePosition: { x: 40, y: 40 } }
  // Dropped on the first card, the third one takes its place and pushes the others back.
  await card('3.png').dragTo(card('1.png'), onPicture)
  await shows(page, ['3.png', '1.png', '2.png'])
  await card('1.png').dragTo(tab(page, 'Страница 2'), onPicture)
  await shows(page, ['3.png', '2.png'])

  const file = await saveAs('Вечер')
  // Renamed after the save, so the project has a change that is not yet in the file. The tab that
  // is awaited after the restart shows that closing saved it.
  await tab(page, 'Страница 1').dblclick()
  await page.keyboard.type('Открытие')
  await page.keyboard.press('Enter')
  studio.process.kill('SIGINT')
  await page.getByRole('button', { name: 'Сохранить и закрыть' }).click()
  expect(await studio.exited).toBe(0)

  // Goes into the shared variable, so that the cleanup disposes of this studio and not of the one
  // that has exited.
  studio = await startStudio({ folder })
  page = studio.page
  await page.locator('#recentProjectsBtn').click()
  await page.locator('#recentProjects').getByText('Вечер').click()
  await tab(page, 'Открытие').waitFor()
  const pages = await pagesOf(file)
  // Pages without cards are left out here. That 1.png stands on one page alone shows that the drag
  // moved it and did not copy it.
  expect(pages.filter((one) => one.cards.length > 0)).toEqual([
    { name: 'Страница 2', cards: ['1.png'] },
    { name: 'Гости', cards: ['3.png', '2.png'] },
  ])
  expect(await page.locator('.material-page-tab').allTextContents()).toEqual(pages.map(({ name }) => name))
  // Empty pages are visited as well, and have to show no card.
  for (const { name, cards: names } of pages) {
    await tab(page, name).click()
    await shows(page, names.map(String))
  }
})

test('a damaged project is told, and gives way to the copy of the save before', async () => {
  const { page } = studio
  const file = await saveAs('Беда')
  const revision = () => page.locator('#projectMeta').textContent()
  const before = await revision()
  // Exact, since this name is also the beginning of 'Сохранить проект как'. It is the second save,
  // which leaves an earlier one to go back to.
  await page.getByRole('button', { name: 'Сохранить проект', exact: true }).click()
  // The line about the project changes with the save; damaging the file earlier could be undone by
  // a save still under way.
  await until(async () => (await revision()) !== before)
  await writeFile(file, 'сломано')
  await page.locator('#recentProjectsBtn').click()
  await page.locator('#recentProjects').getByText('Беда').click()
  await page.getByText('Файл проекта повреждён.').last().waitFor()
  await page.getByRole('button', { name: 'Вернуть копию' }).click()
  // The damaged text does not begin with a brace, but the JSON of a project does.
  await until(async () => (await readFile(file, 'utf8')).startsWith('{'))
  await page.getByText('Готово').waitFor()
})
