/*
 * Plays a tone through a real studio into a sound server with virtual outputs and microphones, and
 * listens at the outputs while devices come and go and processes are killed. One studio and one
 * take of the tone serve all tests, which run in order: each starts from the routes, default
 * devices and open panels that the one before has left. Most checks name the outputs with the
 * level expected at each and wait until all of them fit at the same time.
 */
import { execFileSync } from 'node:child_process'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { playCameras } from './played-cameras.ts'
import { openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder, until, type Studio } from './studio.ts'

/**
 * The sine of ffmpeg reaches an eighth of full scale, about -18.06 dB. With no decimal places
 * closeTo allows less than 0.5 dB either way, so a tone that is changed or doubled on its way does
 * not pass.
 */
const TONE = expect.closeTo(-18, 0)
const SILENT = expect.toSatisfy((level: number) => level < -55)

let server: SoundServer
let folder: string
let studio: Studio
let play: Awaited<ReturnType<typeof playCameras>>
beforeAll(async () => {
  // Whatever finds no better place plays in the first one.
  server = await openSoundServer({ outputs: ['room', 'hall', 'phones'], microphones: ['mic', 'laptop'] })
  folder = await temporaryFolder()
  const tone = join(folder, 'tone.wav')
  // Ten minutes, because the later tests still listen to this one take.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}:d=600`, tone])
  // Needs all outputs plugged in, as it looks up the id of the hall; therefore it comes before the
  // unplugging.
  await chooseOutputs()
  // Switched on later than the studio.
  server.unplug('hall')
  studio = await startStudio({ folder })
  await dropFiles(studio.page, [tone])
  await studio.page.locator('.media-item.ready:visible .media-preview').click()
  await studio.page.locator('#previewMeta').getByText('tone.wav').waitFor()
  await studio.page.locator('#sceneTake').click()
})
afterAll(async () => {
  await studio?.dispose()
  await server?.close()
  await rm(folder, { recursive: true, force: true })
})

/** As the last evening left it, with damage in one place. */
async function chooseOutputs(): Promise<void> {
  // The browser makes device ids for its own profile, so they are read from a studio that uses the
  // same folder as the later one.
  const before = await startStudio({ folder })
  // A browser that has just started may not know all of them yet.
  const ids = await until(async () => {
    const known = await before.page.evaluate(async () => {
      const devices = await navigator.mediaDevices.enumerateDevices()
      return Object.fromEntries(devices.map(({ label, deviceId }) => [label, deviceId]))
    })
    // Undefined makes the wait ask again until both devices that the routes need are known.
    return known['hall'] && known['phones'] ? known : undefined
  })
  // The file is written only after this studio has ended, so that it cannot touch the profile any
  // more.
  await before.dispose()
  const routes = { air: { enabled: true, deviceId: ids['hall'] }, monitor: { enabled: true, deviceId: ids['phones'] } }
  // The level "loud" is the damage. The two routes beside it must be taken over all the same.
  const value = { version: 2, routes, sourceControls: { 'player:1': { level: 'loud' } } }
  await writeFile(join(folder, 'data/lyr-profiles/audio.v1.json'), JSON.stringify({ version: 1, name: 'audio', value }))
}

/**
 * Listens to the named outputs at the same time and compares all levels at once, again and again
 * until they fit. Outputs that are not named are not checked, so an unplugged one is simply left
 * out.
 */
const heard = (levels: Readonly<Record<string, unknown>>) =>
  vi.waitFor(async () => {
    const outputs = Object.keys(levels)
    const all = await Promise.all(outputs.map(async (output) => [output, (await server.listen(output, 440))[0]] as const))
    expect(Object.fromEntries(all)).toEqual(levels)
  })

test('a device that comes after the start takes the sound over that is meant for it', async () => {
  // The hall is missing, so what is meant for it plays in the room, the default output, while the
  // phones keep their own route.
  await heard({ room: TONE, phones: TONE })
  server.plug('hall')
  await heard({ room: SILENT, hall: TONE, phones: TONE })
})

test('an output that goes away falls silent and comes back, also when it does not open at once; the others go on', async () => {
  await heard({ room: SILENT, hall: TONE, phones: TONE })
  server.unplug('hall')
  await heard({ room: SILENT, phones: TONE })
  await studio.page.evaluate(() => {
    const { prototype } = AudioContext
    const { setSinkId } = prototype
    // The first two calls, at 2 and 1, are refused; from the third on the real method answers. The
    // studio therefore has to try again by itself after the device is back.
    let refusals = 2
    prototype.setSinkId = async function (device) {
      if (refusals-- > 0) throw new Error('busy')
      return setSinkId.call(this, device)
    }
  })
  server.plug('hall')
  await heard({ room: SILENT, hall: TONE, phones: TONE })
  // Who only listens goes on listening where he can.
  server.unplug('phones')
  // Now it is the monitor route that has lost its device and moves to the room.
  await heard({ room: TONE, hall: TONE })
  server.plug('phones')
  await heard({ room: SILENT, hall: TONE, phones: TONE })
})

