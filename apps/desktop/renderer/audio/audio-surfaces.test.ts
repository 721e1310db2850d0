import { expect, test } from 'vitest'
import type { AudioPlayer } from './audio-player.ts'
import { createAudioPreparations } from './audio-preparations.ts'
import { createAudioSurfaces } from './audio-surfaces.ts'

test('a sound is heard also when its button is pressed while it comes on air, and the one before it is not', async () => {
  const heard = new Set<string>()
  const createPlayer = (_surface: string, materialId: string) => {
    const player: Partial<AudioPlayer> = {
      materialId,
      element: { play: async () => {}, pause() {} } as HTMLAudioElement,
      metadata: Promise.resolve(),
      isReleased: () => false,
      setLoop() {},
      moveTo() {},
      duration: () => 60,
      async bind(_settings, { staged = false } = {}) {
        await new Promise((resolve) => setTimeout(resolve))
        if (!staged) heard.add(materialId)
      },
      silence: async () => void heard.delete(materialId),
      release: () => void heard.delete(materialId),
    }
    return player as AudioPlayer
  }
  const surfaces = createAudioSurfaces({
    createPlayer,
    preparations: () => ({ owns: () => false }) as never,
    loudnessOf: () => ({}),
    changed() {},
    observe() {},
  })
  for (const materialId of ['first', 'second']) {
    const program = { kind: 'audio', materialId, position: 0, duration: 60, playing: true, settings: {} }
    const plan = surfaces.prepareSceneActivation({ program } as never)
    const taking = plan.activate()
    surfaces.begin('program')
    await taking
    expect([...heard]).toEqual([materialId])
    plan.commit(() => {})
    await plan.finalize?.()
  }
})

test.each(['ended', 'paused'])('a sound %s on Program while Preview changes is told of afterwards', async (state) => {
  const told: string[] = []
  const surfaces = createAudioSurfaces({
    createPlayer(_surface, materialId) {
      const element = { play: async () => {}, pause() {}, [state]: false }
      const player = { materialId, element, metadata: Promise.resolve(), setLoop() {}, moveTo() {}, bind: async () => {} }
      return { ...player, isReleased: () => false } as unknown as AudioPlayer
    },
    preparations: () => ({ owns: () => false }) as never,
    loudnessOf: () => ({}),
    changed() {},
    observe: (surface, { element }) => element[state as 'ended'] && told.push(surface),
  })
  const take = async (surface: string, meanwhile = () => {}) => {
    const song = { kind: 'audio', materialId: surface, position: 0, duration: 60, playing: true, settings: {} }
    const plan = surfaces.prepareSceneActivation({ [surface]: song } as never)
    await plan.activate()
    meanwhile()
    plan.commit(() => {})
  }
  await take('program')
  expect(told).toEqual([])
  await take('preview', () => void Object.assign(surfaces.places.program.player?.element ?? {}, { [state]: true }))
  expect(told).toEqual(['program'])
})

test('a take that fails while another project is opened ends all the same', async () => {
  const surfaces = createAudioSurfaces({
    createPlayer(_surface, materialId) {
      let isReleased = false
      // As browsers do: what has no file any more neither plays nor refuses to.
      const play = () => (isReleased ? new Promise(() => undefined) : Promise.resolve())
      const player = { materialId, element: { play, pause() {} }, metadata: Promise.resolve(), setLoop() {}, moveTo() {} }
      const release = () => void (isReleased = true)
      return { ...player, bind: async () => {}, isReleased: () => isReleased, release } as unknown as AudioPlayer
    },
    preparations: () => ({ find: () => undefined, owns: () => false }) as never,
    loudnessOf: () => ({}),
    changed() {},
    observe() {},
  })
  const song = { kind: 'audio', materialId: 'song', position: 0, duration: 60, playing: true, settings: {} }
  const first = surfaces.prepareSceneActivation({ program: song } as never)
  await first.activate()
  first.commit(() => {})
  const next = surfaces.prepareSceneActivation({ program: { ...song, audioSourceToken: 'gone' } } as never)
  surfaces.release('program')
  await expect(next.activate()).rejects.toThrow('AUDIO_PREPARED_SOURCE_MISSING')
  await next.rollback()
  expect(surfaces.places.program).toEqual({})
})

