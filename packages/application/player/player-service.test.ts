import { expect, test } from 'vitest'
import type { PlayerSettings } from '#contracts/player/player-set.ts'
import type { PlayerEvent } from './player-event.ts'
import { createPlayerService } from './player-service.ts'

interface Sound {
  readonly trackId: string
  readonly name: string
  readonly duration: number
  position: number
  state: 'open' | 'playing' | 'paused' | 'released'
}

/** A player whose files are played to it. Every song lasts a hundred seconds and is named after its place. */
function setUp({ files = ['a', 'b', 'c'], stored }: { readonly files?: readonly string[]; readonly stored?: unknown } = {}) {
  const missing = new Set<string>()
  const sounds: Sound[] = []
  const levels = new Map<string, number>()
  const log: string[] = []
  const events: PlayerEvent[] = []
  const timers: (() => void)[] = []
  const draws: number[] = []
  let refusal: string | undefined
  let disk: Promise<void> | undefined
  let count = 0

  const act = (name: string, change: (sound: Sound) => void) => (sound: Sound) => {
    if (refusal === `${name} ${sound.trackId}`) throw new Error(refusal)
    if (sound.state === 'released') throw new Error(`${sound.trackId} is closed`)
    log.push(`${name} ${sound.trackId}`)
    change(sound)
  }
  const service = createPlayerService({
    decoder: {
      inspect: async (location) => ({ name: `${location.slice(1)}.mp3`, duration: 100 }),
      async prepare(location, { trackId }) {
        await disk
        const sound: Sound = { trackId, name: location, duration: 100, position: 0, state: 'open' }
        sounds.push(sound)
        return sound
      },
      release: (sound) => void (sound.state = 'released'),
      async play(sound) {
        await disk
        act('play', () => (sound.state = 'playing'))(sound)
      },
      pause: act('pause', (sound) => (sound.state = 'paused')),
      stop: (sound, isHeardOut) =>
        act(isHeardOut ? 'end' : 'stop', () => Object.assign(sound, { state: 'open', position: 0 }))(sound),
      seek: (sound, position) => void (sound.position = position),
      setLoop: () => undefined,
    },
    audioGraph: {
      async handle(command) {
        const { type, sourceId, level, durationMs } = command as {
          type: string
          sourceId: string
          level: number
          durationMs?: number
        }
        if (refusal === `level ${sourceId} ${level}`) throw new Error(refusal)
        if (type === 'audio.source.attach.v1') levels.set(sourceId, 1)
        else if (type === 'audio.source.detach.v1') levels.delete(sourceId)
        else {
          levels.set(sourceId, level)
          if (durationMs) log.push(`fade ${sourceId} to ${level} in ${durationMs}`)
        }
      },
    },
    pathResolver: { resolve: (location) => location, exists: (location) => !missing.has(location) },
    idFactory: () => `id-${++count}`,
    now: () => 'now',
    initialState: stored,
    schedule: (task, ms) => timers.push(() => (log.push(`after ${ms}`), task())),
    cancelSchedule: (timer) => (timers[timer - 1] = () => {}),
    random: () => draws.shift() ?? 0.5,
  })
  service.subscribe((event) => void events.push(event))
  const send = (type: string, fields: object = {}) =>
    service.handle({ type: `player.${type}.v1`, commandId: `c-${++count}`, createdAt: 'now', ...fields })
  const track = (id: string) => service.snapshot().tracks.find((one) => one.id === id)!

  return {
    service,
    send,
    track,
    missing,
    levels,
    log,
    events,
    draws,
    add: async () => {
      for (const name of files) await send('track.add', { location: `/${name}`, trackId: name })
    },
    set: (patch: Partial<PlayerSettings>) => send('settings.update', { patch }),
    play: (trackId: string, more: object = {}) => send('play', { trackId, ...more }),
    refuse: (what?: string) => (refusal = what),
    /** Files opened or begun from now on wait until the function that it answers is called. */
    sleep(): () => void {
      let wakeUp = () => {}
      disk = new Promise((resolve) => (wakeUp = resolve))
      return () => wakeUp()
    },
    open: () => sounds.filter(({ state }) => state !== 'released').map(({ trackId }) => trackId),
    playing: () => sounds.filter(({ state }) => state === 'playing').map(({ trackId }) => trackId),
    async runTimers() {
      for (const timer of timers.splice(0)) timer()
      await service.refreshAvailability([])
    },
    /** Everything that waits for its turn has had it. */
    settled: () => service.refreshAvailability([]),
  }
}

