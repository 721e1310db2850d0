import { expect, onTestFinished, test, vi } from 'vitest'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { createIndependentMediaAudioController } from './independent-media-audio-controller.ts'

test('a song on a further display does not wait for the sound of the film before it', async () => {
  let tell = (_notice: PhysicalAudioNotice): void => undefined
  const subscribe = () => () => undefined
  const report = vi.fn()
  const prepareMaterialFile = vi.fn(() => new Promise(() => undefined))
  const physicalFileLoop = vi.fn(() => new Promise(() => undefined))
  const controller = createIndependentMediaAudioController({
    document: { dispatchEvent: report },
    window: {},
    graph: {},
    sources: {},
    runtime: { getProcessingContext: () => undefined },
    bridge: {
      overlayEvents: { subscribe },
      videoEvents: { subscribe },
      projectEvents: { subscribe },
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

  show({ id: 'film', kind: 'video', metadata: { hasAudio: true }, settings: {} })
  await vi.waitFor(() => expect(prepareMaterialFile).toHaveBeenCalledWith('film'))
  show({ id: 'song', kind: 'audio', settings: { loop: true } })
  await vi.waitFor(() => expect(physicalFileLoop).toHaveBeenCalledWith(expect.objectContaining({ materialId: 'song' })))
  expect(report).not.toHaveBeenCalled()
})
