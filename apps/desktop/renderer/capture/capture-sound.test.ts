// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { createCaptureSound, type CaptureSoundOptions } from './capture-sound.ts'

test('a camera that was away is heard on the outputs that still show it as soon as it is there', async () => {
  const stream = { getAudioTracks: () => [{}] } as never
  const acquire = vi.fn<CaptureSoundOptions['acquire']>().mockRejectedValue(new Error('Видеовход отключён.'))
  const bindCaptureStream = vi.fn<CaptureSoundOptions['graph']['bindCaptureStream']>()
  let tell: (notice: PhysicalAudioNotice) => void = () => undefined
  const sound = createCaptureSound({
    document,
    graph: { bindCaptureStream, releaseCapture: async () => {} } as never,
    acquire,
    subscribeOutputs: (listener) => ((tell = listener), () => undefined),
  } satisfies Partial<CaptureSoundOptions> as never)
  const camera = { id: 'camera', kind: 'capture', name: 'Камера', source: { captureKind: 'device' }, settings: {} }
  const show = (id: string, material: object | null) => tell({ id, material } as PhysicalAudioNotice)
  show('foyer', camera)
  show('stage', camera)
  await vi.waitFor(() => expect(acquire.mock.settledResults.map(({ type }) => type)).toEqual(['rejected', 'rejected']))
  show('stage', null)

  acquire.mockResolvedValue({ stream } as never)
  sound.recovered('camera')
  sound.recovered('camera')
  await vi.waitFor(() => expect(bindCaptureStream).toHaveBeenCalled())
  expect(bindCaptureStream.mock.calls.map(([id, , , place]) => [id, place?.surface])).toEqual([
    ['camera', 'physical-audio:foyer'],
  ])
})