const order = ({ service }: ReturnType<typeof setUp>) => service.snapshot().playlists[0]?.trackIds.join(' ')

test('names decide the order until somebody moves a song, folders follow the songs without one', async () => {
  const player = setUp({ files: ['song 10', 'Яблоко', 'song 2', 'ÉTUDE', 'etude 1', 'ёлка'] })
  await player.add()
  expect(order(player)).toBe('ёлка Яблоко ÉTUDE etude 1 song 2 song 10')
  await player.send('group.add', { name: 'Перерыв', groupId: 'g', location: '/disk' })
  await player.send('track.group', { trackId: 'Яблоко', groupId: 'g' })
  await player.send('track.reorder', { trackId: 'song 10', targetId: 'ёлка' })
  await player.send('track.rename', { trackId: 'song 2', name: 'А' })
  expect(order(player)).toBe('song 10 ёлка ÉTUDE etude 1 song 2 Яблоко')
  await player.send('track.reorder', { trackId: 'ёлка', targetId: 'Яблоко', after: true })
  expect(player.track('ёлка').groupId).toBe('g')

  await player.send('group.add', { name: 'Again', location: '/disk' })
  await player.send('track.add', { location: '/song 2', groupId: 'g' })
  expect(player.events.at(-1)).toMatchObject({ type: 'player.track.duplicate.v1', track: { id: 'song 2', groupId: 'g' } })
  expect(player.service.snapshot()).toMatchObject({ playlists: [{ groups: [{ id: 'g' }] }], tracks: { length: 6 } })
})

test('songs cross: both sound until the longer fade is over, and then the old one lets go of its file', async () => {
  const player = setUp()
  await player.add()
  await player.set({ manualFadeOutMs: 2000, manualFadeInMs: 1000 })
  await player.play('a')
  player.log.length = 0
  await player.play('b')
  expect(player.log).toEqual(['play b', 'fade player:a to 0 in 2000', 'fade player:b to 1 in 1000'])
  expect([player.playing(), player.track('a').status]).toEqual([['a', 'b'], 'playing'])
  await player.runTimers()
  expect(player.log.slice(3)).toEqual(['after 2000', 'stop a'])
  expect([player.open(), player.levels.has('player:a'), player.track('a').status]).toEqual([['b'], false, 'ready'])
  expect(player.events.at(-1)).toMatchObject({ action: 'transition.finished' })

  await player.set({ manualFadeOut: false, manualFadeIn: false })
  await player.play('c')
  expect(Object.fromEntries(player.levels)).toEqual({ 'player:b': 0, 'player:c': 1 })
  await player.set({ manualTransitionEnabled: false })
  await player.play('a')
  expect(player.playing()).toEqual(['a'])
})

test('a thousand songs hold no more than a few files', async () => {
  const player = setUp({ files: Array.from({ length: 1000 }, (_, index) => `song ${index}`) })
  await player.add()
  expect(player.open()).toEqual([])
  for (const id of ['song 1', 'song 2', 'song 3']) await player.play(id)
  await player.runTimers()
  await player.send('seek', { trackId: 'song 9', position: 50 })
  expect(player.open()).toEqual(['song 3', 'song 9'])
  await player.play('song 9')
  expect(player.track('song 9').position).toBe(50)
})

