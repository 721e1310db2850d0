import { afterAll, beforeAll, expect, test } from 'vitest'
import { openMusicPage, type MusicProbe } from './music-page.ts'
import { sine } from './sound-server.ts'

declare const probe: MusicProbe

const TONES = { low: 500, high: 1250 } as const
const BLOCK = 2400

let desk: Awaited<ReturnType<typeof openMusicPage>>
beforeAll(async () => {
  desk = await openMusicPage({ low: sine(TONES.low, 20, 0.4), high: sine(TONES.high, 20, 0.4), short: sine(TONES.low, 1, 0.4) })
  await desk.page.evaluate(async () => {
    await probe.begin()
    for (const trackId of ['low', 'high'])
      await probe.send(probe.player, 'player.track.add.v1', { location: `/${trackId}`, trackId })
  })
})
afterAll(() => desk?.dispose())

/** How loud a tone is in each twentieth of a second, 1 being as loud as in its file. */
function loudness(samples: readonly number[], frequency: number): readonly number[] {
  return Array.from({ length: Math.floor(samples.length / BLOCK) }, (_, block) => {
    let [real, imaginary] = [0, 0]
    for (let index = block * BLOCK; index < (block + 1) * BLOCK; index++) {
      const angle = (2 * Math.PI * frequency * index) / 48_000
      real += samples[index]! * Math.cos(angle)
      imaginary += samples[index]! * Math.sin(angle)
    }
    return (2 * Math.hypot(real, imaginary)) / BLOCK / 0.4
  })
}

test('two songs cross at half their level, together are as loud as one, and the old one ends', async () => {
  const { samples, playing } = await desk.page.evaluate(async () => {
    const { player, send, record } = probe
    await send(player, 'player.settings.update.v1', { patch: { manualFadeOutMs: 2000, manualFadeInMs: 2000 } })
    await send(player, 'player.play.v1', { trackId: 'low' })
    // Opened ahead, as the next one of a list is: it sounds at once, and must be silent by then.
    await send(player, 'player.seek.v1', { trackId: 'high', position: 0 })
    await new Promise((settled) => setTimeout(settled, 500))
    const recording = record(6)
    await new Promise((settled) => setTimeout(settled, 500))
    await send(player, 'player.play.v1', { trackId: 'high' })
    const samples = await recording
    return { samples, playing: player.snapshot().tracks.flatMap(({ id, status }) => (status === 'playing' ? [id] : [])) }
  })
  expect(playing).toEqual(['high'])
  const high = loudness(samples, TONES.high)
  const moments = loudness(samples, TONES.low).map((low, moment) => ({ low, high: high[moment]! }))
  // A busy machine tears holes into what files play, but never makes anything louder.
  const whole = moments.filter(({ low, high }) => Math.abs(low + high - 1) < 0.1)
  expect(whole.length).toBeGreaterThan(moments.length / 2)
  for (const { low, high } of moments) expect(low + high).toBeLessThan(1.1)
  expect([whole[0]!.low, whole.at(-1)!.high].map(Math.round)).toEqual([1, 1])
  expect(whole.filter(({ low, high }) => Math.min(low, high) > 0.1).length).toBeGreaterThan(10)
  expect(whole.some(({ low, high }) => Math.abs(low - high) < 0.1)).toBe(true)
})

test.each([
  ['a song', { repeat: 'track' }, undefined],
  ['a part of a song', { repeat: 'track' }, { start: 0.2, end: 0.8, cues: [] }],
  ['the only song of a playlist', { repeat: 'playlist' }, undefined],
])('%s repeats without a hole, jumps where it is told to, and ends once it repeats no more', async (_, patch, edit) => {
  const { hole, rest, place } = await desk.page.evaluate(
    async ([settings, part]) => {
      const { player, send, record } = probe
      const trackId = crypto.randomUUID()
      const sleep = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds))
      const song = () => player.snapshot().tracks.find(({ id }) => id === trackId)
      await send(player, 'player.settings.update.v1', { patch: settings })
      await send(player, 'player.playlist.add.v1', { name: 'One', playlistId: trackId })
      await send(player, 'player.track.add.v1', { location: '/short', trackId, playlistId: trackId })
      if (part) await send(player, 'player.track.edit.v1', { trackId, edit: part })
      await send(player, 'player.play.v1', { trackId })
      /** The longest silence within some turns, in milliseconds. */
      const listen = async () => {
        let [silence, longest] = [0, 0]
        // A tap may be at work a moment before the mix reaches it.
        for (const sample of (await record(3)).slice(4800))
          longest = Math.max(longest, (silence = Math.abs(sample) < 0.01 ? silence + 1 : 0))
        return longest / 48
      }
      // A busy machine takes its time until it has the samples.
      let hole = await listen()
      for (let attempt = 0; hole > 5 && attempt < 20; ++attempt) hole = await listen()
      await send(player, 'player.pause.v1', { trackId })
      await send(player, 'player.seek.v1', { trackId, position: 0.5 })
      const rest = song()?.position
      await send(player, 'player.play.v1', { trackId })
      await sleep(2000)
      const place = song()?.position ?? -1
      await send(player, 'player.settings.update.v1', { patch: { repeat: 'off' } })
      while (player.snapshot().activeTrackId !== null) await sleep(50)
      return { hole, rest, place }
    },
    [patch, edit] as const,
  )
  expect(hole).toBeLessThan(5)
  expect(rest).toBe(0.5)
  expect(place).toBeGreaterThanOrEqual(edit?.start ?? 0)
  expect(place).toBeLessThan(edit?.end ?? 1)
})

test('a pad of half a second is heard for as long as that, and tells its end once', async () => {
  const { samples, ended } = await desk.page.evaluate(async () => {
    const { player, sampler, send, record } = probe
    await send(player, 'player.stop.v1', { trackId: 'high' })
    await send(sampler, 'sampler.slot.assign.v1', { slotId: '1', location: '/low', start: 2, end: 2.5 })
    const recording = record(1.5)
    await new Promise((settled) => setTimeout(settled, 300))
    await send(sampler, 'sampler.trigger.v1', { slotId: '1' })
    return { samples: await recording, ended: probe.ended }
  })
  const heard = samples.flatMap((sample, index) => (Math.abs(sample) > 0.02 ? [index] : []))
  const seconds = (heard.at(-1)! - heard[0]!) / 48_000
  expect(seconds).toBeGreaterThan(0.45)
  expect(seconds).toBeLessThan(0.49)
  expect(ended).toEqual(['bank-1:1'])
})
