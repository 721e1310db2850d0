import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import {
  createGpuProgramCompositor,
  type GpuProgramCompositorOptions,
} from '#desktop/adapters/compositor/gpu-program-compositor.ts'
import type { PageCompositor } from '#desktop/adapters/compositor/page-compositor.ts'
import type { NativeFrame } from '#desktop/adapters/frame/frame-distribution.ts'
import { createGpuConsumptionAcks } from '#desktop/adapters/frame/gpu-consumption-acks.ts'
import { loadFrameTagReader } from '#native/frame-tag/index.ts'
import { type Colour, pictureOf } from '#native/tests/pictures.ts'
import { type FrameDesk, openFrameDesk } from './frame-desk.ts'
import { image, picture, type Shown } from './stage-page.ts'

let desk: FrameDesk
beforeAll(async () => {
  desk = await openFrameDesk({ compositor: 'built' })
})
afterAll(() => desk?.dispose())

const [WIDTH, HEIGHT] = [640, 360]
const RED: Colour = [255, 0, 0, 255]
const BLUE: Colour = [0, 0, 255, 255]

/** The real page under its driver, with everything that it shows. */
async function openCompositor(options: Partial<GpuProgramCompositorOptions> = {}) {
  const { createWindow, channels, textures } = desk.shell
  const onError = vi.fn()
  const compositor = createGpuProgramCompositor({
    createWindow,
    channels,
    sharedTexture: textures,
    reader: loadFrameTagReader(),
    waitForConsumption: createGpuConsumptionAcks({ channels }).wait,
    onError,
    width: WIDTH,
    height: HEIGHT,
    fps: 60,
    ...options,
  })
  await compositor.start()
  const frames: { readonly token: string; readonly colour: Colour }[] = []
  compositor.attachNative('test', ({ textureInfo, metadata: { token } }: NativeFrame<FinalFrameMetadata>) => {
    frames.push({ token, colour: pictureOf(textureInfo).at(WIDTH / 2, HEIGHT / 2) })
  })
  return { compositor, frames, onError }
}

const prepare = (compositor: PageCompositor, materialId: string, presentation: Shown) =>
  compositor.prepare({ presentation, materialId, metadata: { sceneRevision: 1 } })

test('the first frame of a take shows the old picture only, and its last one the new', async () => {
  const { compositor, frames } = await openCompositor()
  await compositor.commit(await prepare(compositor, 'red', image(picture('#f00'))))
  expect(frames.at(-1)).toEqual({ token: '1', colour: RED })

  const staged = await compositor.stageCommit(await prepare(compositor, 'blue', image(picture('#00f'))), {
    transition: { type: 'dissolve', durationMs: 1000 },
  })
  expect(frames.at(-1)?.token).toBe('1')
  staged.commit()
  expect(frames.at(-1)).toEqual({ token: '2', colour: RED })
  await staged.finalize()
  await expect.poll(() => frames.at(-1)).toEqual({ token: '2', colour: BLUE })
  const reds = frames.filter(({ token }) => token === '2').map(({ colour }) => colour[0])
  expect(reds).toEqual(reds.toSorted((a, b) => b - a))
  expect(new Set(reds).size).toBeGreaterThan(10)
  await compositor.dispose()
})
