import type { OverlayLayer, OverlayState } from '#contracts/overlay/overlay-state.ts'

/** The overlays of all slots that hold one. */
export const definedOverlays = ({ slots }: Pick<OverlayState, 'slots'>): OverlayLayer[] => slots.filter((layer) => layer !== null)

export const visibleOverlays = (state: Pick<OverlayState, 'slots'>): OverlayLayer[] =>
  definedOverlays(state).filter(({ visible }) => visible)
