import { basename, dirname } from 'node:path'
import { type Studio, untilClosed } from './studio.ts'

/** Answers the studio's file dialog by mouse and keyboard: with a file that is there, or with the place of a new one. */
export async function chooseFile(studio: Studio, path: string): Promise<void> {
  const dialog = await studio.dialog()
  await dialog.getByLabel('Папка', { exact: true }).fill(dirname(path))
  await dialog.keyboard.press('Enter')
  const name = dialog.getByLabel('Имя файла')
  if (await name.isVisible()) await name.fill(basename(path))
  else await dialog.getByRole('option', { name: basename(path) }).click()
  await untilClosed(dialog, () => dialog.locator('#accept').click())
}

/** Adds everything in a folder to the materials, as the operator does. */
export async function addAllOf(studio: Studio, folder: string): Promise<void> {
  await studio.page.getByText('Добавить материал').click()
  const dialog = await studio.dialog()
  await dialog.locator('#folder').fill(folder)
  await dialog.locator('#folder').press('Enter')
  await dialog.locator('#entries .row').first().click()
  await dialog.locator('#entries').press('Shift+End')
  await untilClosed(dialog, () => dialog.locator('#accept').click())
}
