import { rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { findBrowser, openWebSite } from './browser-desk.ts'
import { BLUE, coloursOf, RED } from './colours.ts'
import { startScreen, type Screen } from './screen.ts'
import { openSoundServer, type SoundServer } from './sound-server.ts'
import { processesOf, startStudio, temporaryFolder, until, type Studio } from './studio.ts'

const GREEN = '0,255,0'
const TONE = 700
let folder: string
let screen: Screen
let sound: SoundServer
let studio: Studio
let site: Awaited<ReturnType<typeof openWebSite>>

const start = () => {
  const { PULSE_SERVER = '', PULSE_COOKIE = '' } = sound.environment as Record<string, string>
  return startStudio({ folder, display: screen.display, environment: { PULSE_SERVER, PULSE_COOKIE, LC_ALL: 'ru_RU.UTF-8' } })
}

/** Red. A click makes it ask for all that a page can ask for, wait for scripts beside it, turn blue, and hang. */
const ASKING = `<body style="background:red"><script>
onclick = async () => {
  alert('?')
  if (confirm('?') || prompt('?') !== null || (await fetch('/secret')).status !== 401) return
  await new OfflineAudioContext(1, 1, 48000).audioWorklet.addModule('data:text/javascript,')
  await new Promise((done) => (new Worker('data:text/javascript,postMessage(0)').onmessage = done))
  document.body.style.background = 'blue'
  onbeforeunload = () => { while (true); }
}</script>`

/** Red, and a link all over. */
const LINK = '<body style="margin:0"><a href="https://a.org/where/it/leads" style="display:block;height:100vh;background:red">'

/** Red for a Russian visitor who is no program, once it has fetched, at one time, what its server tells only to those it knows. */
const SCORE = `<body><script>
const isRussian = navigator.language === 'ru-RU' && (0.5).toLocaleString() === '0,5'
Promise.all([fetch('/secret/home'), fetch('/secret/guests')]).then((answers) => {
  if (isRussian && !navigator.webdriver && answers.every(({ ok }) => ok)) document.body.style.background = 'red'
})
</script>`

/** Red, and loads anew at a click. */
const RENEWED = '<body style="background:red" onclick="location.reload()">'

beforeEach(async () => {
  folder = await temporaryFolder()
  const outputs = ['hall', 'phones']
  ;[screen, sound, site] = await Promise.all([
    startScreen(),
    openSoundServer({ outputs }),
    openWebSite({ '/asking': ASKING, '/link': LINK, '/score': SCORE, '/renewed': RENEWED }),
  ])
  studio = await start()
})
afterEach(async () => {
  await studio?.dispose()
  site?.close()
  await sound?.close()
  await screen?.dispose()
  await rm(folder, { recursive: true, force: true })
})

const colourOf = async (stage: 'preview' | 'program') => (await coloursOf(studio.page, `#${stage}Frame`, [[50, 50]]))[0]

/** Opens a page with the mouse, as the operator does. */
async function openPage(address: string): Promise<void> {
  const { page } = studio
  await page.locator('#sourcesModeBtn').click()
  await page.getByText('＋ Браузер').click()
  await page.getByLabel('Адрес страницы').fill(address)
  await page.getByText('Открыть браузер').click()
}

/** Opens a page and takes it to the program. */
async function showPage(address: string): Promise<void> {
  const { page } = studio
  await openPage(address)
  await page.locator('#captureMaterials .media-item').last().click()
  await expect.poll(() => colourOf('preview')).toBe(RED)
  await page.locator('#sceneTake').click()
  await expect.poll(() => colourOf('program')).toBe(RED)
}

const isHeard = async (output = 'hall') => ((await sound.listen(output, TONE))[0] ?? -180) > -30

test('a page of the web stands on Program, follows the mouse in its window, and is heard only there or alone', async () => {
  const { page } = studio
  await showPage(site.address)
  await expect.poll(() => isHeard()).toBe(true)
  const browser = await findBrowser(screen)
  // There is no such address, and the page stays.
  await browser.go('192.168.1.300')
  await browser.click(600, 300)
  await expect.poll(() => colourOf('program')).toBe(BLUE)
  await browser.scroll(600, 300, 10)
  await expect.poll(() => colourOf('program')).toBe(GREEN)
  await page.locator('#sceneTake').click()
  await expect.poll(() => isHeard()).toBe(false)

  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=audio]').first().click()
  const devices = page.locator('#studioMaterialSoloDevice')
  await devices.selectOption({ label: 'phones' })
  // Whoever chose the page's own output there would hear nothing.
  expect(await devices.innerText()).not.toContain('Браузер')
  await page.keyboard.press('Escape')
  await page.locator("#captureMaterials [data-material-control='mixer']").last().click()
  await page.locator('[data-level-solo]').click()
  await expect.poll(() => isHeard('phones')).toBe(true)
  expect(await isHeard()).toBe(false)
  await page.locator('[data-level-solo]').click()
  await expect.poll(() => isHeard('phones')).toBe(false)
})

