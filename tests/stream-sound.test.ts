/*
 * Plays one film with its own sine tone in the hall, one in the stream's own scene and one on a
 * further output, then measures which tones arrive where. The hall is measured live at the sound
 * server, the stream in the recordings that the studio writes. Both checks return one level per
 * tone, in the order hall, stream, foyer, so a leak shows as a loud value in a wrong position. The
 * steps build on each other and share one studio.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { dropFiles } from './drop-files.ts'
import { readFrames } from './encoded-file.ts'
import { levelOf, openSoundServer, SAMPLE_RATE } from './sound-server.ts'
import { startStudio, temporaryFolder } from './studio.ts'

/**
 * Between the two limits lies a gap on purpose: a level of -35 is neither silent nor heard, so a
 * half-muted sound fails either check.
 */
const SILENT = expect.toSatisfy((level: number) => level < -45)
const HEARD = expect.toSatisfy((level: number) => level > -25)
const settled = { timeout: 60_000 }

function makeFilm(path: string, tone: number): string {
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=10', '-f', 'lavfi', '-i', `sine=${tone}:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '300', '-preset', 'ultrafast', '-c:a', 'aac', path])
  return path
}

test(
  'the hall, a scene of the stream and a further output are each heard only where they are meant to be',
  { timeout: 330_000 },
  async () => {
    const server = await openSoundServer()
    // Vitest runs these hooks in reverse, so the studio ends before its folder and the sound
    // server go.
    onTestFinished(server.close)
    const folder = await temporaryFolder()
    onTestFinished(() => rm(folder, { recursive: true, force: true }))
    const studio = await startStudio()
    onTestFinished(studio.dispose)
    const { page } = studio
    const tones = [440, 880, 1320] as const
    const inHall = () =>
      vi.waitFor(async () => expect(await server.listen('hall', ...tones)).toEqual([HEARD, SILENT, SILENT]), settled)

    const recordings = join(folder, 'recordings')
    // Makes one recording and gives the loudest level of each tone in it. The hall is checked
    // while the recording runs, so each call also proves that the change in the stream did not
    // reach the hall.
    async function recorded(): Promise<readonly number[]> {
      // The folder is missing before the first recording. On the second call the names taken here
      // tell the new file from the old one.
      const before = existsSync(recordings) ? readdirSync(recordings) : []
      await page.evaluate(async (directory) => {
        await window.lyrStudio2!.recordSettings.save({ directory, profile: { width: 320, height: 180, fps: 25 } })
        await window.lyrStudio2!.record.command({ type: 'record.start.v1' })
      }, recordings)
      await page.waitForTimeout(4000)
      await inHall()
      await page.evaluate(() => window.lyrStudio2!.record.command({ type: 'record.stop.v1' }))
      const name = readdirSync(recordings).find((one) => !before.includes(one)) ?? ''
      const samples = Float32Array.from(readFrames(readFileSync(join(recordings, name)), [1, 1]).sound.samples)
      // Cuts the sound into pieces of 4800 samples; 10000 samples give two pieces, and the last
      // 400 are left out.
      const moments = Array.from({ length: Math.floor(samples.length / 4800) }, (_, part) =>
        samples.subarray(part * 4800, part * 4800 + 4800),
      )
      // The maximum makes silence strict: a tone that sounds in a single piece is enough to fail
      // it.
      return tones.map((tone) => Math.max(...moments.map((moment) => levelOf(moment, tone))))
    }

    await dropFiles(page, [makeFilm(join(folder, 'hall.mp4'), 440), makeFilm(join(folder, 'foyer.mp4'), 1320)])
    const card = (name: string) => page.locator('.media-item.ready:visible', { hasText: name })
    await card('hall.mp4').locator('.media-preview').click()
    await page.locator('#previewMeta').getByText('hall.mp4').waitFor()
    await page.locator('#sceneTake').click()
    await inHall()

    // One step up and one down again opens nothing.
    await page.locator('#appSettingsBtn').click()
    await page.locator('[data-app-settings-tab=audio]').first().click()
    await page.locator('[data-audio-section=matrix]').click()
    for (const place of ['Эфир / зал', 'Запись']) {
      // The buttons' names do not say which cell they belong to, so the cell is found by its
      // switch.
      const cell = page.locator('td').filter({ has: page.getByRole('switch', { name: `Материалы → ${place}`, exact: true }) })
      for (const step of ['Увеличить', 'Уменьшить']) await cell.getByRole('button', { name: `${step} уровень на 1 дБ` }).click()
    }
    await page.locator('#appSettingsBtn').click()

    await page.locator('#streamWorkspaceBtn').click()
    await page.locator('#streamMaterialAdd').click()
    await chooseFile(studio, makeFilm(join(folder, 'stream.mp4'), 880))
    await page.locator('#streamMaterialGrid .media-preview').click()
    await page.locator('#streamMaterialGrid .preview-active').waitFor()
    await page.locator('[data-stream-command="take"]').click()
    await page.locator('#streamMaterialGrid .program-active').waitFor()
    expect(await recorded()).toEqual([SILENT, HEARD, SILENT])

    // A timeout of 0 lets this wait for the card until the test's own limit, since nothing before
    // it waited for foyer.mp4 to be ready.
    const materialId = await card('foyer.mp4').getAttribute('data-material-id', { timeout: 0 })
    for (const [type, payload] of [
      ['scene.preview.assign.v1', { materialId }],
      ['scene.take.v1', {}],
    ] as const) {
      const stamp = { commandId: crypto.randomUUID(), correlationId: 'foyer', createdAt: new Date().toISOString() }
      const command = { ...stamp, type, directionId: 'physical-1', payload }
      await page.evaluate((given) => window.lyrStudio2!.sceneCommands.handle(given), command)
    }
    // The mix must be chosen before the take, or the take would put the earlier choice on air
    // again.
    await page.locator('[data-stream-command="mix-1"]').click()
    await page.locator('[data-stream-command="mix-1"][aria-pressed="true"]').waitFor()
    await page.locator('[data-stream-command="take"]').click()
    await page.locator('#streamModeLine').getByText('микс физического выхода 1').waitFor()
    expect(await recorded()).toEqual([SILENT, SILENT, HEARD])
  },
)
