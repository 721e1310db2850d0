/*
 * Takes one studio through an evening with two disasters and checks what survives each. Songs, a
 * cue point, the volume and a pad are set up by hand, and the test waits until they are on disk.
 * Then the page is crashed while music plays, and after that the whole process is killed. A second
 * studio on the same folder must show everything again, so the first must have exited before it
 * starts.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { chooseFile } from './choose-file.ts'
import { sine } from './sound-server.ts'
import { startStudio, temporaryFolder, until } from './studio.ts'
import { waveFile } from './wave-file.ts'

test('music goes on after a lost page, and a studio that was killed is followed by one with its songs, their cue points, the volume and the pads', async () => {
  const [folder, music] = [await temporaryFolder(), await mkdtemp(join(tmpdir(), 'lyr-songs-'))]
  // The names tell an order by number (01, 2, 10) from one by text (01, 10, 2). Song 10 lasts a
  // minute, so that it is still playing after the page is lost.
  for (const name of ['10', '2', '01'])
    await writeFile(join(music, `${name}.wav`), waveFile(sine(440, name === '10' ? 60 : 3.0006)))
  let studio = await startStudio({ folder })
  // Reads the variable at each call, so it follows studio to the new page and to the second
  // studio.
  const names = () => studio.page.locator('.music-track-name').allTextContents()
  try {
    const { page } = studio
    await page.locator('#playerModeBtn').click()
    const waveform = page.locator('#musicWaveform')
    for (const name of ['10', '01', '2']) {
      await (name === '10' ? waveform.press('Enter') : waveform.dblclick())
      await chooseFile(studio, join(music, `${name}.wav`))
      await page.getByText(name, { exact: true }).first().waitFor()
    }
    await page.locator('.music-track-select').first().click({ button: 'right' })
    await page.getByText('Настроить трек').click()
    await page.getByLabel('Точка 3, секунды').fill('1.5')
    await page.getByLabel('Положение на шкале').press('End')
    await page.locator('.editor-bound button').last().click()
    await page.locator('.track-editor [type=submit]').click()
    await page.locator('.music-cue').waitFor()
    await page.locator('#musicVolume').click()
    await page.locator('#musicVolume').fill('40')
    // The next slide of a clicker must not make the hall quieter.
    await page.keyboard.press('PageDown')
    await page.locator('#samplerModeBtn').click()
    await page.locator('[data-pad="10"]').dblclick()
    await chooseFile(studio, join(music, '2.wav'))
    await page.locator('[data-pad="10"]:not(.is-free)').waitFor()
    // A set that isn't written yet reads as an empty text, so the waiting goes on instead of
    // failing.
    const stored = (set: string) => readFile(join(folder, `data/lyr-profiles/${set}.v1.json`), 'utf8').catch(() => '')
    // The \b keeps 400 from passing for 40. Both sets must be on disk here, as a killed process
    // can't save anything more.
    await until(async () => /"volume":40\b/.test(await stored('player')) && (await stored('sampler')).includes('2.wav'), {
      what: 'The writing of both sets',
    })
    await page.locator('#playerModeBtn').click()
    // The last in the list is 10, the long song.
    await page.locator('.music-track-select').last().click()
    await page.locator('[data-player-command=play]').click()
    await until(async () => (await stored('player')).includes('"playing"'), { what: 'The music' })
    const session = await page.context().newCDPSession(page)
    // A crashed page may never answer, so the command isn't awaited, and its failure is swallowed
    // so as not to fail the test.
    session.send('Page.crash').catch(() => undefined)
    // Only the page is new. The process and its exit promise are carried over, and both are needed
    // for the kill below.
    studio = { ...studio, page: await studio.reconnect() }
    await studio.page.locator('#playerModeBtn').click()
    await studio.page.locator('#musicWaveformTitle').getByText('10').waitFor()
    await studio.page.locator('[data-player-command=play].active').waitFor()
    studio.process.kill('SIGKILL')
    // The next studio uses the same folder, so the old one must be gone first.
    await studio.exited

    studio = await startStudio({ folder })
    await studio.page.locator('#playerModeBtn').click()
    await until(async () => (await names()).length === 3)
    expect(await names()).toEqual(['01', '2', '10'])
    await studio.page.locator('.music-track-select').first().click()
    await studio.page.locator('.music-cue').waitFor()
    expect(await studio.page.locator('.music-cue').allTextContents()).toEqual(['3'])
    expect(await studio.page.locator('#musicVolumeValue').textContent()).toBe('40%')
    await studio.page.locator('#samplerModeBtn').click()
    expect(await studio.page.locator('.sampler-pad:not(.is-free)').allTextContents()).toEqual(['2'])
  } finally {
    // Whichever studio is current by now, the first or the second, is stopped before its folder
    // goes.
    await studio.dispose()
    for (const one of [folder, music]) await rm(one, { recursive: true, force: true })
  }
})
