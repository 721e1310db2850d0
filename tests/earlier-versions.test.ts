import { cp, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { writeVersion, WRITTEN_AT } from './fixtures/write-version.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

const FIXTURES = 'tests/fixtures'

// `NEW_VERSION=third-version npx vitest run --project studio tests/earlier-versions.test.ts` keeps the files of today's studio.
const newVersion = process.env['NEW_VERSION']
if (newVersion) await writeVersion(join(FIXTURES, newVersion))
const versions = (await readdir(FIXTURES)).filter((name) => name.endsWith('-version'))

let folder = ''
let studio: Studio
beforeEach(async () => void (folder = await temporaryFolder()))
afterEach(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

const button = (name: string) => studio.page.getByRole('button', { name, exact: true })
const cards = () => studio.page.locator('.media-item.ready:visible')

/** Brings the files of a version to this test's user, as if they had always been his. */
async function moveIn(version: string): Promise<void> {
  await cp(join(FIXTURES, version), folder, { recursive: true })
  for (const name of await readdir(folder, { recursive: true })) {
    if (!/\.(json|lyrstudio2)$/.test(name)) continue
    const text = await readFile(join(folder, name), 'utf8')
    await writeFile(join(folder, name), text.replaceAll(WRITTEN_AT, folder))
  }
}

async function expectShow(): Promise<void> {
  await until(async () => (await cards().count()) === 2, { what: 'The opening' })
  await studio.page.locator('.material-page-tab', { hasText: 'Открытие' }).waitFor()
  await cards().filter({ hasText: 'Прогулка' }).locator('.media-preview').click()
  await studio.page.locator('#previewFrame > [data-pdf-surface-layer=front]').waitFor()
}

test.each(versions)('what the %s left behind is all there: recent list, project, settings, packed set', async (version) => {
  await moveIn(version)
  studio = await startStudio({ folder })
  const { page } = studio
  const settings = JSON.parse(await readFile(join(folder, 'data/lyr-profiles/takeTransitions.v1.json'), 'utf8'))
  expect(await page.locator('#takeEffectKind1').inputValue()).toBe(settings.value.effects[0])

  await page.locator('#recentProjectsBtn').click()
  await page.locator('#recentProjects').getByText('Форум').click()
  await expectShow()

  await button('Новый проект').click()
  await button('Продолжить без сохранения').click()
  await until(async () => (await cards().count()) === 0)
  await button('Сохранить или открыть наборы').click()
  await button('Открыть…').click()
  await chooseFile(studio, join(folder, 'show/Форум.lyrpack'))
  await button('Применить выбранное').click()
  await page.getByText('Выбранные части набора открыты.').waitFor()
  await button('Закрыть').last().click()
  await expectShow()
})

test('a project of the previous generation opens as an unsaved copy, and its file stays as it was', async () => {
  const picture = join(folder, 'Заставка.png')
  await cp('assets/morvane-studio-icon-1024.png', picture)
  const legacy = join(folder, 'Гала.lyrstudio')
  const state = {
    materials: [{ id: 7, type: 'image', path: picture }],
    catalog: { pages: [{ id: 1, name: 'Сцена', materialIds: [7] }] },
  }
  const text = `${JSON.stringify({ format: 'morvane-studio-project', version: '1', title: 'Гала', state }, null, 3)}\r\n`
  await writeFile(legacy, text)
  await mkdir(join(folder, 'new'))

  studio = await startStudio({ folder })
  const { page } = studio
  await button('Открыть проект').click()
  await chooseFile(studio, legacy)
  await page.getByRole('heading', { name: 'Гала' }).waitFor()
  await page.getByText('Проект Студии 1 открыт как копия.').first().waitFor()
  await until(async () => (await cards().count()) === 1, { what: 'The opening' })
  await page.getByText('Проект ещё не сохранён').waitFor()

  await button('Сохранить проект').click()
  await chooseFile(studio, join(folder, 'new/Гала'))
  await until(async () => (await readdir(join(folder, 'new'))).includes('Гала.lyrstudio2'))
  expect(await readFile(legacy, 'utf8')).toBe(text)
  expect((await readdir(folder)).filter((name) => name.startsWith('Гала'))).toEqual(['Гала.lyrstudio'])
})
