import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { connectX } from '#platform/x11/x-connection.ts'
import { createXProperties } from '#platform/x11/x-properties.ts'
import { openDisplayEye } from './display-eye.ts'
import { listeningAddresses } from './listening-addresses.ts'
import { startScreen, type Screen } from './screen.ts'
import {
  type FoundProcess,
  processesOf,
  runStudio,
  startStudio,
  type Studio,
  temporaryFolder,
  until,
  untilClosed,
} from './studio.ts'

/** The operator's. Not what a browser started: that repeats its switches. */
const BROWSER = /^(?!sh |.* --type=).*pages.operator .*--remote-debugging-pipe /

const findBrowsers = async (folder: string): Promise<readonly FoundProcess[]> =>
  (await processesOf(folder)).filter(({ command }) => BROWSER.test(command))

/** What a run keeps outside its user data: sockets, and pictures in shared memory. */
async function filesOfRun(folder: string): Promise<readonly string[]> {
  const pictures = await readlink(join(folder, 'data/pages/operator/Default/File System'))
  return [...(await readdir(join(folder, 't'))), ...(existsSync(pictures) ? [pictures] : [])]
}

/** Not any text: the new page's name also shows as the tip under the pointer. */
const tab = (page: Page, name: string) => page.locator('.material-page-tab', { hasText: name })

const browserOf = (folder: string) => until(async () => (await findBrowsers(folder))[0])

describe('the end of a studio', () => {
  let folder = ''
  beforeAll(async () => void (folder = await temporaryFolder()))
  afterAll(() => rm(folder, { recursive: true, force: true }))

  test.each<[string, (studio: Studio) => unknown]>([
    ['is killed', ({ process }) => process.kill('SIGKILL')],
    [
      'loses its browser twice',
      async () => {
        const first = await browserOf(folder)
        process.kill(first.id, 'SIGKILL')
        const second = await until(async () => (await findBrowsers(folder)).find(({ id }) => id !== first.id))
        process.kill(second.id, 'SIGKILL')
      },
    ],
    [
      'is asked to quit',
      async ({ process, page }) => {
        process.kill('SIGINT')
        await page.getByRole('button', { name: 'Закрыть без сохранения' }).click()
      },
    ],
    [
      'has lost its terminal and its session ends',
      async ({ process, page }) => {
        for (const stream of [process.stdout, process.stderr]) stream?.destroy()
        // The studio repeats it where nobody listens any more.
        await page.evaluate(() => console.error('[LYR2 TRIAL]'))
        process.kill('SIGTERM')
      },
    ],
  ])('ends everything it started when it %s, leaves no files, and the next one opens', async (_, end) => {
    const studio = await startStudio({ folder })
    expect(await studio.page.evaluate(() => crossOriginIsolated)).toBe(true)
    expect((await filesOfRun(folder)).length).toBeGreaterThan(1)
    await end(studio)
    await studio.exited
    await until(async () => (await processesOf(folder)).length === 0, { what: 'The end of all processes' })
    expect(await filesOfRun(folder)).toEqual([])
  })
})

test('a session that ends is held up by no question, and the next one brings the unsaved work back', async () => {
  const folder = await temporaryFolder()
  const first = await startStudio({ folder })
  await first.page.getByRole('button', { name: 'Добавить страницу' }).click()
  const newPage = ({ page }: Studio) => tab(page, 'Страница 6')
  await newPage(first).waitFor()
  // Some sessions send both at once and mean one end.
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) first.process.kill(signal)
  expect(await first.exited).toBe(0)
  // What it tells of its decoders is no complaint, nor are pages that a busy machine has not opened by then.
  const expected = /VIDEO POOL READY|START_TIMEOUT|Композитор закрыт/
  const complaints = first.output().split(/^(?=\[LYR2)/m)
  expect(complaints.filter((text) => text && !expected.test(text))).toEqual([])

  const second = await startStudio({ folder })
  await newPage(second).waitFor()
  await second.page.getByText('Несохранённое возвращено.').first().waitFor()
  second.process.kill('SIGINT')
  await second.page.getByRole('button', { name: 'Закрыть без сохранения' }).click()
  await second.exited

  const third = await startStudio({ folder })
  await tab(third.page, 'Страница 5').waitFor()
  expect(await newPage(third).count()).toBe(0)
  await third.dispose()
  await rm(folder, { recursive: true, force: true })
})

