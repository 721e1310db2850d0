import { isOneOf, ownField } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { PLAIN_TRANSFORM } from '../material/picture-settings.ts'
import type { OutputTransform } from './output-snapshot.ts'

const isSceneAspect = isOneOf(['auto', '16:9', '16:10', '4:3', '21:9', '1:1', '9:16'] as const)

const SIZE = [1, 500] as const
const SHIFT = [-1200, 1200] as const
const TURN = [0, 360] as const

/** Any record becomes a whole transform: what it does not say, or says wrongly, is the default. */
export function normalizeOutputTransform(input?: unknown): OutputTransform {
  const read = (key: keyof typeof PLAIN_TRANSFORM, [min, max]: readonly [number, number]) => {
    const value = ownField(input, key)
    const number = typeof value === 'boolean' ? Number(value) : toNumber(value)
    return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : PLAIN_TRANSFORM[key]
  }
  const sceneAspect = ownField(input, 'sceneAspect')
  return Object.freeze({
    videoRenderFps: toNumber(ownField(input, 'videoRenderFps')) === 30 ? 30 : 60,
    sceneAspect: isSceneAspect(sceneAspect) ? sceneAspect : 'auto',
    scale: read('scale', SIZE),
    stretchX: read('stretchX', SIZE),
    stretchY: read('stretchY', SIZE),
    offsetX: read('offsetX', SHIFT),
    offsetY: read('offsetY', SHIFT),
    rotate: read('rotate', TURN),
  })
}
