import { expect, onTestFinished, test, vi } from 'vitest'
import type { Material } from '#contracts/project/project-document.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { playableAddress } from '../playable-address.ts'
import { createIndependentMediaAudioController } from './independent-media-audio-controller.ts'

const FILM = { id: 'film', kind: 'video', metadata: { hasAudio: true }, settings: {} }

/** A further display, and what is asked for to hear it. */
function open() {
  let tell = (_notice: PhysicalAudioNotice): void => undefined
  let changeSong = (_event: object): void => undefined
  const followers: Record<string, (event: object) => void> = {}
  const subscribe = () => () => undefined
  const subscribeTo = (name: string) => (listener: (event: object) => void) => {
    followers[name] = listener
    return () => undefined
  }
  const report = vi.fn()
  const prepareMaterialFile = vi.fn((_materialId: string): Promise<unknown> => new Promise(() => undefined))
  const physicalFileLoop = vi.fn(() => new Promise(() => undefined))
  const done = async () => undefined
  const mix = vi.fn(done)
  const suppress = vi.fn()
  const player = Object.assign(new EventTarget(), { play: vi.fn(done), pause: vi.fn(), load() {}, removeAttribute() {} })
  const controller = createIndependentMediaAudioController({
    document: { createElement: () => player, dispatchEvent: report },
    window: {},
    graph: { handle: mix },
    sources: { attach: done, setRole: done, detach: done },
    runtime: {
      getProcessingContext: () => undefined,
      activateProcessing: done,
      setMaterialSuppressed: suppress,
      bindMediaElement() {},
      unbindMediaElement() {},
      setMediaPlaybackEnd() {},
      seekMediaElement: done,
      pauseMediaElement: async () => player.pause(),
    },
    bridge: {
      overlayEvents: { subscribe: subscribeTo('overlays') },
      videoEvents: { subscribe },
      audioMaterialEvents: {
        subscribe(listener: typeof changeSong) {
          changeSong = listener
          return () => undefined
        },
      },
      projectEvents: { subscribe: subscribeTo('project') },
      output: {
        subscribeAudio(listener: typeof tell) {
          tell = listener
          return () => undefined
        },
      },
      processAudio: { prepareMaterialFile, physicalFileLoop },
    },
  } as never)
  onTestFinished(() => void controller.dispose())
  const show = (material: object) =>
    tell({ id: 'physical-1:1', material, playing: true, position: 0, startedAt: Date.now() } as PhysicalAudioNotice)
  /** The player has its file as soon as it asks for it. */
  const untilPlaying = () =>
    vi.waitFor(() => {
      player.dispatchEvent(new Event('loadedmetadata'))
      expect(player.play).toHaveBeenCalled()
    })
  const setSong = (material: object) => changeSong({ type: 'audio-material.settings.changed.v1', material })
  const lay = (path: string | null) => {
    const clip = { slot: 1, kind: 'video', hasAudio: true, visible: true, startedAt: Date.now(), source: path }
    followers['overlays']?.({ state: { revision: 0, slots: [path === null ? null : clip] } })
  }
  const removeAll = () => followers['project']?.({ project: { workspace: { materials: [] } } })
  const told = { show, setSong, lay, removeAll }
  return { controller, ...told, mix, suppress, player, untilPlaying, report, prepareMaterialFile, physicalFileLoop }
}

test('a song on a further display does not wait for the sound of the film before it', async () => {
  const { show, report, prepareMaterialFile, physicalFileLoop } = open()
  show(FILM)
  await vi.waitFor(() => expect(prepareMaterialFile).toHaveBeenCalledWith('film'))
  show({ id: 'song', kind: 'audio', settings: { loop: true } })
  await vi.waitFor(() => expect(physicalFileLoop).toHaveBeenCalledWith(expect.objectContaining({ materialId: 'song' })))
  expect(report).not.toHaveBeenCalled()
})

test('a film on a further display is heard on, and follows its fader, while it is read to be repeated', async () => {
  const { show, mix, player, untilPlaying, prepareMaterialFile, physicalFileLoop } = open()
  prepareMaterialFile.mockResolvedValue('/film.wav')
  show(FILM)
  await untilPlaying()
  show({ ...FILM, settings: { loop: true } })
  await vi.waitFor(() => expect(physicalFileLoop).toHaveBeenCalled())
  mix.mockClear()
  show({ ...FILM, settings: { loop: true, volume: 50 } })
  await vi.waitFor(() => expect(mix).toHaveBeenCalledWith(expect.objectContaining({ level: 0.5 })))
  expect(player.pause).not.toHaveBeenCalled()
})

