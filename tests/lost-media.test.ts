import { execFile, spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { mountSilentShare } from '#adapters/files/test-silent-share.ts'
import { addAllOf, chooseFile } from './choose-file.ts'
import { coloursOf } from './colours.ts'
import { startStudio, type Studio, until } from './studio.ts'

const run = promisify(execFile)
const paint = (path: string, colour: string, ...args: readonly string[]) =>
  run('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `color=${colour}:s=640x360:r=25:d=20`, ...args, path])

let studio: Studio
let stick: string
beforeAll(async () => {
  studio = await startStudio()
  stick = join(studio.folder, 'stick')
  const disk = join(studio.folder, 'disk')
  await mkdir(join(stick, 'photos'), { recursive: true })
  await mkdir(disk)
  await paint(join(stick, 'red.png'), 'red', '-frames:v', '1')
  await paint(join(stick, 'photos/1.png'), 'cyan', '-frames:v', '1')
  await paint(join(stick, 'film.mp4'), 'blue', '-pix_fmt', 'yuv420p')
  await paint(join(disk, 'white.png'), 'white', '-frames:v', '1')
  for (const folder of [stick, disk]) await addAllOf(studio, folder)
  await until(async () => (await studio.page.locator('.media-item.ready:visible').count()) === 4, { what: 'The import' })
}, 180_000)
afterAll(() => studio?.dispose())

const press = (name: string) => studio.page.locator('.media-item:visible', { hasText: name }).locator('.media-preview').click()

/** Films don't keep a colour to the last bit. */
const shows = (stage: 'preview' | 'program', colour: string) =>
  expect
    .poll(async () => {
      const [seen = ''] = await coloursOf(studio.page, `#${stage}Frame`, [[50, 50]])
      return seen.split(',').map((part) => Math.round(Number(part) / 255))
    })
    .toEqual(Array.from(colour, Number))

async function take(name: string, colour: string): Promise<void> {
  await press(name)
  await shows('preview', colour)
  await studio.page.locator('#sceneTake').click()
  await shows('program', colour)
}

test('while a share is silent its pictures stay on the stages, and everything else can be taken and saved', async ({ skip }) => {
  await take('red.png', '100')
  await press('film.mp4')
  await shows('preview', '001')
  const server = mountSilentShare(stick)
  if (server === undefined) return skip()
  try {
    await studio.page.locator('#sceneTake').click()
    await shows('program', '001')
    await shows('preview', '100')
    for (const name of ['photos', 'red.png', 'film.mp4', 'photos']) await press(name)
    await take('white.png', '111')
    await studio.page.getByRole('button', { name: 'Сохранить проект как' }).click()
    await chooseFile(studio, join(studio.folder, 'Вечер'))
    await studio.page.getByRole('heading', { name: 'Вечер' }).waitFor()
    await studio.page.getByText('Недоступные файлы не скопированы').first().waitFor()
  } finally {
    closeSync(server)
    spawnSync('umount', ['-l', stick])
  }
})

test('after a save a stick may be pulled: its media come from the copies beside the project', async () => {
  const { page } = studio
  const revision = () => page.locator('#projectMeta').textContent()
  await page.getByRole('button', { name: 'Сохранить проект как' }).click()
  await chooseFile(studio, join(studio.folder, 'Утро'))
  await page.getByRole('heading', { name: 'Утро' }).waitFor()
  expect(await revision()).not.toContain('Недоступные')
  await rm(stick, { recursive: true })
  await take('red.png', '100')
  await take('photos', '011')
  await take('film.mp4', '001')
})
