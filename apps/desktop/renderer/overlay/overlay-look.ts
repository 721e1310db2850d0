import type { OverlayDefinition } from '#contracts/overlay/overlay-definition.ts'

const FULL_WIDTH = 1920
const TEXT_FONT = 'Inter, system-ui, sans-serif'

/** How a text size given for the full picture looks on a surface of this width. */
export const overlayFontSize = (fontSize: number, surfaceWidth: number): number =>
  fontSize * Math.max(0.05, surfaceWidth / FULL_WIDTH)

const colourAt = (colour: string, percent: number): string =>
  percent === 0 ? 'transparent' : `color-mix(in srgb, ${colour} ${percent}%, transparent)`

/** Places the box of an overlay on its surface and gives it the whole look, except what turns, crops and moves it. */
export function styleOverlayBox(box: HTMLElement, layer: OverlayDefinition, surfaceWidth: number): void {
  const { style } = box
  const width = (layer.width * layer.scale) / 100
  const height = (layer.height * layer.scale) / 100
  Object.assign(style, {
    left: `${layer.x - width / 2}%`,
    top: `${layer.y - height / 2}%`,
    width: `${width}%`,
    height: `${height}%`,
    zIndex: String(layer.slot),
    opacity: String(layer.opacity / 100),
    borderRadius: `${layer.borderRadius}px`,
    color: layer.color,
    fontSize: `${overlayFontSize(layer.fontSize, surfaceWidth)}px`,
    fontFamily: layer.fontFamily === '-apple-system' ? TEXT_FONT : `${JSON.stringify(layer.fontFamily)}, ${TEXT_FONT}`,
    fontWeight: layer.fontWeight,
    fontStyle: layer.italic ? 'italic' : 'normal',
    textDecoration: layer.underline ? 'underline' : 'none',
    lineHeight: String(layer.lineHeight / 100),
    textAlign: layer.textAlign,
  })
  style.setProperty('--overlay-background', colourAt(layer.background, layer.backgroundOpacity))
  style.setProperty('--overlay-fit', layer.imageFit)
}
