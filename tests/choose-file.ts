import { basename, dirname } from 'node:path'
import { type Studio, until } from './studio.ts'

/** Answers the studio's file dialog by mouse and keyboard: with a file that is there, or with the place of a new one. */
export async function chooseFile(studio: Studio, path: string): Promise<void> {
  const dialog = await studio.dialog()
  await dialog.getByLabel('Папка', { exact: true }).fill(dirname(path))
  await dialog.keyboard.press('Enter')
  const name = dialog.getByLabel('Имя файла')
  if (await name.isVisible()) await name.fill(basename(path))
  else await dialog.getByRole('option', { name: basename(path) }).click()
  await dialog.locator('#accept').click()
  await until(() => dialog.isClosed(), { what: 'The end of the file dialog' })
}