test('a studio that was killed brings back what was done until some seconds before', async () => {
  const folder = await temporaryFolder()
  const first = await startStudio({ folder })
  await first.page.getByRole('button', { name: 'Добавить страницу' }).click()
  await until(async () => (await readdir(join(folder, 'data'))).includes('unsaved-work.json'))
  first.process.kill('SIGKILL')
  await first.exited
  const second = await startStudio({ folder })
  await tab(second.page, 'Страница 6').waitFor()
  await second.dispose()
  await rm(folder, { recursive: true, force: true })
})

test('a mistake nobody caught is told and ends nothing', async () => {
  const mistakes = `process.on('SIGUSR2', () => { Promise.reject(new Error('left alone')); throw new Error('thrown') })`
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(mistakes)}`
  const studio = await startStudio({ environment: { NODE_OPTIONS } })
  studio.process.kill('SIGUSR2')
  await until(() => ['left alone', 'thrown'].every((text) => studio.output().includes(text)))
  await studio.page.getByRole('button', { name: 'Добавить страницу' }).click()
  await tab(studio.page, 'Страница 6').waitFor()
  await studio.dispose()
})

test('hears nobody but this machine, and no debugger unless it was asked to', async () => {
  const studio = await runStudio()
  const browser = await browserOf(studio.folder)
  await until(async () => (await processesOf(studio.folder)).some(({ command }) => command.includes('--type=renderer')))
  // For a moment it has a socket of its own, with which it looks whether there is a network.
  await vi.waitFor(async () => expect(await listeningAddresses([browser.id])).toEqual([]))
  const own = await listeningAddresses([studio.process.pid!])
  expect(own).toEqual([expect.stringMatching(/^tcp 0100007F:/)])
  studio.process.kill()
  await studio.exited
  await rm(studio.folder, { recursive: true, force: true })
})

describe('a studio that cannot start says why in one sentence', () => {
  test.each<[string, (folder: string) => Promise<readonly string[]>, RegExp]>([
    [
      'a data folder that cannot be written',
      async (folder) => {
        await writeFile(join(folder, 'file'), '')
        return [`--user-data=${join(folder, 'file/data')}`]
      },
      /data can't be written: .*file\/data/,
    ],
    [
      'an occupied debugging port',
      async () => {
        const occupant = createServer().unref()
        await new Promise<void>((resolve) => occupant.listen(0, '127.0.0.1', resolve))
        const address = occupant.address()
        return [`--remote-debugging-port=${typeof address === 'object' ? address?.port : ''}`]
      },
      /debugging port \d+ can't be used/,
    ],
  ])('%s', async (_, prepare, sentence) => {
    const folder = await temporaryFolder()
    const studio = await runStudio({ folder, args: await prepare(folder) })
    expect(await studio.exited).toBe(1)
    expect(studio.output()).toMatch(sentence)
    expect(studio.output()).not.toMatch(/^\s+at /m)
    await rm(folder, { recursive: true, force: true })
  })
})

test.each([
  ['browser', BROWSER],
  ['page process', /--type=renderer (?!--top-chrome)/],
])('a %s that was killed comes back with the project', async (_, command) => {
  const studio = await startStudio()
  await studio.page.getByRole('button', { name: 'Добавить страницу' }).click()
  await tab(studio.page, 'Страница 6').waitFor()
  await studio.page.evaluate(() => Reflect.set(window, 'lost', true))
  const victims = (await processesOf(studio.folder)).filter((one) => command.test(one.command))
  expect(victims).not.toEqual([])
  for (const { id } of victims) process.kill(id, 'SIGKILL')
  const page = await studio.reconnect()
  await until(() => page.evaluate(() => !Reflect.has(window, 'lost')).catch(() => false), { what: 'The return of the page' })
  await tab(page, 'Страница 6').waitFor()
  await page.getByRole('button', { name: 'Добавить страницу' }).click()
  await tab(page, 'Страница 7').waitFor()
  expect(studio.process.exitCode).toBe(null)
  await studio.dispose()
})

test.each([
  ['browser', BROWSER],
  ['page process', /--type=renderer .*pages.operator /],
])('a %s that is killed while the studio starts does not end it', async (_, command) => {
  const folder = await temporaryFolder()
  const starting = startStudio({ folder })
  const victim = await until(async () => (await processesOf(folder)).find((one) => command.test(one.command)))
  process.kill(victim.id, 'SIGKILL')
  const studio = await starting
  // On a busy machine the page had started already.
  const page = await studio.reconnect()
  await page.getByRole('button', { name: 'Добавить страницу' }).click()
  await tab(page, 'Страница 6').waitFor()
  await studio.dispose()
  await rm(folder, { recursive: true, force: true })
})

describe('on a screen', () => {
  let screen: Screen
  let studio: Studio
  let folder: string
  const profile = () => join(folder, 'data/pages/operator/Default')
  beforeAll(async () => {
    screen = await startScreen()
    folder = await temporaryFolder()
    // Of a browser that still offered to keep passwords.
    await mkdir(profile(), { recursive: true })
    await writeFile(join(profile(), 'Login Data'), 'rtmp://server of-the-stream')
    await writeFile(join(profile(), 'Preferences'), '{"media":{"device_id_salt":"salt"},"translate":{"enabled":true}}')
    studio = await startStudio({ display: screen.display, folder })
  })
  afterAll(async () => {
    await studio?.dispose()
    await screen?.dispose()
    await rm(folder, { recursive: true, force: true })
  })

  test('the browser keeps no passwords, gives up those that it had, and leaves the names of devices', async () => {
    expect(await readFile(join(profile(), 'Login Data'), 'utf8').catch(() => '')).not.toContain('of-the-stream')
    const preferences: unknown = JSON.parse(await readFile(join(profile(), 'Preferences'), 'utf8'))
    expect(preferences).toMatchObject({
      credentials_enable_service: false,
      media: { device_id_salt: 'salt' },
      translate: { enabled: false },
    })
  })

  test("a desktop knows the studio's name and sign by the class of its window", async () => {
    const write = "import('./tools/desktop-entry.mjs').then(({ writeDesktopEntry }) => writeDesktopEntry())"
    execFileSync(process.execPath, ['-e', write], { env: { ...process.env, XDG_DATA_HOME: folder } })
    const entry = await readFile(join(folder, 'applications/lyr-studio.desktop'), 'utf8')
    const field = (name: string) => new RegExp(`^${name}=(.*)$`, 'm').exec(entry)?.[1] ?? ''
    expect(existsSync(field('Icon'))).toBe(true)
    expect(await screen.tool('search', '--class', `^${field('StartupWMClass')}$`)).toContain(await screen.tool('getactivewindow'))
  })

  test("a dialog has the sign of the studio's window, not that of the browser", async () => {
    const x = await connectX(screen.display)
    const signOf = (window: string) => createXProperties(x).readNumbers(Number(window), '_NET_WM_ICON')
    const own = await screen.tool('getactivewindow')
    await studio.page.getByRole('button', { name: 'Открыть проект', exact: true }).click()
    const dialog = await studio.dialog()
    const opened = await until(async () => (await screen.tool('getactivewindow')).replace(own, ''))
    await expect.poll(() => signOf(opened)).toEqual(await signOf(own))
    await untilClosed(dialog, () => dialog.keyboard.press('Escape'))
    // The keyboard goes back to the studio.
    await expect.poll(() => screen.tool('getactivewindow').catch(() => '')).toBe(own)
    x.close()
  })

  test('every way out asks first, and a refusal leaves the page as it was', async () => {
    const { page } = studio
    await page.evaluate(() => Reflect.set(window, 'untouched', true))
    const question = page.getByText('Закрыть ЛИР Студию?')
    for (const key of ['ctrl+w', 'alt+F4']) {
      await screen.tool('key', key)
      await question.waitFor({ state: 'visible' })
      await page.getByRole('button', { name: 'Отмена' }).click()
      await question.waitFor({ state: 'hidden' })
    }
    expect(await page.evaluate(() => Reflect.get(window, 'untouched'))).toBe(true)
  })

  test('reloading keys do nothing', async () => {
    const { page } = studio
    await page.evaluate(() => Reflect.set(window, 'untouched', true))
    for (const key of ['F5', 'ctrl+F5', 'ctrl+r', 'ctrl+shift+r', 'XF86Reload']) await screen.tool('key', key)
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(await page.evaluate(() => Reflect.get(window, 'untouched'))).toBe(true)
    expect(await page.getByText('Закрыть ЛИР Студию?').isVisible()).toBe(false)
  })

  test('the close button of a frozen window brings the question to the operator', async () => {
    const { page } = studio
    const hasBegun = page.waitForEvent('console')
    // Until it gets a cookie.
    const frozen = page.evaluate(() => {
      console.log('Frozen')
      while (!document.cookie.includes('thaw'));
    })
    await hasBegun
    await screen.tool('key', 'alt+F4')
    const dialog = await studio.dialog()
    await dialog.getByText('Окно Студии не отвечает.').waitFor()
    await untilClosed(dialog, () => dialog.getByRole('button', { name: 'Отмена' }).click())
    await page.context().addCookies([{ name: 'thaw', value: '1', url: page.url() }])
    await frozen
    await page.getByText('Закрыть ЛИР Студию?').waitFor()
    await page.getByRole('button', { name: 'Отмена' }).click()
  })

  test("the studio's name offers full screen as long as the pointer rests on it, and gives it", async () => {
    const { page } = studio
    const window = await screen.tool('getactivewindow')
    const hint = page.locator('.app-titlebar-expand')
    const { x, y } = (await page.locator('.app-titlebar-logo').boundingBox())!
    const pointAtName = () => screen.tool('mousemove', '--window', window, String(x + 5), String(y + 5))
    await pointAtName()
    await hint.waitFor({ state: 'visible' })
    await page.waitForTimeout(200)
    expect(await hint.isVisible()).toBe(true)
    const heights = () => page.evaluate(() => [innerHeight, globalThis.screen.height])
    for (const full of [true, false]) {
      await pointAtName()
      await screen.tool('click', '1')
      await until(async () => (await heights()).every((height, _, [own]) => height === own) === full)
    }
    await screen.tool('mousemove', '--window', window, '400', '400')
    await hint.waitFor({ state: 'hidden' })
  })

  test('a second launch ends at once and raises the first', async () => {
    const window = await screen.tool('getactivewindow')
    await screen.tool('windowminimize', '--sync', window)
    const files = await filesOfRun(studio.folder)
    const second = await runStudio({ folder: studio.folder, display: screen.display })
    expect(await second.exited).toBe(0)
    expect(await until(() => screen.tool('getactivewindow').catch(() => ''))).toBe(window)
    expect(await filesOfRun(studio.folder)).toEqual(files)
  })

  test('a studio that is killed while its window opens leaves no browser behind', async () => {
    const killed = await runStudio({ display: screen.display })
    // The short-lived process that orders the window, or the page that is there at once after it.
    await until(async () => (await processesOf(killed.folder)).some(({ command }) => / --app=|--type=renderer/.test(command)))
    killed.process.kill('SIGKILL')
    await until(async () => (await processesOf(killed.folder)).length === 0, { what: 'The end of all processes' })
    await rm(killed.folder, { recursive: true, force: true })
  })

  test('no dialog is white while it opens', async () => {
    const eye = await openDisplayEye(screen.display)
    const seen = new Set<string>()
    for (const name of ['Добавить материал', 'Сохранить проект как']) {
      const dialog = studio.page
        .getByRole('button', { name })
        .click()
        .then(() => studio.dialog())
      let isOpen = false
      void dialog.then(
        () => (isOpen = true),
        () => (isOpen = true),
      )
      while (!isOpen) seen.add((await eye.row(960, 620, 1)).toString('hex', 0, 3))
      const opened = await dialog
      await untilClosed(opened, () => opened.getByRole('button', { name: 'Отмена' }).click())
    }
    eye.close()
    expect(seen).not.toContain('ffffff')
  })

  test('keys of the browser open nothing', async () => {
    const keys = ['ctrl+n', 'ctrl+t', 'ctrl+shift+n', 'ctrl+o', 'shift+Escape', 'ctrl+plus', 'ctrl+KP_Add']
    for (const key of keys) await screen.tool('key', key)
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(studio.pages()).toHaveLength(1)
    // It would tell of its zoom over the desk.
    expect(await studio.page.evaluate(() => devicePixelRatio)).toBe(1)
    expect(await screen.tool('search', '--name', 'Task Manager').catch(() => '')).toBe('')
  })
})
