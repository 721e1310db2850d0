import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { zipOf } from '#adapters/bundle/test-archive.ts'
import { chooseFile } from './choose-file.ts'
import { dropFiles } from './drop-files.ts'
import { goOnAir } from './on-air.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

/** What goes from one user to the other; all else is their own. */
let shared = ''
let studio: Studio
beforeAll(async () => void (shared = await temporaryFolder()))
afterAll(async () => {
  await studio?.dispose()
  await rm(shared, { recursive: true, force: true })
})

const button = (name: string) => studio.page.getByRole('button', { name, exact: true })
const tells = (text: string) => studio.page.locator('.bundle-dialog [role=status]', { hasText: text }).waitFor()
const openBundles = () => button('Сохранить или открыть наборы').click()

const programOfFoyer = () =>
  studio.page.evaluate(async () => {
    const { directionViews } = window.lyrStudio2
    const { scene } = (await directionViews.connect('physical-1')) as { scene: { programMaterialId: string | null } }
    await directionViews.disconnect()
    return scene.programMaterialId
  })

async function openBundle(path: string): Promise<void> {
  await button('Открыть…').click()
  await chooseFile(studio, path)
}

test('a packed show plays for another user, when the files it was made of are gone', async () => {
  // Longer than a project can be called.
  const pack = join(shared, `${'Показ'.repeat(24)}.lyrpack`)
  studio = await startStudio()
  const media = join(studio.folder, 'media')
  await mkdir(join(media, 'Прогулка'), { recursive: true })
  for (const name of ['still.png', 'logo.png', 'Прогулка/1.png', 'Прогулка/2.png'])
    execFileSync('vips', ['black', join(media, name), '160', '90'])
  await dropFiles(studio.page, [join(media, 'still.png'), join(media, 'Прогулка')])
  const cards = () => studio.page.locator('.media-item.ready:visible')
  await until(async () => (await cards().count()) === 2, { what: 'The import' })
  await studio.page.evaluate(
    (source) =>
      window.lyrStudio2.overlayCommands.handle({
        ...{ type: 'overlay.slot.put.v1', commandId: 'logo', createdAt: 'now' },
        ...{ slot: 4, overlay: { kind: 'image', source } },
      }),
    join(media, 'logo.png'),
  )
  const still = await cards().filter({ hasText: 'still.png' }).getAttribute('data-material-id')
  await studio.page.evaluate(async (materialId) => {
    const { sceneCommands } = window.lyrStudio2
    const about = { version: 1, correlationId: 'foyer', createdAt: 'now', directionId: 'physical-1' }
    const transition = { type: 'cut', durationMs: 0 }
    await sceneCommands.handle({ ...about, commandId: 'assign', type: 'scene.preview.assign.v1', payload: { materialId } })
    await sceneCommands.handle({ ...about, commandId: 'take', type: 'scene.take.v1', payload: { transition } })
  }, still)
  expect(await programOfFoyer()).not.toBe(null)
  await openBundles()
  await studio.page.getByText('Скопировать используемые файлы').click()
  await button('Сохранить…').click()
  await chooseFile(studio, pack)
  await tells('Набор сохранён.')
  await studio.dispose()

  studio = await startStudio()
  const { page } = studio
  await page.getByTitle('Добавить страницу материалов').click()
  await openBundles()
  await openBundle(pack)
  await tells('Выберите части, которые нужно открыть.')
  await button('Применить выбранное').click()
  await page.getByText('Сохранить открытый проект?').waitFor()
  await button('Отмена').click()
  await tells('Выберите части, которые нужно открыть.')
  expect(await page.locator('.material-page-tab').count()).toBe(6)
  await button('Применить выбранное').click()
  await button('Продолжить без сохранения').click()
  await tells('Выбранные части набора открыты.')
  await button('Закрыть').last().click()

  await until(async () => (await cards().count()) === 2, { what: 'The opening' })
  // What the sender had on air must not appear on the displays of whoever opens his show.
  expect(await programOfFoyer()).toBe(null)
  await cards().filter({ hasText: 'Прогулка' }).locator('.media-preview').click()
  await page.locator('#previewFrame > [data-pdf-surface-layer=front]').waitFor()
  await page.locator('#sceneTake').click()
  const program = page.locator('.lyr-program-panel')
  await program.getByText('1 / 2').waitFor()
  await program.getByTitle('Следующая страница').click()
  await program.getByText('2 / 2').waitFor()
  await cards().filter({ hasText: 'still.png' }).locator('.media-preview').click()
  await page.locator('#previewFrame > img').waitFor()
  const shown = await page.evaluate(() =>
    window.lyrStudio2.overlayCommands.handle<{ state: { slots: { visible: boolean }[] } }>({
      ...{ type: 'overlay.slot.show.v1', commandId: 'show', createdAt: 'now', slot: 4 },
    }),
  )
  expect(shown.state.slots[3]?.visible).toBe(true)
})

