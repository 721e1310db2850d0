// @vitest-environment happy-dom
import { beforeAll, expect, test, vi } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureAcquisition, type CaptureAcquisitionOptions } from './acquire-capture.ts'
import { createDeckLinkInput, type DeckLinkInputOptions } from './deck-link-input.ts'

interface Camera {
  readonly deviceId: string
  readonly label: string
}

/** Its pictures are there at once. */
class PlayedTrack extends EventTarget {
  readonly kind = 'video'
  readonly muted = true
  readyState = 'live'
  readonly camera: Camera | undefined
  constructor({ camera }: { readonly camera?: Camera }) {
    super()
    this.camera = camera
  }
  get label() {
    return this.camera?.label
  }
  getSettings = () => ({ deviceId: this.camera?.deviceId })
  stop = () => void (this.readyState = 'ended')
}

beforeAll(() => {
  class Worker {
    postMessage() {}
    terminate() {}
  }
  class Stream extends MediaStream {
    override getTracks = this.getVideoTracks
  }
  vi.stubGlobal('Worker', Worker)
  vi.stubGlobal('MediaStream', Stream)
  vi.stubGlobal('MediaStreamTrackGenerator', PlayedTrack)
  for (const name of ['readyState', 'videoWidth', 'videoHeight'])
    Object.defineProperty(HTMLVideoElement.prototype, name, { value: 2 })
})

/** A desk with materials of these cameras, which are plugged in by the test. */
function playDesk(cameras: readonly Camera[], options: object = {}) {
  const devices = new Set<Camera>()
  const tracks: PlayedTrack[] = []
  const followers = { setHint: vi.fn(), recovered: vi.fn(), soundRecovered() {} }
  const list = () => Array.from(devices, (camera) => ({ ...camera, kind: 'videoinput', groupId: '' }) as MediaDeviceInfo)
  const acquisition = createCaptureAcquisition({
    document,
    mediaDevices: {
      enumerateDevices: async () => list(),
      async getUserMedia({ video }: { readonly video: { readonly deviceId: { readonly exact: string } } }) {
        const camera = [...devices].find(({ deviceId }) => deviceId === video.deviceId.exact)
        const track = new PlayedTrack({ ...(camera && { camera }) })
        tracks.push(track)
        return new MediaStream([track as unknown as MediaStreamTrack])
      },
    },
    followers: { closePreviews() {}, setHealth() {}, sourceUnavailable() {}, sourceRecovered() {}, report() {}, ...followers },
    ...options,
  } as unknown as CaptureAcquisitionOptions)
  const materials = cameras.map(({ deviceId: captureId, label: deviceLabel }) =>
    testMaterial(captureId, 'capture', { source: { uri: '', captureKind: 'device', captureId, deviceLabel } }),
  )
  for (const material of materials) acquisition.materials.set(material.id, material)
  return { acquisition, materials, devices, list, tracks, followers }
}

test('a card that is plugged in after the project was opened brings its pictures to the program', async () => {
  const follow = vi.fn()
  const card = { deviceId: 'hdmi', label: 'USB Video (534d:2109)' }
  const { acquisition, materials, devices } = playDesk([card], { videos: { offer: () => ({ follow, end() {} }) } })
  await expect(acquisition.acquire(materials[0]!)).rejects.toThrow('Видеовход отключён')
  devices.add(card)
  await vi.waitFor(() => expect(follow.mock.lastCall?.[0]).toBeInstanceOf(PlayedTrack))
  acquisition.dispose()
})

test('a camera that two stages ask for in the same moment is opened once', async () => {
  const camera = { deviceId: 'stage', label: 'Сцена' }
  const { acquisition, materials, devices, tracks } = playDesk([camera])
  devices.add(camera)
  await Promise.all([1, 2].map(() => acquisition.acquire(materials[0]!)))
  expect(tracks).toHaveLength(1)
  acquisition.dispose()
})

test('a camera that was unplugged is not replaced by another of its kind', async () => {
  const cameras = ['left', 'right'].map((deviceId) => ({ deviceId, label: 'Камера' }))
  const { acquisition, materials, devices, list, tracks, followers } = playDesk(cameras)
  for (const camera of cameras) devices.add(camera)
  for (const material of materials) await acquisition.acquire(material)
  // Nobody shows this one.
  devices.add({ deviceId: 'spare', label: 'Камера' })
  acquisition.checkDevices(list())
  devices.delete(cameras[0]!)
  tracks[0]!.stop()
  tracks[0]!.dispatchEvent(new Event('ended'))
  await vi.waitFor(() => expect(followers.setHint).toHaveBeenCalled())
  devices.add({ ...cameras[0]!, deviceId: 'left again' })
  await vi.waitFor(() => expect(followers.recovered).toHaveBeenCalled())
  expect(tracks.map(({ camera }) => camera?.deviceId)).toEqual(['left', 'right', 'left again'])
  acquisition.dispose()
})

