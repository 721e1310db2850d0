/*
 * Sets up the real compositor for tests, and a native source whose pictures it can draw.
 * openCompositor starts a compositor on the shell of a desk, and prepare hands it a presentation
 * under a material id. openNumberedSource paints a page offscreen and passes its pictures through
 * a frame pump to a router. The caller connects that router to a compositor through the
 * compositor's options and disposes of the source after the compositor.
 */
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { createCompositionSourceRouter } from '#desktop/adapters/compositor/composition-source-router.ts'
import {
  createGpuProgramCompositor,
  type GpuProgramCompositorOptions,
} from '#desktop/adapters/compositor/gpu-program-compositor.ts'
import type { PageCompositor } from '#desktop/adapters/compositor/page-compositor.ts'
import { createGpuConsumptionAcks } from '#desktop/adapters/frame/gpu-consumption-acks.ts'
import { createNativeSourceFramePump } from '#desktop/adapters/frame/native-source-frame-pump.ts'
import { loadFrameTagReader } from '#native/frame-tag/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import type { FrameDesk } from './frame-desk.ts'
import type { Shown } from './stage-page.ts'
import { LONGEST_WAIT, until } from './studio.ts'

/** The studio's real compositor page under its driver. */
export async function openCompositor({ shell }: FrameDesk, options: Partial<GpuProgramCompositorOptions> = {}) {
  const { createWindow, channels, textures } = shell
  // The options are spread last, so a test can replace any of the settings above them, such as the
  // frame rate or the timeout.
  const compositor = createGpuProgramCompositor({
    createWindow,
    channels,
    sharedTexture: textures,
    reader: loadFrameTagReader(),
    waitForConsumption: createGpuConsumptionAcks({ channels }).wait,
    fps: 60,
    timeoutMs: LONGEST_WAIT,
    ...options,
  })
  await compositor.start()
  return compositor
}

/**
 * The scene revision is the same each time, so tests can't tell takes apart by it.
 */
export const prepare = (compositor: PageCompositor, materialId: string, presentation: Shown) =>
  compositor.prepare({ presentation, materialId, metadata: { sceneRevision: 1 } })

/** A page that counts its pictures, as a native source for compositions. */
export async function openNumberedSource(desk: FrameDesk, size: { readonly width: number; readonly height: number }) {
  const { channels, textures } = desk.shell
  const offscreen = { frameRate: 60, transparent: false }
  // The page runs in a partition of its own, apart from the compositor's pages.
  const source = await desk.open({ page: 'encoder', ...size, partition: 'source', offscreen })
  let provider: FrameProviderHandle | null = null
  // Only the provider handle is kept, and the texture is given back at once. Holding on to
  // textures would starve the painting.
  source.painting?.onPaint((texture) => {
    provider = texture.textureInfo.handle.provider
    texture.release()
  })
  // The pump asks for the handle when it is used, and before the first picture there is none.
  await until(() => provider, { what: 'The first picture' })
  const pump = createNativeSourceFramePump({
    runtime: { available: () => true, ensure: async () => {}, stop: async () => {}, getFrameProviderHandle: () => provider },
    nativeOutput: loadOutputView(),
    sharedTexture: textures,
    waitForConsumption: createGpuConsumptionAcks({ channels }).wait,
    getRenderer: () => undefined,
  })
  const router = createCompositionSourceRouter({
    nativeFrames: pump,
    // Nothing needs to be retained, since the source lives until dispose is called.
    retainNativeSource: () => ({ release() {} }),
  })
  return {
    router,
    /** Shows the source over the whole canvas. */
    composition: {
      kind: 'composition',
      ...{ width: 1920, height: 1080, settings: {} },
      layers: [
        {
          ...{ id: 'background', role: 'background', materialId: 'live', x: 0, y: 0, width: 100, height: 100 },
          presentation: { kind: 'capture', nativeSourceId: 'page', frameRate: 60, settings: {} },
        },
      ],
    } satisfies Shown,
    // Taken down against the flow of pictures: first the router, which draws on the pump, then the
    // pump, and last the window that paints.
    async dispose() {
      await router.dispose()
      await pump.dispose()
      source.destroy()
    },
  }
}
