import { PLAYER_SETTINGS } from '#contracts/player/player-set.ts'
import { openMusicPage, type MusicProbe } from '../../tests/music-page.ts'
import { openSoundServer, sine } from '../../tests/sound-server.ts'
import { startStudio, temporaryFolder } from '../../tests/studio.ts'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

declare const probe: MusicProbe

const PRESSES = 20
const SONGS = 3000

/** From the press on a pad that is ready until it is heard. */
async function pads() {
  const server = await openSoundServer()
  const desk = await openMusicPage({ gong: sine(500, 2) }, { sounding: true })
  try {
    return await desk.page.evaluate(async (presses) => {
      const { sampler, send, heardAfter, begin } = probe
      await begin()
      await send(sampler, 'sampler.slot.assign.v1', { slotId: '1', location: '/gong', start: 0.5, end: 0.8 })
      await send(sampler, 'sampler.settings.update.v1', { patch: { mode: 'one-shot' } })
      const delays = []
      for (let press = 0; press < presses; press++) {
        delays.push(await heardAfter(() => send(sampler, 'sampler.trigger.v1', { slotId: '1' })))
        await new Promise((settled) => setTimeout(settled, 700))
        await send(sampler, 'sampler.stop.v1', { slotId: '1' })
      }
      const middle = (values: readonly number[]) => values.toSorted((a, b) => a - b)[presses >> 1] ?? NaN
      return { mix: middle(delays.map(({ mix }) => mix)), hall: middle(delays.map(({ hall }) => hall)) }
    }, PRESSES)
  } finally {
    await desk.dispose()
    await server.close()
  }
}

/** From the press on the player's tab until its songs are shown. */
async function playlist(): Promise<number> {
  const folder = await temporaryFolder()
  const tracks = Array.from({ length: SONGS }, (_, index) => ({
    id: `track-${index}`,
    name: `Песня ${index}`,
    location: `/music/Песня ${index}.mp3`,
    duration: 200,
  }))
  const playlists = [{ id: 'main', name: 'Основной', trackIds: tracks.map(({ id }) => id) }]
  const stored = { version: 1, name: 'player', value: { playlists, tracks, settings: PLAYER_SETTINGS } }
  const profiles = join(folder, 'data', 'lyr-profiles')
  await mkdir(profiles, { recursive: true })
  await writeFile(join(profiles, 'player.v1.json'), JSON.stringify(stored))
  const studio = await startStudio({ folder })
  try {
    return await studio.page.evaluate(async (songs) => {
      const start = performance.now()
      document.querySelector<HTMLElement>('#playerModeBtn')?.click()
      await new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown)))
      const time = performance.now() - start
      // Only those in sight are there.
      const row = document.querySelector<HTMLElement>('.music-track')
      return row && Math.round((row.parentElement?.scrollHeight ?? 0) / row.offsetHeight) === songs ? time : NaN
    }, SONGS)
  } finally {
    await studio.dispose()
    await rm(folder, { recursive: true, force: true })
  }
}

export async function rows() {
  const { mix, hall } = await pads()
  return [
    { name: 'A ready pad from its key to the mix of the recording: middle', value: mix, unit: 'ms', goal: '< 30' },
    { name: 'the same to the hall', value: hall, unit: 'ms', goal: '< 100' },
    { name: `A playlist of ${SONGS} songs opens`, value: await playlist(), unit: 'ms', goal: '< 300' },
  ]
}