test('all sound comes back after the sound server itself was restarted', async () => {
  // The same routes must come back, not just any sound: the room, where lost routes play, has to
  // be silent again.
  await server.restart()
  await heard({ room: SILENT, hall: TONE, phones: TONE })
})

/** The browser's own process for it. */
async function killSound(): Promise<void> {
  // Information about processes is given only to a session with the browser as a whole, not to one
  // with a page.
  const session = await studio.page.context().browser()?.newBrowserCDPSession()
  const { processInfo = [] } = (await session?.send('SystemInfo.getProcessInfo')) ?? {}
  // The default is evaluated only if no such process was found, and then it fails the test at once
  // instead of killing nothing.
  const [{ id } = expect.fail()] = processInfo.filter(({ type }) => type.includes('AudioService'))
  process.kill(id, 'SIGKILL')
}

test("all sound comes back after the browser's own process for it was killed", async () => {
  await killSound()
  await heard({ room: SILENT, hall: TONE, phones: TONE })
})

test('who monitors on the device of the hall makes it no louder', async () => {
  const { page } = studio
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=audio]').first().click()
  const output = page.getByLabel('Аудиовыход студии')
  await output.selectOption({ label: 'phones' })
  // Both routes now end in the phones. The same tone played twice would add about 6 dB and read
  // near -12, which TONE does not accept.
  await heard({ room: SILENT, hall: SILENT, phones: TONE })
  // Also when one of both only follows the system.
  server.control('set-default-sink', 'phones')
  await output.selectOption('default')
  await heard({ room: SILENT, hall: SILENT, phones: TONE })
  // What was sent to a device by name stays there when the system chooses another one; the rest goes along.
  server.control('set-default-sink', 'room')
  await heard({ room: TONE, hall: SILENT, phones: TONE })
  server.control('set-default-sink', 'hall')
  await heard({ room: SILENT, hall: TONE, phones: TONE })
  await output.selectOption({ label: 'hall' })
  // The hall is now chosen by name, so this change must move nothing.
  server.control('set-default-sink', 'room')
  await heard({ room: SILENT, hall: TONE, phones: TONE })
  // The same button closes the settings that it opened; the next test begins by clicking it again.
  await page.locator('#appSettingsBtn').click()
})

test('a chosen microphone is the only one that is heard, whatever is unplugged or chosen by the system', async () => {
  const { page } = studio
  server.control('set-default-source', 'mic')
  // Each microphone hears a tone of its own, so the levels tell which of them reaches the hall.
  server.play(880, { output: 'mic-voice' })
  server.play(1320, { output: 'laptop-voice' })
  // The mic comes first and the laptop second in every pair below.
  const voices = () => server.listen('hall', 880, 1320)
  // One loud tone is a little of every other.
  const QUIET = expect.toSatisfy((level: number) => level < -25)
  const HEARD = expect.toSatisfy((level: number) => level > -10)
  // The settings stay open at the end of this test; the next one goes on in them and closes them.
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-audio-section=matrix]').click()
  await page.getByRole('switch', { name: 'Микрофоны → Эфир / зал', exact: true }).check()
  await page.locator('[data-audio-section=virtual]').click()
  const pane = page.locator('[data-external-microphone-settings]')
  await pane.locator('select').selectOption({ label: 'mic' })
  await pane.getByRole('switch').check()
  await vi.waitFor(async () => expect(await voices()).toEqual([HEARD, QUIET]))
  server.control('set-default-source', 'laptop')
  // The expected levels already hold before the change, so the wait below would succeed at once.
  // The pause gives a wrong switch time to become audible.
  await sleep(300)
  await vi.waitFor(async () => expect(await voices()).toEqual([HEARD, QUIET]))
  server.unplug('mic')
  // The laptop is now the only microphone left and the system's choice, and still it must not step
  // in.
  await pane.getByText('Микрофон отключён.').waitFor()
  // What was on its way to the hall is still heard.
  await vi.waitFor(async () => expect(await voices()).toEqual([QUIET, QUIET]))
  server.plug('mic')
  await pane.getByText('Микрофон включён').waitFor()
  await vi.waitFor(async () => expect(await voices()).toEqual([HEARD, QUIET]))
  // Switched off again, so that this microphone does not reach the hall on its own in the tests
  // that follow.
  await pane.getByRole('switch').uncheck()
})

