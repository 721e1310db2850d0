import type { OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'

type Effect = OverlayDefinition['effect']
type Moved = Pick<OverlayDefinition, 'effect' | 'effectDuration' | 'effectIteration' | 'effectDirection' | 'opacity'>

/** The positions of one cycle, in parts of the box. The box's own turn and mirroring stay, since they are its transform. */
const POSITIONS: Readonly<Record<Exclude<Effect, 'none'>, (opacity: number) => Keyframe[]>> = {
  fade: (opacity) => [{ opacity: opacity * 0.12 }, { opacity }, { opacity: opacity * 0.12 }],
  'slide-horizontal': () => [{ translate: '-90% 0%' }, { translate: '0% 0%' }, { translate: '90% 0%' }],
  'slide-vertical': () => [{ translate: '0% 95%' }, { translate: '0% 0%' }, { translate: '0% -95%' }],
  float: () => [
    { translate: '0% 0%', rotate: '-2deg' },
    { translate: '0% -8%', rotate: '2deg' },
    { translate: '0% 0%', rotate: '-2deg' },
  ],
  wander: () => [
    { translate: '-8% -4%' },
    { translate: '11% -12%', offset: 0.22 },
    { translate: '5% 13%', offset: 0.47 },
    { translate: '-17% 7%', offset: 0.71 },
    { translate: '-8% -4%' },
  ],
}

const running = new WeakMap<HTMLElement, { readonly effect: Effect; readonly opacity: number; readonly motion: Animation }>()

/** Keeps the repeating motion of a box as its overlay wants it. It goes on where it is, unless it has to start again. */
export function playOverlayEffect(box: HTMLElement, layer: Moved, { restart = false } = {}): void {
  const { effect, effectDuration, effectIteration, effectDirection } = layer
  const opacity = layer.opacity / 100
  const timing: OptionalEffectTiming = {
    duration: effectDuration * 1000,
    iterations: effectIteration === 'loop' ? Infinity : 1,
    direction: effectDirection,
    fill: 'both',
  }
  const known = running.get(box)
  if (known?.effect === effect && (effect !== 'fade' || known.opacity === opacity)) {
    known.motion.effect?.updateTiming(timing)
    if (restart) known.motion.currentTime = 0
    if (restart) known.motion.play()
    return
  }
  known?.motion.cancel()
  running.delete(box)
  if (effect === 'none') return
  const positions = POSITIONS[effect](opacity).map((position) => ({ ...position, easing: 'ease-in-out' }))
  const motion = box.animate(positions, timing)
  if (!restart && known?.effect === effect) motion.currentTime = known.motion.currentTime
  running.set(box, { effect, opacity, motion })
}
