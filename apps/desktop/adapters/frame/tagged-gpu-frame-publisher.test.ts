import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import { createTaggedGpuFramePublisher } from './tagged-gpu-frame-publisher.ts'

const COMPOSITION = { materialId: 'm1', overlayRevision: 2, sceneRevision: 7 }

test('gives every picture to its composition or back to its page', async () => {
  /** What stands in the strip of each picture, by the slot that it lies in. */
  const tags = ['0', '5', 'unread', 'unread', '5', 'noise', '5']
  const released: number[] = []
  const frames: [FrameTexture, FinalFrameMetadata][] = []
  const errors = vi.fn()
  const readTag = vi.fn(async (surface: unknown) => {
    const token = tags[(surface as { readonly slot: number }).slot] ?? ''
    if (token === 'noise') throw codedError('GPU_FRAME_TAG_INVALID', token)
    return { token }
  })
  const publisher = createTaggedGpuFramePublisher({
    reader: { readTag },
    lookupComposition: (token) => (token === '5' ? COMPOSITION : undefined),
    onFrame: (frame, metadata) => frames.push([frame, metadata]) < 3,
    onError: errors,
  })
  const submit = (slot: number, height = 1082) =>
    publisher.submit({
      textureInfo: {
        pixelFormat: 'bgra',
        codedSize: { width: 1920, height },
        timestamp: 100,
        handle: { provider: 'page', slot, content: slot },
      },
      release: () => void released.push(slot),
    })

  submit(0)
  await publisher.whenIdle()
  // While one is being read, only the newest of the others waits.
  for (const slot of [1, 2, 3, 4]) submit(slot)
  await publisher.whenIdle()
  for (const [slot, height] of [
    [5, 1082],
    [1, 2],
    [6, 1082],
  ] as const) {
    submit(slot, height)
    await publisher.whenIdle()
  }

  expect(released).toEqual([0, 2, 3, 5, 1, 6])
  expect(readTag).toHaveBeenCalledWith(expect.anything(), 0, 1080)
  const picture = { width: 1920, height: 1080 }
  expect(frames[0]).toMatchObject([
    { textureInfo: { visibleRect: { x: 0, y: 0, ...picture } }, topDown: true },
    { ...COMPOSITION, kind: 'final-frame', token: '5', generation: 2, frameSize: picture },
  ])
  expect(frames.map(([, { timestamp }]) => timestamp)).toEqual([100, 101, 102])
  expect(errors.mock.calls).toMatchObject([
    [{ code: 'GPU_FRAME_TAG_INVALID' }, { operation: 'validate-final-frame', sequence: 6 }],
    [{ code: 'FINAL_FRAME_FORMAT_INVALID' }, { sequence: 7 }],
  ])
  expect(publisher.diagnostics()).toMatchObject({ received: 8, delivered: 2, coalesced: 2, rejected: 4 })

  submit(1)
  const ended = publisher.dispose()
  expect(submit(6)).toBe(false)
  await ended
  expect(released.slice(6)).toEqual([6, 1])
})