test('a film on a further display falls silent also when the sound of the next one cannot be had', async () => {
  const { show, player, untilPlaying, report, prepareMaterialFile } = open()
  prepareMaterialFile.mockResolvedValueOnce('/film.wav')
  show(FILM)
  await untilPlaying()
  expect(player.pause).not.toHaveBeenCalled()
  prepareMaterialFile.mockRejectedValueOnce(new Error('damaged'))
  show({ ...FILM, id: 'damaged' })
  await vi.waitFor(() => expect(report).toHaveBeenCalled())
  expect(player.pause).toHaveBeenCalled()
})

test('a song on a further display whose file breaks off is named, and read anew when it is played again', async () => {
  const { show, player, untilPlaying, report, prepareMaterialFile } = open()
  prepareMaterialFile.mockResolvedValue('/song.wav')
  const song = { id: 'song', name: 'Walz.mp3', kind: 'audio', settings: {} }
  show(song)
  await untilPlaying()
  player.dispatchEvent(new Event('error'))
  const message = 'Звук «Walz.mp3» прервался. Проверьте его файл.'
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ detail: expect.objectContaining({ message }) }))
  player.play.mockClear()
  const read = vi.fn()
  Object.defineProperties(player, { error: { value: { message: 'gone' } }, src: { set: read } })
  show(song)
  await untilPlaying()
  expect(read).toHaveBeenCalled()
})

test('a repeated film on a further display is heard also without samples, and again when its file is back', async () => {
  const { show, player, untilPlaying, report, prepareMaterialFile, physicalFileLoop } = open()
  physicalFileLoop.mockRejectedValue(new Error('no room'))
  prepareMaterialFile.mockResolvedValue('/film.wav')
  show({ ...FILM, settings: { loop: true } })
  await untilPlaying()
  expect(report).not.toHaveBeenCalled()
  player.play.mockClear()
  const read = vi.fn()
  Object.defineProperties(player, { error: { value: { message: 'away' } }, src: { set: read } })
  player.dispatchEvent(new Event('error'))
  await untilPlaying()
  expect(read).toHaveBeenCalled()
  expect(report).toHaveBeenCalledOnce()
})

test('the independent sound of a material can be switched off also when its file is gone', async () => {
  const { controller, player, untilPlaying, prepareMaterialFile } = open()
  const material = FILM as unknown as Material
  prepareMaterialFile.mockResolvedValue('/copy.m4a')
  const toggled = controller.toggleMaterial(material)
  await untilPlaying()
  await toggled
  prepareMaterialFile.mockRejectedValue(new Error('gone'))
  await controller.toggleMaterial(material)
  expect(player.pause).toHaveBeenCalled()
  expect(controller.isEnabled('film')).toBe(false)
})

test('a film that sounded by itself to its end is heard with its scenes again', async () => {
  const { controller, suppress, player, untilPlaying, prepareMaterialFile } = open()
  prepareMaterialFile.mockResolvedValue('/film.m4a')
  const toggled = controller.toggleMaterial(FILM as unknown as Material)
  await untilPlaying()
  await toggled
  expect(suppress).toHaveBeenLastCalledWith('film', true)
  Object.assign(player, { ended: true }).dispatchEvent(new Event('timeupdate'))
  expect(suppress).toHaveBeenLastCalledWith('film', false)
})

test.each(['sounds', 'is about to sound'])('the card of a song mutes it also when it %s by itself', async (state) => {
  const { controller, setSong, mix, untilPlaying, prepareMaterialFile } = open()
  prepareMaterialFile.mockResolvedValue('/song.wav')
  const song = { id: 'song', kind: 'audio', settings: {} }
  const mute = () => setSong({ ...song, settings: { muted: true } })
  const toggled = controller.toggleMaterial(song as unknown as Material)
  if (state !== 'sounds') mute()
  await untilPlaying()
  await toggled
  if (state === 'sounds') {
    expect(mix).toHaveBeenLastCalledWith(expect.objectContaining({ muted: false }))
    mute()
  }
  await vi.waitFor(() => expect(mix).toHaveBeenLastCalledWith(expect.objectContaining({ muted: true })))
})

test('a clip that gave way to another one over the program before it was read is not heard', async () => {
  const { lay, player, untilPlaying } = open()
  const heard: string[] = []
  player.play.mockImplementation(async () => void heard.push((player as unknown as HTMLAudioElement).src))
  lay('/first.mp4')
  await vi.waitFor(() => expect(player).toHaveProperty('src'))
  lay(null)
  lay('/second.mp4')
  await untilPlaying()
  expect(heard).toEqual([playableAddress('/second.mp4')])
})

test('a film that is removed while its own sound is being prepared is not heard', async () => {
  const { controller, removeAll, player, prepareMaterialFile } = open()
  prepareMaterialFile.mockResolvedValue('/film.m4a')
  const toggled = controller.toggleMaterial(FILM as unknown as Material)
  removeAll()
  await toggled
  expect(player.play).not.toHaveBeenCalled()
  expect(controller.isEnabled('film')).toBe(false)
})
