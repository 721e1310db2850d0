import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { createOverlayPreparation } from './overlay-preparation.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const clip = (path: string) => ({
  ...normalizeOverlayDefinition({ kind: 'video', source: path }, 2),
  ...{ visible: false, startedAt: 0, effectRevision: 0 },
})

function setUp() {
  const slots = [null, clip('/a.avi')]
  let end: (error?: Error) => void = () => {}
  let conversion: Promise<void> | undefined = new Promise((resolve, reject) => {
    end = (error) => (error ? reject(error) : resolve())
  })
  const calls = { put: vi.fn(async () => {}), onConversionFailed: vi.fn(), prewarm: vi.fn(async () => true) }
  const preparation = createOverlayPreparation({
    images: { prepare: async (overlay) => overlay },
    videos: {
      prepareSoon: async (overlay) =>
        conversion ? { overlay, conversion } : { overlay: { ...(overlay as object), ...clip('/a.mp4') } },
    },
    snapshot: () => ({ revision: 1, sessionGeneration: 1, slots }),
    ...calls,
  })
  return {
    ...preparation,
    ...calls,
    finish(error?: Error) {
      end(error)
      conversion = undefined
    },
  }
}

test('a clip that is being converted is kept at once, not shown, and stored anew when it can be played', async () => {
  const { prepareAsset, put, finish } = setUp()
  expect(await prepareAsset(clip('/a.avi'), 'keep')).toEqual(clip('/a.avi'))
  for (const purpose of ['replace', 'show'] as const)
    await expect(prepareAsset(clip('/a.avi'), purpose)).rejects.toMatchObject({ code: 'OVERLAY_VIDEO_CONVERTING' })
  finish()
  await vi.waitFor(() => expect(put).toHaveBeenCalledExactlyOnceWith(2, clip('/a.mp4')))
  expect(await prepareAsset(clip('/a.avi'), 'show')).toEqual(clip('/a.mp4'))
})

test('a clip that can not be converted says so at once and when it is wanted, then it is tried again', async () => {
  const { prepareAsset, onConversionFailed, finish } = setUp()
  await prepareAsset(clip('/a.avi'), 'keep')
  finish(new Error('broken'))
  await vi.waitFor(() =>
    expect(onConversionFailed).toHaveBeenCalledWith(2, expect.objectContaining({ code: 'OVERLAY_ASSET_UNAVAILABLE' })),
  )
  await expect(prepareAsset(clip('/a.avi'), 'show')).rejects.toMatchObject({ code: 'OVERLAY_ASSET_UNAVAILABLE' })
  expect(await prepareAsset(clip('/a.avi'), 'show')).toEqual(clip('/a.mp4'))
})

test('a file on a slow disk holds nobody up', async () => {
  const { prepareAsset, prewarm, finish } = setUp()
  finish()
  prewarm.mockReturnValue(new Promise(() => {}))
  const outcomes = Promise.allSettled([prepareAsset(clip('/a.avi'), 'keep'), prepareAsset(clip('/a.avi'), 'show')])
  await vi.advanceTimersByTimeAsync(3_000)
  expect(await outcomes).toMatchObject([{ value: clip('/a.avi') }, { reason: { code: 'OVERLAY_FILE_LOADING' } }])
})

test('a machine that is too busy to load a file is not taken for a damaged file', async () => {
  const { prepareAsset, prewarm, finish } = setUp()
  finish()
  prewarm.mockRejectedValue(codedError('NATIVE_PROGRAM_OVERLAY_START_TIMEOUT', 'late'))
  expect(await prepareAsset(clip('/a.avi'), 'keep')).toEqual(clip('/a.avi'))
  await expect(prepareAsset(clip('/a.avi'), 'show')).rejects.toMatchObject({ code: 'OVERLAY_FILE_LOADING' })
})
