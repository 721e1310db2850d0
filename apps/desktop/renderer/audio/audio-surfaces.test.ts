import { expect, test } from 'vitest'
import type { AudioPlayer } from './audio-player.ts'
import { createAudioSurfaces } from './audio-surfaces.ts'

test('a sound is heard also when its button is pressed while it comes on air, and the one before it is not', async () => {
  const heard = new Set<string>()
  const createPlayer = (_surface: string, materialId: string) => {
    const player: Partial<AudioPlayer> = {
      materialId,
      element: { play: async () => {}, pause() {} } as HTMLAudioElement,
      metadata: Promise.resolve(),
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

test('a sound that ends on Program while something else is put on Preview is told of afterwards', async () => {
  const told: string[] = []
  const surfaces = createAudioSurfaces({
    createPlayer(_surface, materialId) {
      const element = { play: async () => {}, pause() {}, ended: false }
      const player = { materialId, element, metadata: Promise.resolve(), setLoop() {}, moveTo() {}, bind: async () => {} }
      return player as unknown as AudioPlayer
    },
    preparations: () => ({ owns: () => false }) as never,
    loudnessOf: () => ({}),
    changed() {},
    observe: (surface, { element }) => element.ended && told.push(surface),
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
  await take('preview', () => void Object.assign(surfaces.places.program.player?.element ?? {}, { ended: true }))
  expect(told).toEqual(['program'])
})
