import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { RecordOutputSnapshot } from '#contracts/record/record-output-snapshot.ts'
import { addAllOf } from '../../tests/choose-file.ts'
import { startMonitors } from '../../tests/monitors.ts'
import { openSoundServer } from '../../tests/sound-server.ts'
import { startStudio, type Studio } from '../../tests/studio.ts'
import { coresOf, holdingsOf, processesUnder } from './studio-use.ts'

/** MINUTES=10 npm run bench -- recording */
const MINUTES = Number(process.env['MINUTES'] ?? 1)

function makeFilm(folder: string): string {
  const materials = join(folder, 'materials')
  mkdirSync(materials)
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=60', '-f', 'lavfi', '-i', 'sine=440:r=48000']
  const codecs = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac']
  const minute = join(folder, 'minute.mp4')
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '60', ...codecs, minute])
  // It must not end before the recording.
  const again = ['-stream_loop', String(Math.ceil(MINUTES) + 1), '-i', minute, '-c', 'copy']
  execFileSync('ffmpeg', ['-v', 'error', ...again, join(materials, 'film.mp4')])
  return materials
}

const record = ({ page }: Studio, verb: string) =>
  page.evaluate((type) => window.lyrStudio2.record.command<RecordOutputSnapshot>({ type }), `record.${verb}.v1`)

/** Frames that the file lacks for its length. */
function lostFrames(path: string): number {
  const probe = execFileSync('ffprobe', [
    '-v',
    'error',
    '-select_streams',
    'v',
    '-show_entries',
    'packet=pts_time',
    '-of',
    'csv=p=0',
    path,
  ])
  const times = probe.toString().split('\n').filter(Boolean).map(Number.parseFloat)
  return Math.round(((times.at(-1) ?? 0) - (times[0] ?? 0)) * 30) + 1 - times.length
}

/** What it costs to record a show beside everything else. */
export const rows = async () => {
  const sound = await openSoundServer()
  const monitors = await startMonitors([
    { width: 1600, height: 900 },
    { width: 1920, height: 1080 },
  ])
  const studio = await startStudio({ display: monitors.display })
  studio.page.setDefaultTimeout(300_000)
  try {
    await addAllOf(studio, makeFilm(studio.folder))
    await studio.page.locator('.media-item.ready:visible .media-preview').click()
    await studio.page.locator('.efir-btn').click()
    await studio.page.locator('#sceneTake').click()
    await studio.page.evaluate(
      (directory) => window.lyrStudio2.recordSettings.save({ directory }),
      join(studio.folder, 'recordings'),
    )
    await sleep(5000)
    const before = await coresOf(studio, 15)
    await record(studio, 'start')
    const cores = await coresOf(studio, MINUTES * 60)
    const megabytes = processesUnder(studio.process.pid ?? 0).reduce((sum, id) => sum + holdingsOf(id).megabytes, 0)
    const { lastResult } = await record(studio, 'stop')
    const name = '1080p60 film on Program, on a display and recorded at 1080p30 with sound'
    return [
      { name, value: cores, unit: 'cores', goal: '< 2.5' },
      { name: '  the same without the recording', value: before, unit: 'cores' },
      { name: '  memory of all processes', value: megabytes, unit: 'MB', goal: '< 1300' },
      { name: `  frames lost in ${MINUTES} min`, value: lostFrames(lastResult?.path ?? ''), unit: '', goal: '<= 0' },
    ]
  } finally {
    await studio.dispose()
    await monitors.dispose()
    await sound.close()
  }
}
