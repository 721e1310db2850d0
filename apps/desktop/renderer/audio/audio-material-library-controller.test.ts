// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createAudioMaterialLibraryController, type AudioMaterialLibraryOptions } from './audio-material-library-controller.ts'

const MATERIAL = { id: 'song', name: 'Walz.mp3', kind: 'audio', source: {}, settings: {} }

async function playSong(runtime: Partial<AudioMaterialLibraryOptions['runtime']> = {}) {
  const element = document.createElement('audio')
  Object.assign(element, { load() {}, play: async () => {} })
  vi.spyOn(document, 'createElement').mockReturnValueOnce(element)
  document.addEventListener('lyr-audio-material-bind', (event) =>
    Object.assign((event as CustomEvent<object>).detail, { ready: Promise.resolve() }),
  )
  const clocks: object[] = []
  let tell: (event: object) => void = () => {}
  const library = createAudioMaterialLibraryController({
    document,
    window,
    view: { renderAudioMaterials() {}, renderAudioTransport() {}, bindAudioMaterialActions() {} },
    commandPort: { handle: async (command: object) => clocks.push(command) },
    events: { subscribe: (listener: typeof tell) => ((tell = listener), () => {}) },
    sceneEvents: { subscribe: () => () => {} },
    runtime: { pauseMediaElement: async () => {}, ...runtime },
    preparation: { subscribe: () => () => {}, acknowledge() {} },
    getDirection: () => 'main',
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
  } as unknown as AudioMaterialLibraryOptions)
  tell({ type: 'audio-material.ready.v1', material: MATERIAL })
  const song = {
    kind: 'audio',
    materialId: 'song',
    location: '/song.mp3',
    position: 0,
    duration: 60,
    playing: true,
    settings: {},
  }
  const plan = library.prepareSceneActivation({ program: song } as never)
  setTimeout(() => element.dispatchEvent(new Event('loadedmetadata')))
  await plan.activate()
  plan.commit(() => {})
  return { element, clocks, tell }
}

test('a song whose file breaks off is named, and counts as ended', async () => {
  const troubles: string[] = []
  document.addEventListener('lyr-runtime-error', (event) =>
    troubles.push((event as CustomEvent<{ message: string }>).detail.message),
  )
  const { element, clocks } = await playSong()
  Object.defineProperties(element, { readyState: { value: 4 }, paused: { value: false }, error: { value: { message: 'gone' } } })
  element.dispatchEvent(new Event('error'))
  expect(troubles).toEqual(['Звук «Walz.mp3» прервался. Проверьте его файл.'])
  expect(clocks.at(-1)).toMatchObject({ payload: { materialId: 'song', surface: 'program', playing: false, ended: true } })
})

test('a song on air jumps only once it has faded out', async () => {
  let fadeOut = () => {}
  const { element, tell } = await playSong({
    async seekMediaElement(_, jump) {
      await new Promise<void>((resolve) => (fadeOut = resolve))
      jump()
    },
  })
  const state = { position: 30, duration: 60, playing: true }
  tell({ type: 'audio-material.position.changed.v1', material: MATERIAL, surface: 'program', state })
  await new Promise(setImmediate)
  expect(element.currentTime).toBe(0)
  fadeOut()
  await vi.waitFor(() => expect(element.currentTime).toBe(30))
})
