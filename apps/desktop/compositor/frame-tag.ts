import { COMPOSITION_TAG_WIDTH, compositionTagPixels } from '#contracts/frame/composition-tag.ts'

/** Says below the picture which composition it shows: it holds for everything that the page paints from then on. */
export function createFrameTag(canvas: HTMLCanvasElement): (token: string) => void {
  const context = canvas.getContext('2d')
  return (token) => context?.putImageData(new ImageData(compositionTagPixels(token), COMPOSITION_TAG_WIDTH, 1), 0, 0)
}
