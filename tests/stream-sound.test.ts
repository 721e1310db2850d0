import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { dropFiles } from './drop-files.ts'
import { readFrames } from './encoded-file.ts'
import { levelOf, openSoundServer, SAMPLE_RATE } from './sound-server.ts'
import { startStudio, temporaryFolder } from './studio.ts'

const SILENT = expect.toSatisfy((level: number) => level < -45)
const HEARD = expect.toSatisfy((level: number) => level > -25)
const settled = { timeout: 60_000 }

function makeFilm(path: string, tone: number): string {
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=10', '-f', 'lavfi', '-i', `sine=${tone}:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '600', '-preset', 'ultrafast', '-c:a', 'aac', path])
  return path
}

test('a scene of the stream is heard in the recording, and the program of the hall only in the hall', async () => {
  const server = await openSoundServer()
  onTestFinished(server.close)
  const folder = await temporaryFolder()
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const studio = await startStudio()
  onTestFinished(studio.dispose)
  const { page } = studio
  const hall = () => server.listen('hall', 440, 880)

  await dropFiles(page, [makeFilm(join(folder, 'hall.mp4'), 440)])
  await page.locator('.media-item.ready:visible .media-preview').click()
  await page.locator('#previewMeta').getByText('hall.mp4').waitFor()
  await page.locator('#sceneTake').click()
  await vi.waitFor(async () => expect(await hall()).toEqual([HEARD, SILENT]), settled)

  await page.locator('#streamWorkspaceBtn').click()
  await page.locator('#streamMaterialAdd').click()
  await chooseFile(studio, makeFilm(join(folder, 'stream.mp4'), 880))
  await page.locator('#streamMaterialGrid .media-preview').click()
  await page.locator('#streamMaterialGrid .preview-active').waitFor()
  await page.locator('[data-stream-command="take"]').click()
  await page.locator('#streamMaterialGrid .program-active').waitFor()

  const recordings = join(folder, 'recordings')
  await page.evaluate(async (directory) => {
    await window.lyrStudio2!.recordSettings.save({ directory, profile: { width: 320, height: 180, fps: 25 } })
    await window.lyrStudio2!.record.command({ type: 'record.start.v1' })
  }, recordings)
  await page.waitForTimeout(4000)
  expect(await hall()).toEqual([HEARD, SILENT])
  await page.evaluate(() => window.lyrStudio2!.record.command({ type: 'record.stop.v1' }))
  const [name = ''] = readdirSync(recordings)
  const samples = Float32Array.from(readFrames(readFileSync(join(recordings, name)), [1, 1]).sound.samples)
  const moments = Array.from({ length: Math.floor(samples.length / 4800) }, (_, part) =>
    samples.subarray(part * 4800, part * 4800 + 4800),
  )
  const loudest = (tone: number) => Math.max(...moments.map((moment) => levelOf(moment, tone)))
  expect([loudest(440), loudest(880)]).toEqual([SILENT, HEARD])
})
