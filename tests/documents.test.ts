import { execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findChromium } from '#platform/browser/chromium.ts'
import { addAllOf } from './choose-file.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { processesOf, startStudio, type Studio, until } from './studio.ts'

const run = promisify(execFile)
const GREEN = '0,255,0'

let studio: Studio
beforeAll(async () => {
  studio = await startStudio()
  const folder = join(studio.folder, 'documents')
  await mkdir(folder)
  const page = (colour: string) => `<div style="background:${colour};height:540px;page-break-after:always">Текст</div>`
  const style = '<style>@page{size:960px 540px;margin:0}body{margin:0}</style>'
  const html = join(studio.folder, 'slides.html')
  await writeFile(html, style + ['rgb(255,0,0)', 'rgb(0,0,255)', 'rgb(0,255,0)'].map(page).join(''))
  const print = ['--headless', '--no-sandbox', '--no-pdf-header-footer', `--print-to-pdf=${join(folder, 'slides.pdf')}`, html]
  await run(findChromium(), print)
  await writeFile(join(folder, 'broken.pdf'), '%PDF-1.7 and nothing more')
  await addAllOf(studio, folder)
})
afterAll(() => studio?.dispose())

const previewShows = (colour: string) =>
  until(async () => (await coloursOf(studio.page, '#previewFrame', [[50, 50]]))[0] === colour, { what: `Preview in ${colour}` })
const next = () => studio.page.locator('.lyr-preview-panel').getByRole('button', { name: 'Следующая страница' }).click()

test('a file that is no document is refused in words', async () => {
  await studio.page.getByText('Файл повреждён или имеет неподдерживаемый формат.').waitFor()
  await until(async () => (await studio.page.locator('.media-item:visible').count()) === 1, { what: 'One card' })
})

test('the pages of a document are turned, also when what draws them is killed', async () => {
  const { page } = studio
  const card = page.locator('.media-item.ready:visible', { hasText: 'slides.pdf' })
  await card.locator('.media-preview').click()
  await previewShows(RED)
  await next()
  await previewShows(BLUE)

  const renderers = (await processesOf(studio.folder)).filter(({ command }) =>
    /pages\/hidden.*--type=renderer|--type=renderer.*pages\/hidden/.test(command),
  )
  expect(renderers.length).toBeGreaterThan(0)
  for (const { id } of renderers) process.kill(id, 'SIGKILL')
  await next()
  await previewShows(GREEN)
  expect(await card.innerText()).toContain('3 / 3')
})
