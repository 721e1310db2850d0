import { toNumber, type Numeric } from '../core/to-number.ts'
import { isVisualOverlay, type OverlayDefinition } from './overlay-definition.ts'

type Box = Pick<OverlayDefinition, 'kind' | 'x' | 'y' | 'width' | 'height' | 'scale' | 'imageFit'>

const FULL_FRAME = 100
const LARGEST = 300

/** How large an overlay is shown: the shorter side of a picture's box in percent of the frame, or the scale of a text. */
export function overlayFrameScale({ kind, width, height, scale }: Omit<Box, 'x' | 'y' | 'imageFit'>): number {
  return isVisualOverlay({ kind }) ? (Math.min(width, height) * scale) / 100 : scale
}

/** What to change so that an overlay is shown at the frame scale `value`, with its centre and proportions kept. */
export function overlayFrameScalePatch(overlay: Box, value: Numeric): Partial<Omit<Box, 'kind'>> {
  const wanted = toNumber(value)
  if (!isVisualOverlay(overlay)) return { scale: wanted }
  const frameScale = Math.min(LARGEST, Math.max(0.1, Number.isFinite(wanted) ? wanted : overlayFrameScale(overlay)))
  const { x, y, imageFit } = overlay
  if (frameScale === FULL_FRAME)
    return { x: 50, y: 50, width: 100, height: 100, scale: 100, imageFit: imageFit === 'fill' ? 'fill' : 'cover' }

  // The box holds what fits into the frame, the scale takes over the rest.
  const shorter = Math.min(overlay.width, overlay.height)
  const width = Math.min(LARGEST, (frameScale * overlay.width) / shorter)
  const height = Math.min(LARGEST, (frameScale * overlay.height) / shorter)
  const scale = Math.min(frameScale * 100, Math.max(100, width, height))
  return { x, y, width: (width * 100) / scale, height: (height * 100) / scale, scale, imageFit }
}
