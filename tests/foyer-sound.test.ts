/*
 * Gives the foyer a sound device and a display of its own beside the hall, and listens to both
 * devices while the cards, the routes and the source of the foyer change. The setup makes a song
 * and a film with the same tone, connects the device through the settings and opens the display.
 * The tests send their orders through the bridge in the page and wait for the level that should
 * follow. They run in order on one studio, so each finds the sound that the one before has left.
 */
import { execFileSync } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dropFiles } from './drop-files.ts'
import { startMonitors } from './monitors.ts'
import { openSoundServer, SAMPLE_RATE, type SoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder, type Studio, until } from './studio.ts'

const FULL = expect.closeTo(-18, 0)
/**
 * A volume of 50 halves the height of the tone, which takes off about 6 decibels: -18 becomes -24.
 */
const HALF = expect.closeTo(-24, 0)
const SILENT = expect.toSatisfy((level: number) => level < -55)
const TONE = 440

let monitors: Awaited<ReturnType<typeof startMonitors>>
let server: SoundServer
let folder: string
let studio: Studio
beforeAll(async () => {
  // Named so that the select in the settings can offer the foyer by its label.
  server = await openSoundServer({ outputs: ['hall', 'foyer'] })
  monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: 640, height: 360 },
  ])
  studio = await startStudio({ display: monitors.display })
  folder = await temporaryFolder()
  // Ten minutes, so that the tone does not end by itself while a test waits for silence.
  const sound = ['-f', 'lavfi', '-i', `sine=${TONE}:r=${SAMPLE_RATE}:d=600`]
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=10:d=600']
  const files = [join(folder, 'song.wav'), join(folder, 'film.mp4')] as const
  execFileSync('ffmpeg', ['-v', 'error', ...sound, files[0]])
  execFileSync('ffmpeg', ['-v', 'error', ...picture, ...sound, '-preset', 'ultrafast', '-c:a', 'aac', '-b:a', '256k', files[1]])
  await dropFiles(studio.page, files)

  const { page } = studio
  await page.locator('#appSettingsBtn').click()
  await page.locator('[data-app-settings-tab=audio]').first().click()
  await page.locator('[data-audio-section=virtual]').click()
  // The device is chosen and applied first; the matrix afterwards decides what is sent to it.
  const output = page.locator('[data-custom-output=custom-1]')
  await output.locator('summary').click()
  await output.locator('select').selectOption({ label: 'foyer' })
  await output.getByRole('button', { name: 'Применить' }).click()
  await page.locator('[data-audio-section=matrix]').click()
  await page.locator('[data-send-destination=custom-1]').check()
  await page.locator('#appSettingsBtn').click()

  // The display is to show scenes of its own and not those of the main direction.
  await shows('independent')
  const displays = (await run('output', { type: 'displays' })) as readonly { id: string; bounds: { x: number } }[]
  const displayId = displays.find(({ bounds }) => bounds.x === 1600)?.id
  // A busy machine may need a second start.
  const open = () =>
    run('output', { type: 'physical-follow-program', outputId: 'physical-1', displayId }).then(Boolean, () => false)
  // Opening may be refused at first; the refusal counts as false and is tried again.
  await until(open, { what: 'The display of the foyer' })
})
afterAll(async () => {
  await studio?.dispose()
  await monitors?.dispose()
  await server?.close()
  await rm(folder, { recursive: true, force: true })
})

type Port = 'sceneCommands' | 'audioMaterialCommands' | 'videoCommands' | 'materialSettingsCommands' | 'projectCommands'

function run(port: Port | 'output', request: { readonly type: string; readonly [field: string]: unknown }): Promise<unknown> {
  // The request is spread after the stamp, so a field that it brings itself wins.
  const stamp = { version: 1, commandId: crypto.randomUUID(), correlationId: 'foyer', createdAt: new Date().toISOString() }
  // The function runs in the page and cannot see the variables here, so port and request are
  // handed over as arguments.
  return studio.page.evaluate(
    ([name, given]) => {
      const bridge = window.lyrStudio2!
      return name === 'output' ? bridge.output.command(given) : bridge[name].handle(given)
    },
    [port, { ...stamp, ...request }] as const,
  )
}
const shows = (sourceMode: 'independent' | 'main') =>
  run('output', { type: 'physical-configure', outputId: 'physical-1', configuration: { sourceMode } })

/** The device of the foyer, while the hall has nothing of it. */
const heard = (level: unknown) =>
  vi.waitFor(
    async () =>
      expect([...(await server.listen('foyer', TONE)), ...(await server.listen('hall', TONE))]).toEqual([level, SILENT]),
    { timeout: 60_000 },
  )

test.each([
  { file: 'song.wav', port: 'audioMaterialCommands', type: 'audio-material.settings.v1' },
  { file: 'film.mp4', port: 'videoCommands', type: 'video.settings.update.v1' },
] as const)(
  '$file is heard in the foyer as its card says, whatever the operator does beside it',
  async ({ file, port, type }) => {
    const card = studio.page.locator('.media-item.ready:visible', { hasText: file })
    const materialId = await card.getAttribute('data-material-id')
    // Both kinds of material take the same form of patch, but each through its own port and type.
    const set = (patch: object) => run(port, { type, payload: { materialId, patch } })
    const route = (audioRoutes: object) =>
      run('materialSettingsCommands', { type: 'material.settings.update.v1', payload: { materialId, patch: { audioRoutes } } })
    // The routes are sent in full, so taking one away means sending the others along with it.
    const everywhere = { air: true, record: true, stream: true, monitor: true, conference: true }
    // The order counts: the take brings on air what was assigned to the preview of the same
    // direction.
    for (const [order, payload] of [
      ['scene.preview.assign.v1', { materialId }],
      ['scene.take.v1', {}],
    ] as const)
      await run('sceneCommands', { type: order, directionId: 'physical-1', payload })
    // The film has the same tone as the song before it. If the song went on sounding beside it,
    // the level would be likely to miss -18.
    await heard(FULL)
    await set({ volume: 50 })
    await heard(HALF)
    await set({ muted: true })
    await heard(SILENT)
    await set({ muted: false, volume: 100 })
    await heard(FULL)
    await route({ ...everywhere, air: false })
    await heard(SILENT)
    await route(everywhere)
    await heard(FULL)
    // Nothing was taken in the main direction, so following it brings silence. Back on its own
    // scenes, the foyer sounds again without another take.
    await shows('main')
    await heard(SILENT)
    await shows('independent')
    await heard(FULL)

    // The sound has to return after the page is lost, without a new take or a change of settings.
    const session = await studio.page.context().newCDPSession(studio.page)
    session.send('Page.crash').catch(() => undefined)
    studio = { ...studio, page: await studio.reconnect() }
    await heard(FULL)
  },
)

test('another project brings silence', async () => {
  // The film of the test before is still sounding here, so the silence can only come with the new
  // project.
  await run('projectCommands', { type: 'project.create.v1', payload: { title: 'Другой' } })
  await heard(SILENT)
})
