import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeTestDeck } from '#adapters/presentation/test-deck.ts'
import { createPresentationSettingsCommand } from '#contracts/presentation/presentation-command.ts'
import { addAllOf, chooseFile } from './choose-file.ts'
import { BLACK, BLUE, coloursOf, RED } from './colours.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

const GREEN = '0,255,0'
const SLIDES = ['FF0000', '00FF00', '0000FF'].map((colour) => ({ colour }))
/** The office gets a copy of such a deck that it can read, as of most that people bring. */
const GRADIENT = `<p:defaultTextStyle><a:lvl1pPr><a:defRPr><a:gradFill><a:gsLst><a:gs pos="0"><a:srgbClr val="FF0000"/></a:gs></a:gsLst>
  </a:gradFill></a:defRPr></a:lvl1pPr></p:defaultTextStyle>`
/** The office makes such pages a hair higher. */
const GOOGLE_SLIDES = [9_144_000, 5_143_500] as const
const FADE = '<p:transition><p:fade/></p:transition>'

let folder = ''
let studio: Studio
beforeAll(async () => {
  folder = await temporaryFolder()
  const decks = join(folder, 'decks')
  await mkdir(decks)
  await writeTestDeck(join(decks, 'Доклад.pptx'), { slides: SLIDES, style: GRADIENT, size: GOOGLE_SLIDES })
  await writeTestDeck(join(decks, 'Кино.pptx'), { slides: SLIDES.map((slide) => ({ ...slide, extra: FADE })) })
  studio = await startStudio({ folder })
  await addAllOf(studio, decks)
  await card('Кино').getByText('Подготовить', { exact: true }).waitFor()
  await card('Доклад', '.ready').waitFor()
}, 240_000)
afterAll(async () => {
  await studio?.dispose()
  await rm(folder, { recursive: true, force: true })
})

const card = (name: string, state = '') => studio.page.locator(`.media-item${state}:visible`, { hasText: name })
const press = (stage: 'preview' | 'program', action: string) =>
  studio.page.locator(`[data-transport-surface="${stage}"] [data-transport-action="${action}"]`).click()
/** The second one lies at the edge, which was paler. */
const PLACES = [
  [50, 20],
  [100, 20],
] as const
const shows = (stage: 'preview' | 'program', colour: string) =>
  until(async () => (await coloursOf(studio.page, `#${stage}Frame`, PLACES)).every((place) => place === colour), {
    what: `${stage} in ${colour}`,
  })

test('a deck stands on a slide of its own on each stage, and stands there again after the studio was killed', async () => {
  await card('Доклад').locator('.media-preview').click()
  await shows('preview', RED)
  await press('preview', 'next')
  await shows('preview', GREEN)
  await studio.page.locator('#sceneTake').click()
  await shows('program', GREEN)
  await card('Доклад').locator('.media-preview').click()
  await press('preview', 'next')
  await shows('preview', BLUE)

  await studio.page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(folder, 'Вечер'))
  await studio.page.getByRole('heading', { name: 'Вечер' }).waitFor()
  studio.process.kill('SIGKILL')
  await studio.exited
  studio = await startStudio({ folder })
  await studio.page.locator('#recentProjectsBtn').click()
  await studio.page.locator('#recentProjects').getByText('Вечер').click()
  await shows('program', GREEN)
  await shows('preview', BLUE)
  await card('Кино').getByText('Подготовить', { exact: true }).waitFor()
})

test('a deck that plays begins again after its last slide, and leaves the program when it is removed', async () => {
  const { page } = studio
  const materialId = (await card('Доклад').getAttribute('data-material-id')) ?? ''
  const patch = { intervalMs: 1500, loop: true }
  const command = createPresentationSettingsCommand({ commandId: 'faster', createdAt: 'now', materialId, patch })
  await page.evaluate((given) => window.lyrStudio2!.presentationCommands.handle(given), command)
  await press('program', 'play')
  for (const colour of [BLUE, RED, GREEN]) await shows('program', colour)
  await card('Доклад').getByRole('button', { name: 'Убрать' }).click()
  await page.getByRole('button', { name: 'Удалить из проекта' }).click()
  await shows('program', BLACK)
  expect(await card('Доклад').count()).toBe(0)
})