test('a song that was paused stays so when it is shown anew as it stood before', async () => {
  const element = {
    paused: true,
    play: async () => void (element.paused = false),
    pause: () => void (element.paused = true),
  }
  const surfaces = createAudioSurfaces({
    createPlayer(_surface, materialId) {
      const player = { materialId, element, metadata: Promise.resolve(), setLoop() {}, moveTo() {}, bind: async () => {} }
      return { ...player, isReleased: () => false } as unknown as AudioPlayer
    },
    preparations: () => ({ owns: () => false }) as never,
    loudnessOf: () => ({}),
    changed() {},
    observe() {},
  })
  const program = { kind: 'audio', materialId: 'song', position: 0, duration: 60, playing: true, settings: {} }
  const show = () => surfaces.prepareSceneActivation({ program } as never).activate()
  await show()
  expect(element.paused).toBe(false)
  const isPressedLast = surfaces.begin('program')
  element.pause()
  await show()
  expect([element.paused, isPressedLast()]).toEqual([true, true])
})

test('a song of a composition follows its fader also while that comes on air', async () => {
  let volume = 100
  let heard: unknown
  const player = {
    materialId: 'song',
    element: { play: async () => {}, pause() {} },
    isReleased: () => false,
    isHeard: () => true,
    setLoop() {},
    moveTo() {},
    bind: async (settings: { readonly volume: number }) => void (heard = settings.volume),
  }
  const surfaces = createAudioSurfaces({
    createPlayer: () => expect.fail(),
    preparations: () => ({ find: () => ({ surface: 'program', materialId: 'song', player }) }) as never,
    loudnessOf: () => ({ volume }),
    changed() {},
    observe() {},
  })
  const presentation = { kind: 'audio', audioSourceToken: 'ready', position: 0, playing: true, settings: {} }
  const program = { kind: 'composition', materialId: 'both', layers: [{ id: 'window', materialId: 'song', presentation }] }
  await surfaces.prepareSceneActivation({ program } as never).activate()
  volume = 30
  await surfaces.setLoudness('song')
  expect(heard).toBe(30)
})

test.each([
  ['goes on while the composition around it is changed', false, ['begins']],
  ['begins anew when its composition is taken again', true, ['begins', 'falls silent', 'begins', 'is let go']],
])('a song %s', async (_, forceNew, expected) => {
  const told: string[] = []
  function createPlayer(_surface: string, materialId: string) {
    let isHeard = false
    const player = {
      materialId,
      element: { play: async () => void told.push('begins') },
      bind: async (_settings: object, { staged = false } = {}) => void (isHeard = !staged),
      silence: async () => void told.push('falls silent'),
      release: () => void told.push('is let go'),
      isHeard: () => isHeard,
      isReleased: () => false,
    }
    return { ...player, playable: async () => {}, duration: () => 60, setLoop() {}, moveTo() {} } as unknown as AudioPlayer
  }
  let ask = (_request: object) => {}
  const bridge = { subscribe: (listener: never) => ((ask = listener), () => {}), acknowledge() {} }
  const preparations = createAudioPreparations({ bridge, createPlayer, installed: () => undefined })
  const options = { createPlayer, preparations: () => preparations, loudnessOf: () => ({}), changed() {}, observe() {} }
  const surfaces = createAudioSurfaces(options)
  for (const token of ['before', 'after']) {
    const presentation = { kind: 'audio', audioSourceToken: token, position: 0, playing: true, settings: {} }
    ask({ type: 'prepare', token, materialId: 'song', surface: 'program', presentation, layer: 'window', forceNew })
    const program = { kind: 'composition', materialId: 'both', layers: [{ id: 'window', materialId: 'song', presentation }] }
    await surfaces.prepareSceneActivation({ program } as never).activate()
  }
  ask({ type: 'release', token: 'before' })
  expect(told).toEqual(expected)
})