test('a third page is refused while the pages of both browsers are shown', async () => {
  const { page } = studio
  await showPage(site.address)
  await openPage(`${site.address}?second`)
  await expect.poll(() => page.locator('#captureMaterials .media-item').count()).toBe(2)
  await page.locator('#captureMaterials .media-item').last().click()
  await expect.poll(() => colourOf('preview')).toBe(RED)
  const visits = site.asked.length
  await openPage(`${site.address}?third`)
  await page.getByText('Страницы обоих браузеров сейчас на экранах.').first().waitFor()
  expect([site.asked.length, await page.locator('#captureMaterials .media-item').count()]).toEqual([visits, 2])
})

test('a closed browser comes back with the login that was made in it, and nothing of it outlives the studio', async () => {
  await showPage(site.address)
  const browser = await findBrowser(screen)
  await browser.click(600, 300)
  await expect.poll(() => colourOf('program')).toBe(BLUE)
  const visits = site.asked.length
  // The audience does not wait for whoever looks for a name for his project.
  await studio.page.locator('#projectSave').click()
  await studio.dialog()
  await browser.close()
  await until(() => site.asked.length > visits, { what: 'The new start of the browser' })
  await expect.poll(() => colourOf('program')).toBe(BLUE)
  await expect.poll(() => isHeard()).toBe(true)

  studio.process.kill('SIGKILL')
  await until(async () => (await processesOf(folder)).length === 0, { what: 'The end of all processes' })
  expect(sound.control('list', 'short', 'sinks').match(/\thall\t/g)).toHaveLength(1)
})

test('no question of a page stands on the program, and one that hangs gives way to the next one', async () => {
  await showPage(`${site.address}asking`)
  const browser = await findBrowser(screen)
  await browser.click(600, 300)
  await expect
    .poll(() =>
      coloursOf(studio.page, '#programFrame', [
        [50, 5],
        [50, 50],
      ]),
    )
    .toEqual([BLUE, BLUE])
  await browser.go(site.address)
  await expect.poll(() => colourOf('program')).toBe(RED)
})

test('the audience reads neither where a link leads while the mouse rests on it nor how large the page was made', async () => {
  await showPage(`${site.address}link`)
  const browser = await findBrowser(screen)
  await browser.rest(300, 300)
  const corner = [1, 5, 10, 15].map((across) => [across, 98] as const)
  expect(await coloursOf(studio.page, '#programFrame', corner)).toEqual(corner.map(() => RED))
  await screen.tool('keydown', 'ctrl', 'click', '4', 'click', '4', 'keyup', 'ctrl')
  await sleep(500)
  const top = [85, 90, 95].flatMap((across) => [2, 6, 10, 14].map((down) => [across, down] as const))
  expect(await coloursOf(studio.page, '#programFrame', top)).toEqual(top.map(() => RED))
})

test('a page that loads anew while its server is away stays as it was until the server is back', async () => {
  await showPage(`${site.address}renewed`)
  const browser = await findBrowser(screen)
  site.close()
  await browser.click(600, 300)
  await sleep(2000)
  expect(await colourOf('program')).toBe(RED)
  site = await openWebSite({ '/renewed': '<body style="background:blue">' }, Number(new URL(site.address).port))
  await expect.poll(() => colourOf('program')).toBe(BLUE)
})

test('a page speaks the language of the system, and gets its data with the name and password of its address', async () => {
  await showPage(`${site.address.replace('//', '//name:word@')}score`)
})