test('a camera comes back under the id of another one that was unplugged with it', async () => {
  const cameras = ['Сцена', 'Зал'].map((label, index) => ({ deviceId: `/dev/video${index}`, label }))
  const { acquisition, materials, devices, list, tracks, followers } = playDesk(cameras)
  for (const camera of cameras) devices.add(camera)
  for (const material of materials) await acquisition.acquire(material)
  acquisition.checkDevices(list())
  devices.clear()
  for (const track of [...tracks]) {
    track.stop()
    track.dispatchEvent(new Event('ended'))
  }
  await vi.waitFor(() => expect(followers.setHint).toHaveBeenCalledTimes(2))
  devices.add({ deviceId: '/dev/video0', label: 'Зал' })
  await vi.waitFor(() => expect(followers.recovered).toHaveBeenCalledWith('/dev/video1', expect.anything()))
  acquisition.dispose()
})

test.each([
  ['that another program has', new DOMException('Could not start video source', 'NotReadableError')],
  ['that is unplugged just as it is opened', new DOMException('Requested device not found', 'NotFoundError')],
  [
    'that is unplugged beside another one',
    Object.assign(new DOMException('Not possible', 'OverconstrainedError'), { constraint: 'deviceId' }),
  ],
])('a camera %s is asked for again by itself, and says meanwhile why it is away', async (_, refusal) => {
  const getUserMedia = vi.fn().mockRejectedValue(refusal)
  const camera = { deviceId: 'stage', label: 'Сцена' }
  const mediaDevices = { getUserMedia, enumerateDevices: async () => [{ ...camera, kind: 'videoinput', groupId: '' }] }
  const { acquisition, materials } = playDesk([camera], { mediaDevices })
  await expect(acquisition.acquire(materials[0]!)).rejects.toThrow(refusal.message)
  const calls = getUserMedia.mock.calls.length
  await vi.waitFor(() => expect(getUserMedia.mock.calls.length).toBeGreaterThan(calls))
  await expect(acquisition.acquire(materials[0]!)).rejects.toThrow(refusal.message)
  acquisition.dispose()
})

test('a camera that no longer keeps to its mode, as in the dark, goes on air all the same', async () => {
  const camera = { deviceId: 'stage', label: 'Сцена' }
  const { acquisition, materials, devices } = playDesk([camera])
  devices.add(camera)
  const slow = { ...materials[0]!, settings: { captureMode: { width: 1920, height: 1080, fps: 30 } } }
  await expect(acquisition.acquire(slow, { modeUpdate: true })).rejects.toMatchObject({ code: 'CAPTURE_MODE_UNAVAILABLE' })
  await expect(acquisition.acquire(slow)).resolves.toMatchObject({ unavailable: false })
  acquisition.dispose()
})

test('a DeckLink card goes on air without the microphone that another program has', async () => {
  const { acquisition, materials } = playDesk([{ deviceId: 'decklink:1', label: 'DeckLink' }], {
    mediaDevices: {
      enumerateDevices: async () => [{ kind: 'audioinput', deviceId: 'desk', groupId: '', label: 'Пульт' }],
      getUserMedia: () => Promise.reject(new DOMException('Could not start audio source', 'NotReadableError')),
    },
    deckLink: { resolve: async () => ({ id: 'decklink:1', name: 'DeckLink' }), open: async () => new MediaStream([]) },
  })
  const card = { ...materials[0]!, settings: { audioDeviceId: 'desk' } }
  await expect(acquisition.acquire(card)).resolves.toMatchObject({ deckLinkId: 'decklink:1' })
  acquisition.dispose()
})

test('a DeckLink card is asked for again when its adapter was too slow', async () => {
  const list = vi.fn(() => Promise.reject(new Error('Адаптер DeckLink не ответил.')))
  const deckLink = createDeckLinkInput({ window, bridge: { list } } as unknown as DeckLinkInputOptions)
  const { acquisition, materials } = playDesk([{ deviceId: 'decklink:1', label: 'DeckLink' }], { deckLink })
  await expect(acquisition.acquire(materials[0]!)).rejects.toThrow('не ответил')
  await vi.waitFor(() => expect(list).toHaveBeenCalledTimes(2))
  acquisition.dispose()
})

test('a camera is not heard by a microphone that was chosen for it and taken back', async () => {
  const camera = { deviceId: 'stage', label: 'Сцена' }
  const devices = [
    { ...camera, kind: 'videoinput', groupId: '' },
    { kind: 'audioinput', deviceId: 'desk', groupId: '', label: 'Пульт' },
  ] as MediaDeviceInfo[]
  const getUserMedia = async ({ video }: MediaStreamConstraints) => {
    const track = Object.assign(new PlayedTrack({ camera }), { kind: video ? 'video' : 'audio' })
    return new MediaStream([track as unknown as MediaStreamTrack])
  }
  const { acquisition, materials } = playDesk([camera], { mediaDevices: { getUserMedia, enumerateDevices: async () => devices } })
  const silent = materials[0]!
  const { stream } = await acquisition.acquire(silent)
  acquisition.materials.set(silent.id, { ...silent, settings: { audioDeviceId: 'desk' } })
  acquisition.checkDevices(devices)
  await vi.waitFor(() => expect(stream?.getAudioTracks()).toHaveLength(1))
  acquisition.materials.set(silent.id, silent)
  expect((await acquisition.acquire(silent)).stream?.getAudioTracks()).toHaveLength(0)
  acquisition.dispose()
})
