/** How a picture is shifted, turned and scaled where it is shown. Shifts and sizes are in percent, `rotate` in degrees. */
export interface PictureTransform {
  readonly scale: number
  readonly stretchX: number
  readonly stretchY: number
  readonly offsetX: number
  readonly offsetY: number
  readonly rotate: number
}

export const PLAIN_TRANSFORM: PictureTransform = Object.freeze({
  scale: 100,
  stretchX: 100,
  stretchY: 100,
  offsetX: 0,
  offsetY: 0,
  rotate: 0,
})

/** How a new material lies in its frame: whole, centred, unchanged. */
export const DEFAULT_PICTURE_SETTINGS = Object.freeze({
  fit: 'contain',
  background: '#000000',
  ...PLAIN_TRANSFORM,
  cropTop: 0,
  cropRight: 0,
  cropBottom: 0,
  cropLeft: 0,
} as const)

export type PictureNumber = Exclude<keyof typeof DEFAULT_PICTURE_SETTINGS, 'fit' | 'background'>

/** The least and the most of each number. */
export const PICTURE_LIMITS: Readonly<Record<PictureNumber, readonly [least: number, most: number]>> = Object.freeze({
  scale: [1, 500],
  stretchX: [1, 300],
  stretchY: [1, 300],
  offsetX: [-100, 100],
  offsetY: [-100, 100],
  rotate: [0, 360],
  cropTop: [0, 100],
  cropRight: [0, 100],
  cropBottom: [0, 100],
  cropLeft: [0, 100],
})
