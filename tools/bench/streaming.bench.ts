import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { addAllOf } from '../../tests/choose-file.ts'
import { makeNumberedVideo } from '../../tests/decoder.ts'
import { openKeyring } from '../../tests/keyring.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { readReceived, startRtmpServer } from '../../tests/rtmp-server.ts'
import { openSoundServer } from '../../tests/sound-server.ts'
import { startStudio, type Studio } from '../../tests/studio.ts'
import { coresOf, holdingsOf, processesUnder } from './studio-use.ts'

/** MINUTES=10 npm run bench -- streaming */
const MINUTES = Number(process.env['MINUTES'] ?? 1)
const PROGRAM = { width: 1920, height: 1080 }
const PROFILE = { ...PROGRAM, fps: 30, videoBitrateKbps: 6000 }

async function useOf(studio: Studio) {
  const cores = await coresOf(studio, MINUTES * 60)
  const holdings = processesUnder(studio.process.pid ?? 0).map(holdingsOf)
  return { cores, megabytes: holdings.reduce((sum, { megabytes }) => sum + megabytes, 0) }
}

/** A film that lasts as long as everything here. */
function makeFilm(folder: string): void {
  const short = join(folder, 'short.mp4')
  makeNumberedVideo(short, PROGRAM)
  const repeated = ['-stream_loop', String(Math.ceil((2 * MINUTES + 5) * 6)), '-i', short, '-c', 'copy']
  execFileSync('mkdir', ['-p', join(folder, 'materials')])
  execFileSync('ffmpeg', ['-v', 'error', ...repeated, join(folder, 'materials', 'film.mp4')])
}

/** A film on Program and on one display, recorded, then with a stream of its own beside the recording. */
export const rows = async () => {
  const monitors = await startMonitors([{ width: 1600, height: 900 }, PROGRAM])
  const [sound, keyring] = [await openSoundServer(), await openKeyring()]
  const studio = await startStudio({ display: monitors.display, environment: keyring.environment })
  const server = await startRtmpServer(studio.folder)
  const { page } = studio
  page.setDefaultTimeout(300_000)
  const panel = page.locator('#streamWorkspacePanel')
  try {
    makeFilm(studio.folder)
    await addAllOf(studio, join(studio.folder, 'materials'))
    await page.locator('.media-item.ready:visible').click()
    await page.locator('#sceneTake').click()
    await page.locator('.efir-btn').click()
    await page.evaluate(
      async ({ profile, directory, endpoint }) => {
        await window.lyrStudio2?.recordSettings.save({ directory, profile })
        const destinations = [{ id: 'a', enabled: true, endpoint, secret: 'key' }]
        await window.lyrStudio2?.streamSettings.save({ profile, destinations, replaceDestinations: true })
      },
      { profile: PROFILE, directory: studio.folder, endpoint: server.endpoint },
    )
    await page.locator('#streamWorkspaceBtn').click()
    await panel.getByRole('button', { name: 'Начать запись' }).click()
    await panel.getByRole('button', { name: 'Остановить запись' }).waitFor()
    const recorded = await useOf(studio)
    await panel.getByRole('button', { name: 'Начать трансляцию' }).click()
    await server.streamStart()
    const both = await useOf(studio)

    const received = server.streamEnd()
    await panel.getByRole('button', { name: 'Остановить трансляцию' }).click()
    await received
    const { frames } = await readReceived(server.files().at(-2) ?? '')
    const expected = ((frames.at(-1) ?? 0) - (frames[0] ?? 0)) * PROFILE.fps + 1
    return [
      {
        name: 'a 1080p60 film on Program and a display, recorded at 1080p30',
        value: recorded.cores,
        unit: 'cores',
        goal: '< 2.5',
      },
      { name: '  memory, shared memory counted once', value: recorded.megabytes, unit: 'MB', goal: '< 1300' },
      { name: '  with a stream at 1080p30 beside it', value: both.cores, unit: 'cores', goal: '< 3.5' },
      { name: '  memory with the stream', value: both.megabytes, unit: 'MB' },
      {
        name: `  frames that the stream lost in ${MINUTES} min`,
        value: Math.round(expected - frames.length),
        unit: '',
        goal: '<= 0',
      },
    ]
  } finally {
    await studio.dispose()
    await server.kill()
    await monitors.dispose()
    await sound.close()
    await keyring.close()
  }
}
