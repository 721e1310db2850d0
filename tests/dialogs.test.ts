import { mkdir, readFile, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startStudio, type Studio, until, untilClosed } from './studio.ts'

let studio: Studio
beforeAll(async () => void (studio = await startStudio()))
afterAll(() => studio?.dispose())

async function openDialog(button: string): Promise<Page> {
  await studio.page.getByRole('button', { name: button, exact: true }).click()
  return studio.dialog()
}

const leave = (dialog: Page, key: string) => untilClosed(dialog, () => dialog.keyboard.press(key))

async function visit(dialog: Page, folder: string): Promise<void> {
  await dialog.getByLabel('Папка', { exact: true }).fill(folder)
  await dialog.keyboard.press('Enter')
}

test('a project is saved with its ending, replaces a file only when told to, and opens again', async () => {
  const { folder, page } = studio
  const projects = async () => (await readdir(folder)).filter((name) => name.endsWith('.lyrstudio2'))
  await writeFile(join(folder, 'Занято.lyrstudio2'), 'Это чужой файл.')

  const saving = await openDialog('Сохранить проект как')
  // Nobody presses Enter there: what stands in the field counts.
  await saving.getByLabel('Папка', { exact: true }).fill(folder)
  await saving.getByLabel('Имя файла').fill('Занято')
  await saving.keyboard.press('Enter')
  await saving.getByText('Заменить файл?').waitFor()
  await saving.getByRole('dialog').getByRole('button', { name: 'Отмена' }).click()
  expect(await readFile(join(folder, 'Занято.lyrstudio2'), 'utf8')).toBe('Это чужой файл.')
  await saving.getByLabel('Имя файла').fill('Forum')
  await leave(saving, 'Enter')
  await until(async () => (await projects()).includes('Forum.lyrstudio2'))

  await page.getByRole('button', { name: 'Новый проект', exact: true }).click()
  await page.getByRole('heading', { name: 'Новый проект' }).waitFor()
  const opening = await openDialog('Открыть проект')
  await visit(opening, folder)
  await opening.getByRole('option', { name: 'Forum.lyrstudio2' }).waitFor()
  await opening.keyboard.type('for')
  await leave(opening, 'Enter')
  await until(async () => (await page.locator('#projectMeta').textContent())?.includes('Forum.lyrstudio2'))
})

test('while a dialog stands the window under it takes no clicks, and a new folder can be made', async () => {
  const dialog = await openDialog('Открыть проект')
  await studio.page
    .getByRole('button', { name: 'Сохранить проект как' })
    .click({ timeout: 1_000 })
    .catch(() => undefined)
  expect(studio.pages()).toHaveLength(2)
  await leave(dialog, 'Escape')
  const saving = await openDialog('Сохранить проект как')
  await visit(saving, studio.folder)
  await saving.getByRole('button', { name: 'Новая папка' }).click()
  await saving.getByRole('textbox', { name: 'Новая папка' }).fill('Концерт')
  await saving.keyboard.press('Enter')
  await until(async () => (await readdir(studio.folder)).includes('Концерт'))
  await expect.poll(() => saving.getByLabel('Папка', { exact: true }).inputValue()).toBe(join(studio.folder, 'Концерт'))
  await leave(saving, 'Escape')
})

test('recordings go to the folder that was typed, also when nobody pressed Enter there', async () => {
  const { folder, page } = studio
  const lectures = join(folder, 'Лекции')
  await mkdir(lectures)
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=record]').first().click()
  // The second one lies above the folder that the dialog shows.
  for (const place of [lectures, dirname(folder)]) {
    const dialog = await openDialog('Выбрать…')
    await dialog.getByLabel('Папка', { exact: true }).fill(place)
    await untilClosed(dialog, () => dialog.getByRole('button', { name: 'Открыть' }).click())
    await expect.poll(() => page.locator('#recordDirectoryV2').inputValue()).toBe(place)
  }
  await page.locator('#appSettingsBtn').click()
})

test('files are chosen with the keyboard alone', async () => {
  const folder = join(studio.folder, 'Клавиши')
  await mkdir(join(folder, 'Ещё'), { recursive: true })
  // Where a project keeps its copies: seen, but not among all that is chosen at once.
  await mkdir(join(folder, 'Показ.assets'))
  for (const name of ['a.png', 'b.png', 'c.png']) await writeFile(join(folder, name), '')
  await studio.page.getByText('Добавить материал').click()
  const dialog = await studio.dialog()
  await visit(dialog, folder)
  await dialog.getByRole('option', { name: 'c.png' }).waitFor()

  const chosen = () => dialog.getByRole('option', { selected: true }).locator('.one-line').allTextContents()
  const steps: readonly (readonly [key: string, chosen: readonly string[]])[] = [
    ['Control+KeyA', ['Ещё', 'a.png', 'b.png', 'c.png']],
    ['End', ['c.png']],
    ['Shift+ArrowUp', ['b.png', 'c.png']],
    ['a', ['a.png']],
    ['Shift+End', ['a.png', 'b.png', 'c.png']],
    ['Home', ['Ещё']],
  ]
  for (const [key, names] of steps) {
    await dialog.keyboard.press(key)
    expect(await chosen(), key).toEqual(names)
  }
  await dialog.keyboard.press('Enter')
  await dialog.getByText('Здесь нет подходящих файлов.').waitFor()
  await dialog.keyboard.press('Backspace')
  await until(async () => (await chosen())[0] === 'Ещё')
  await leave(dialog, 'Escape')
})
