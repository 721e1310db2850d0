import { setTimeout as sleep } from 'node:timers/promises'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pictureOf } from '../tests/pictures.ts'

/** Looks at one place of a grabbed window, for as long as somebody waits for a colour there. */
export function watchColours(handle: FrameProviderHandle, [x, y]: readonly [number, number]) {
  const view = loadOutputView()
  const seen: string[] = []
  let generation = 0
  return {
    /** In their order, red first: "255,0,0,255". */
    seen,
    async until(colour: string): Promise<void> {
      for (; seen.at(-1) !== colour; await sleep(5)) {
        const texture = view.acquireFrameProviderSharedTexture(handle, generation)
        if (!texture) continue
        generation = texture.generation
        seen.push(pictureOf(texture.textureInfo).at(x, y).join())
        texture.release()
      }
    },
  }
}
