export interface PictureSize {
  readonly width: number
  readonly height: number
}

const sizes = new WeakMap<HTMLCanvasElement, PictureSize>()

/** The size of the picture that a canvas shows, however many pixels the canvas itself has. */
export const pictureSizeOf = (canvas: HTMLCanvasElement): PictureSize =>
  sizes.get(canvas) ?? { width: canvas.width, height: canvas.height }

/** Answers whether the canvas showed a picture of another size before. */
export function rememberPictureSize(canvas: HTMLCanvasElement, { width, height }: PictureSize): boolean {
  const before = pictureSizeOf(canvas)
  sizes.set(canvas, { width, height })
  return before.width !== width || before.height !== height
}
