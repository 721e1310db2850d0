import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { OutputView } from './index.ts'

/** 16 x 9 pixels, all black. */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAJCAIAAAC0SDtlAAAADklEQVR4nGNgGAVDEgAAAbkAAftY4pIAAAAASUVORK5CYII=',
  'base64',
)

export const createBlackProvider = (
  view: Pick<OutputView, 'createStaticImageFrameProvider'>,
  width: number,
  height: number,
): FrameProviderHandle => view.createStaticImageFrameProvider(PNG, width, height)
