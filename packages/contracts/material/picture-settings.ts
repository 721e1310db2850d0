/** How a new material lies in its frame: whole, centred, unchanged. */
export const DEFAULT_PICTURE_SETTINGS = Object.freeze({
  fit: 'contain',
  background: '#000000',
  scale: 100,
  stretchX: 100,
  stretchY: 100,
  offsetX: 0,
  offsetY: 0,
  rotate: 0,
  cropTop: 0,
  cropRight: 0,
  cropBottom: 0,
  cropLeft: 0,
} as const)