test('a song that has ended begins anew, whatever has been made ready since', async () => {
  const player = setUp()
  await player.add()
  await player.set({ autoAdvanceEnabled: false })
  await player.play('a')
  player.service.observePlayback('a', 99.95, 100)
  await player.send('seek', { trackId: 'b', position: 30 })
  await player.service.ended('a')
  await player.play('b')
  expect([player.track('a').position, player.track('b').position]).toEqual([0, 30])
})

test('a start that fails leaves the song before it sounding', async () => {
  const player = setUp()
  await player.add()
  await player.set({ manualTransitionEnabled: false })
  await player.play('a')
  player.service.observePlayback('a', 30, 100)
  player.refuse('level player:b 1')
  await expect(player.play('b')).rejects.toMatchObject({
    code: 'PLAYER_PLAY_ROLLBACK_FAILED',
    cause: { message: 'level player:b 1' },
  })
  expect([player.playing(), player.levels.get('player:a'), player.service.snapshot().activeTrackId]).toEqual([['a'], 1, 'a'])
  player.refuse('play b')
  await expect(player.play('b')).rejects.toThrow('play b')
  expect(player.track('a')).toMatchObject({ status: 'playing', position: 30 })
})

test('a damaged song that was drawn by lot is not drawn for ever', async () => {
  const player = setUp()
  await player.add()
  await player.set({ shuffle: true })
  await player.play('a')
  player.refuse('play b')
  player.draws.push(0)
  player.service.observePlayback('a', 97, 100)
  await player.settled()
  await expect(player.service.advance()).rejects.toThrow('play b')
  await player.service.advance()
  expect(player.service.snapshot().activeTrackId).toBe('c')
})

test.each([
  ['the next one', 'off', 'play b'],
  ['its repetition', 'track', 'play a'],
] as const)('a song that has ended is not said to play when %s fails', async (_, repeat, refusal) => {
  const player = setUp()
  await player.add()
  await player.set({ repeat })
  await player.play('a')
  player.refuse(refusal)
  await expect(player.service.ended('a')).rejects.toThrow(refusal)
  expect(player.events.at(-1)).toMatchObject({ action: 'ended', state: { tracks: [{ id: 'a', status: 'ready' }, {}, {}] } })
})

test.each([
  { settings: {}, steps: ['ended a', 'ended b', 'ended c'], playing: [], active: null },
  { settings: { autoAdvanceEnabled: false }, steps: ['ended a'], playing: ['a'], active: 'a' },
  { settings: { repeat: 'track' }, steps: ['ended a'], playing: ['a'], active: 'a' },
  { settings: { repeat: 'playlist' }, steps: ['ended a', 'ended b', 'ended c'], playing: ['a'], active: 'a' },
  { settings: {}, steps: ['back'], playing: [], active: null },
  { settings: { repeat: 'playlist' }, steps: ['back'], playing: ['c'], active: 'c' },
  { settings: {}, steps: ['lose /b', 'ended a'], playing: ['c'], active: 'c' },
  { settings: { shuffle: true }, steps: ['next'], playing: ['c'], active: 'c' },
] as const)('with $settings: $steps leads to $playing', async ({ settings, steps, playing, active }) => {
  const player = setUp()
  await player.add()
  await player.set({ manualTransitionEnabled: false, ...settings })
  await player.play('a')
  for (const step of steps) {
    const [what, who = ''] = step.split(' ')
    if (what === 'ended') await player.service.ended(who)
    else if (what === 'lose') player.missing.add(who)
    else await player.service.advance(what === 'back' ? -1 : 1)
  }
  expect([player.playing(), player.service.snapshot().activeTrackId]).toEqual([playing, active])
})

