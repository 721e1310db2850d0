import type { FrameSurface } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

export interface FrameTagReader {
  /**
   * The tag strip whose left end lies at column `x` of row `y`; `surface` is the `handle` of a `textureInfo`. Fails with the
   * code "GPU_FRAME_TAG_INVALID" when there is none.
   */
  readTag(surface: FrameSurface, x: number, y: number): Promise<{ readonly token: string }>
}

/** Throws when the component is not there. */
export const loadFrameTagReader = () => loadComponent<FrameTagReader>('lyr_gpu_frame_tag')
