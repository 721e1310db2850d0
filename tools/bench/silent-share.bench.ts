import { execFileSync, spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { mountSilentShare } from '#adapters/files/test-silent-share.ts'
import { addAllOf, chooseFile } from '../../tests/choose-file.ts'
import { coloursOf } from '../../tests/colours.ts'
import { startStudio, until } from '../../tests/studio.ts'

const COLOURS = { red: '255,0,0', lime: '0,255,0', blue: '0,0,255', white: '255,255,255' }
type Colour = keyof typeof COLOURS

/** What the operator waits for while a share is silent whose pictures stand on Program, on Preview and in the catalogue. */
export const rows = async () => {
  const studio = await startStudio()
  const { page, folder } = studio
  const [share, disk] = [join(folder, 'share'), join(folder, 'disk')]

  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const choose = (colour: Colour) => page.locator('.media-item:visible', { hasText: colour }).locator('.media-preview').click()
  const take = () => page.locator('#sceneTake').click()
  const shows = (stage: string, colour: Colour) =>
    until(async () => (await coloursOf(page, `#${stage}Frame`, [[50, 50]]))[0]?.startsWith(COLOURS[colour]))
  const cards = (count: number) => until(async () => (await page.locator('.media-item.ready:visible').count()) === count)
  const isOpen = (title: string) => page.getByRole('heading', { name: title }).waitFor()

  async function add(place: string, ...colours: readonly Colour[]): Promise<void> {
    await mkdir(place)
    for (const colour of colours) {
      const picture = ['-f', 'lavfi', '-i', `color=${colour}:s=1920x1080`, '-frames:v', '1']
      execFileSync('ffmpeg', ['-v', 'error', ...picture, join(place, `${colour}.png`)])
    }
    await addAllOf(studio, place)
  }

  async function saveAs(name: string): Promise<void> {
    await press('Сохранить проект как')
    await chooseFile(studio, join(folder, name))
    await isOpen(name)
  }

  async function open(name: string): Promise<void> {
    await page.locator('#recentProjectsBtn').click()
    await page.locator('#recentProjects').getByText(name).click()
    await isOpen(name)
  }

  async function time(name: string, work: () => Promise<unknown>) {
    const start = performance.now()
    await work()
    return { name, value: performance.now() - start, unit: 'ms', goal: '< 2000' }
  }

  let server: number | undefined
  try {
    await add(disk, 'white')
    await cards(1)
    await saveAs('Утро')
    await saveAs('Вечер')
    await add(share, 'red', 'lime', 'blue')
    await cards(4)
    await choose('red')
    await shows('preview', 'red')
    await take()
    await shows('program', 'red')
    await choose('lime')
    await shows('preview', 'lime')
    server = mountSilentShare(share)
    if (server === undefined) return []
    const results = [
      await time('while a share is silent: another picture on Preview', async () => {
        await choose('white')
        await shows('preview', 'white')
      }),
      await time('  its TAKE', async () => {
        await take()
        await shows('program', 'white')
      }),
      await time('  saving', async () => {
        await press('Сохранить проект')
        await page.getByText('Недоступные файлы не скопированы').first().waitFor()
      }),
      await time('  opening another project', () => open('Утро')),
      await time('  opening the one with media on the share', () => open('Вечер')),
    ]
    const closing = await time('  closing', async () => {
      studio.process.kill('SIGTERM')
      await studio.exited
    })
    return [...results, closing]
  } finally {
    if (server !== undefined) closeSync(server)
    spawnSync('umount', ['-l', share])
    await studio.dispose()
  }
}