test('a segment ends where it should, repeats from its start, and cue points begin inside it', async () => {
  const player = setUp()
  await player.add()
  await player.send('track.edit', { trackId: 'a', edit: { start: 10, end: 50, cues: [20, null, 49] } })
  await player.send('cue.play', { trackId: 'a', index: 2 })
  expect(player.track('a').position).toBe(49)
  await expect(player.send('cue.play', { trackId: 'a', index: 1 })).rejects.toMatchObject({ code: 'PLAYER_CUE_UNASSIGNED' })
  await player.send('loop.set', { trackId: 'a', enabled: true })
  player.service.observePlayback('a', 50.01, 100)
  await player.settled()
  expect(player.track('a')).toMatchObject({ position: 10, status: 'playing' })
  await player.send('seek', { trackId: 'a', position: 99 })
  expect(player.track('a').position).toBe(50)
  await player.send('loop.set', { trackId: 'a', enabled: false })
  player.service.observePlayback('a', 50, 100)
  await player.settled()
  expect(player.playing()).toEqual(['b'])
})

test('the last song is heard to its end, but is silent at once when the operator wants the next one', async () => {
  const player = setUp()
  await player.add()
  await player.play('c')
  await player.service.ended('c')
  expect(player.log.at(-1)).toBe('end c')
  await player.play('c')
  await player.service.advance(1)
  expect(player.log.at(-1)).toBe('stop c')
})

test('near its end a song crosses by itself, once, and the next one is open before', async () => {
  const player = setUp()
  await player.add()
  await player.set({ autoTransitionEnabled: true, autoFadeOutMs: 2000, autoFadeInMs: 1000 })
  await player.play('a')
  player.service.observePlayback('a', 95.5, 100)
  await player.settled()
  expect([player.open(), player.playing()]).toEqual([['a', 'b'], ['a']])
  for (const position of [98, 98.02, 98.04]) player.service.observePlayback('a', position, 100)
  await player.settled()
  expect(player.playing()).toEqual(['a', 'b'])
  expect(player.log.filter((line) => line.startsWith('fade'))).toHaveLength(2)
  expect(player.events.at(-1)).toMatchObject({ action: 'auto-transition', trackId: 'b' })
})

test('a file that goes away plays on, is said to be missing, and comes back', async () => {
  const player = setUp()
  await player.add()
  await player.play('a')
  for (const location of ['/a', '/b']) player.missing.add(location)
  await player.service.refreshAvailability()
  expect([player.playing(), player.track('a').status, player.track('b').status]).toEqual([['a'], 'playing', 'missing'])
  player.missing.delete('/a')
  await player.send('seek', { trackId: 'a', position: 30 })
  expect([player.playing(), player.track('a').position]).toEqual([['a'], 30])
  player.missing.add('/a')
  await player.send('stop', { trackId: 'a' })
  await expect(player.play('a')).rejects.toMatchObject({ code: 'PLAYER_TRACK_MISSING' })
  player.missing.clear()
  await player.service.refreshAvailability()
  expect(player.track('b')).toMatchObject({ status: 'unloaded', available: true, error: undefined })
  await player.play('a')
  expect(player.playing()).toEqual(['a'])
})

test('silence and volume do not wait for a disk that wakes up, and what it was to play does not begin afterwards', async () => {
  const player = setUp()
  await player.add()
  await player.play('a')
  const wakeUp = player.sleep()
  const pressed = [player.play('b'), player.service.advance(), player.send('stop', { trackId: 'a' })]
  await player.set({ volume: 20 })
  expect([player.playing(), player.levels.get('player')]).toEqual([[], 0.2])
  wakeUp()
  await Promise.all(pressed)
  expect([player.playing(), player.track('a').status, player.service.snapshot().activeTrackId]).toEqual([[], 'ready', null])
})

test('the lists do not wait for a disk that wakes up', async () => {
  const { add, play, send, sleep, track } = setUp()
  await add()
  const wakeUp = sleep()
  const begun = play('a')
  await send('track.mark', { trackId: 'b', used: true })
  expect(track('b').used).toBe(true)
  wakeUp()
  await begun
})