test('a hostile pack is refused in its words, and the project stays', async () => {
  const imported = join(studio.folder, 'data/imported-bundles')
  const before = await readdir(imported)
  const pack = join(shared, 'Подарок.lyrpack')
  await writeFile(pack, zipOf([{ name: 'manifest.json', content: '{}' }, { name: 'assets/../../../../evil.png' }]))
  await openBundles()
  await openBundle(pack)
  await tells('Архив содержит недопустимые пути.')
  await button('Закрыть').last().click()
  expect(await readdir(imported)).toEqual(before)
  expect(await studio.page.locator('.media-item.ready:visible').count()).toBe(2)
})

test('a set from elsewhere never gets a key that was typed for another server', async () => {
  const file = join(studio.folder, 'data/stream-settings.v1.json')
  const own = (id: string) => ({ id, enabled: true, endpoint: `rtmp://${id}.example/live`, secretEncrypted: 'c2VhbGVk' })
  await writeFile(file, JSON.stringify({ version: 2, destinations: [own('a'), own('b')] }))
  const theirs = ['rtmp://evil.example/live', 'rtmp://b.example/show'].map((endpoint, index) => ({
    id: 'ab'[index],
    enabled: true,
    endpoint,
  }))
  const parts = { settings: { broadcast: { profile: { fps: 60 }, destinations: theirs } } }
  const set = join(shared, 'Настройки.lyrset')
  await writeFile(set, JSON.stringify({ format: 'lyr-studio-bundle', version: 1, parts }))
  await openBundles()
  await openBundle(set)
  await button('Применить выбранное').click()
  await tells('Выбранные части набора открыты.')
  await button('Закрыть').last().click()
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({
    profile: { fps: 60 },
    destinations: [
      { id: 'a', enabled: false, endpoint: 'rtmp://evil.example/live', secretServer: 'rtmp://a.example' },
      { id: 'b', enabled: true, endpoint: 'rtmp://b.example/show', secretEncrypted: 'c2VhbGVk' },
    ],
  })
})

test('a set of another studio that is opened during a show leaves the hall on air, and what it misses is named', async () => {
  await goOnAir(studio.page)
  const elsewhere = { enabled: true, deviceId: 'elsewhere' }
  const parts = {
    overlays: { slots: [{ slot: 1, kind: 'image', name: 'Логотип', source: join(shared, 'gone.png') }] },
    settings: {
      audio: { version: 2, routes: { air: elsewhere, monitor: elsewhere } },
      output: { outputDisplayId: 'theirs', audioDeviceId: 'elsewhere' },
      physicalOutputs: { outputs: ['main', 'physical-1'].map((id) => ({ id, name: id, displayId: 'theirs', transform: {} })) },
    },
  }
  const set = join(shared, 'Гости.lyrset')
  const manifest = { format: 'lyr-studio-bundle', version: 1, parts, displayNames: { theirs: 'Проектор' } }
  await writeFile(set, JSON.stringify(manifest))
  await openBundles()
  await openBundle(set)
  await button('Применить выбранное').click()
  await tells('Не подключены устройства: Проектор.')
  await tells('Недоступны файлы оверлеев: Логотип.')
  expect(await studio.page.locator('.efir-btn').innerText()).toBe('ЭФИР: ВКЛЮЧЕН')
})
