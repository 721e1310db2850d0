import { errorMessage } from '#contracts/core/coded-error.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { loadPageFrames } from '#native/page-frames/index.ts'
import type { Channels, Page, PagePainting, StudioWindow } from '../shell.ts'
import type { PaintingWish } from './frame-messages.ts'
import { createPageFiles } from './page-files.ts'
import { followPainting } from './page-painting.ts'
import { createPageVideos } from './page-videos.ts'
import { createSharedTextures } from './shared-textures.ts'
import { createWindowSurfaces } from './window-surfaces.ts'

/** All roads of pictures between pages and native code. Nothing where the native components are missing. */
export function openFrameRoads(channels: Channels, windows: () => readonly StudioWindow[]) {
  try {
    const frames = loadPageFrames()
    const transport = loadFrameTransport()
    const files = createPageFiles(channels)
    return {
      surfaces: createWindowSurfaces({ channels, files, frames, windows }),
      textures: createSharedTextures({ channels, files, frames }),
      videos: createPageVideos({ channels, files, frames, transport }),
      paint: (page: Page, wish: PaintingWish): PagePainting => followPainting({ page, wish, files, frames, transport }),
    }
  } catch (error) {
    console.warn(`[LYR2 FRAMES] ${errorMessage(error)}`)
    return undefined
  }
}