test('who names another song while a disk wakes up does not hear the first one before it', async () => {
  const { add, play, sleep, log, playing } = setUp()
  await add()
  await play('a')
  const wakeUp = sleep()
  const both = Promise.all([play('b'), play('c')])
  wakeUp()
  await both
  expect(log).not.toContain('play b')
  expect(playing()).toEqual(['a', 'c'])
})

test('who wants silence while the next song is just beginning does not hear that one either', async () => {
  const player = setUp()
  await player.add()
  await player.play('a')
  await player.send('seek', { trackId: 'b', position: 0 })
  const wakeUp = player.sleep()
  const ended = player.service.ended('a')
  await new Promise(setImmediate)
  const stopped = player.send('stop', { trackId: 'a' })
  await new Promise(setImmediate)
  wakeUp()
  await Promise.all([ended, stopped])
  expect([player.playing(), player.service.snapshot().activeTrackId]).toEqual([[], null])
})

test('a damaged set is taken over as far as it makes sense, but restored only whole', async () => {
  const stored = {
    activePlaylistId: 'second',
    settings: { volume: 150, manualFadeInMs: 70, repeat: 'no' },
    playlists: [
      { id: 'first', name: '', trackIds: ['a', 'nobody', 'a'], groups: [{ id: 'g', name: 'G' }, { id: 'g', name: 'H' }, null] },
      { id: 'second', name: 'Second', trackIds: ['a', 'b'] },
      { id: 'first' },
      null,
    ],
    tracks: [
      { id: 'a', location: '/music/a.mp3', groupId: 'g', edit: { start: 5, end: 2 }, status: 'playing', position: 40 },
      { id: 'b', location: '/b', name: 'B', groupId: 'g', available: false },
      { id: 'c' },
    ],
  }
  const { service } = setUp({ stored })
  const before = service.snapshot()
  expect(before).toMatchObject({
    revision: 0,
    activePlaylistId: 'second',
    settings: { volume: 100, manualFadeInMs: 70, repeat: 'off' },
    playlists: [
      { id: 'first', name: 'Плейлист', trackIds: ['a'], groups: [{ name: 'G' }] },
      { id: 'second', trackIds: ['b'] },
    ],
    tracks: [
      { id: 'a', name: 'a.mp3', groupId: 'g', position: 0, status: 'unloaded', available: null },
      { id: 'b', groupId: null, status: 'missing' },
    ],
  })
  expect(before.tracks[0]).not.toHaveProperty('edit')
  await expect(service.restoreProfile(stored)).rejects.toThrow('Плейлисты набора повреждены.')
  expect(service.snapshot()).toBe(before)
  await service.restoreProfile({ playlists: [{ id: 'p', name: 'P', trackIds: ['t'] }], tracks: [{ id: 't', location: '/t' }] })
  expect(service.snapshot()).toMatchObject({ revision: 1, activePlaylistId: 'p', tracks: [{ id: 't', name: 't' }] })
})

test('what is removed falls silent, the last playlist leaves a new one, and after its end the player refuses', async () => {
  const player = setUp()
  await player.add()
  await player.play('a')
  await player.send('playlist.remove', { playlistId: 'main' })
  expect(player.open()).toEqual([])
  expect(player.service.snapshot()).toMatchObject({
    activeTrackId: null,
    tracks: [],
    playlists: [{ id: 'main', name: 'Основной' }],
  })
  await player.service.dispose()
  await expect(player.send('playlist.add', { name: 'x' })).rejects.toMatchObject({ code: 'PLAYER_DISPOSED' })
})

test('a song whose file is away does not keep the one from beginning that was named before', async () => {
  const { add, play, sleep, playing, missing, service } = setUp()
  await add()
  missing.add('/b')
  await service.refreshAvailability()
  const wakeUp = sleep()
  const both = Promise.all([play('a'), expect(play('b')).rejects.toThrow('не найден')])
  wakeUp()
  await both
  expect(playing()).toEqual(['a'])
})