test('an output plays on the third and the fourth channel of a device and on no other, also after that was gone for a moment', async () => {
  const { page } = studio
  const map = 'aux0,aux1,aux2,aux3'
  // Builds a device with four channels and, for each of them, a source that carries just this one,
  // so that they can be listened to apart. It is a function because the device has to be built
  // anew after it was unplugged.
  function plugDesk(): void {
    const sink = ['sink_name=desk', 'rate=48000', 'channels=4', `channel_map=${map}`, 'sink_properties=device.description=desk']
    server.control('load-module', 'module-null-sink', ...sink)
    for (const place of map.split(',')) {
      // Without remix=no the server could mix other channels into the single one, and silence on
      // them could not be proved.
      const one = ['channels=1', 'channel_map=mono', `master_channel_map=${place}`, 'remix=no']
      server.control('load-module', 'module-remap-source', `source_name=${place}`, 'master=desk.monitor', ...one)
    }
  }
  plugDesk()
  const output = page.locator('[data-custom-audio-outputs] details').nth(2)
  await output.locator('summary').click()
  await output.locator('select').selectOption({ label: 'desk' })
  // Channels are counted from one here: 3 and 4 are aux2 and aux3, the last two places of the map.
  await output.getByLabel('Первый канал').fill('3')
  await output.getByLabel('Второй канал').fill('4')
  await output.getByRole('button', { name: 'Применить' }).click()
  await page.locator('[data-audio-section=matrix]').click()
  await page.locator('[data-send-destination=custom-3]').check()
  await page.getByRole('switch', { name: /^Материалы → Аудиовыход 3/ }).check()
  const channels = () => Promise.all(map.split(',').map(async (place) => (await server.listen(place, 440))[0]))
  const isHeard = () => vi.waitFor(async () => expect(await channels()).toEqual([SILENT, SILENT, TONE, TONE]))
  await isHeard()
  server.unplug('desk')
  plugDesk()
  // Nothing is set again after the device is back; the output must find it and both its channels
  // by itself.
  await isHeard()
  await page.locator('#appSettingsBtn').click()
})

test("what stands on Program is heard again when the operator's page comes back", async () => {
  const session = await studio.page.context().newCDPSession(studio.page)
  // Not awaited, because the page that should answer is the one that crashes; a late error is
  // swallowed.
  session.send('Page.crash').catch(() => undefined)
  studio = { ...studio, page: await studio.reconnect() }
  // No new take is made: the returning page has to pick up what is already on air.
  await heard({ room: SILENT, hall: TONE, phones: TONE })
})

test("a camera's microphone and the headphones come back after that process was killed, too", async () => {
  const { page } = studio
  play = await playCameras(page)
  await play('plug', { id: 'cam', label: 'Камера', colour: '#f00', sounds: true, microphone: 'mic' })
  // 660 Hz keeps this voice apart from the file's 440 and from the tones of the microphone test.
  // It goes on playing and is needed in the next test, too.
  server.play(660, { output: 'mic-voice' })
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=audio]').first().click()
  // The solo of a material goes to the room, which no other route uses at this point, so a tone
  // there comes from the headphones alone.
  await page.locator('#studioMaterialSoloDevice').selectOption({ label: 'room' })
  await page.locator('#appSettingsBtn').click()
  await page.locator('#sourcesModeBtn').click()
  await page.locator('.source-choice-card', { hasText: 'Камера' }).click()
  await page.locator('#captureMaterials .media-item', { hasText: 'Камера' }).locator('.media-preview').click()
  await page.locator('#previewMeta').getByText('Камера').waitFor()
  await page.locator('#sceneTake').click()
  await page.locator('#materialsModeBtn').click()
  await page.locator('.media-item:visible', { hasText: 'tone.wav' }).locator("[data-material-control='mixer']").click()
  await page.locator('[data-level-solo]').click()
  const HEARD = expect.toSatisfy((level: number) => level > -20)
  const heardAgain = () =>
    vi.waitFor(async () => {
      // The camera's voice on air and the soloed file are measured together, as killing the
      // process silences both paths.
      const levels = [await server.listen('hall', 660), await server.listen('room', 440)]
      expect(levels.flat()).toEqual([HEARD, TONE])
    })
  await heardAgain()
  await killSound()
  await heardAgain()
})

test('a camera whose microphone is away goes on air without it, says so, and is heard as soon as it is back', async () => {
  const { page } = studio
  const camera = { id: 'late', label: 'Вторая', colour: '#0f0', microphone: 'mic' }
  // The camera is first plugged in with its microphone and chosen as a source, and then plugged in
  // again without it, before it goes on air.
  await play('plug', { ...camera, sounds: true })
  await page.locator('#sourcesModeBtn').click()
  await page.locator('.source-choice-card', { hasText: camera.label }).click()
  await play('plug', camera)
  const card = page.locator('#captureMaterials .media-item', { hasText: camera.label })
  await card.locator('.media-preview').click()
  const silent = { hasText: 'Микрофон этой камеры отключён' }
  await page.locator('#previewMeta', silent).waitFor()
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta', silent).waitFor()
  // The voice is still being played into the microphone, so silence here shows that the first
  // camera has left the air and the second one has no sound yet.
  await vi.waitFor(async () => expect((await server.listen('hall', 660))[0]).toEqual(SILENT))
  await play('plug', { ...camera, sounds: true })
  await vi.waitFor(async () => expect((await server.listen('hall', 660))[0]).toBeGreaterThan(-20))
  // The warning must go as well, not only the sound come back; no new take is made for either.
  await page.locator('#programMeta:not(.is-error)', { hasText: camera.label }).waitFor()
})
