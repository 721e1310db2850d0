const FITS = { contain: Math.min, cover: Math.max } as const

/** The last picture of each canvas in its own size. */
const sources = new WeakMap<Element, OffscreenCanvas>()

function put(canvas: HTMLCanvasElement | OffscreenCanvas, picture: ImageData): void {
  const { width, height } = picture
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D | null
  if (!context) throw new Error('NATIVE_FRAME_CANVAS_UNAVAILABLE')
  context.putImageData(picture, 0, 0)
}

/** Whole pixels of the page that the canvas covers, before anything turns or scales it. */
function roomOf(canvas: HTMLCanvasElement) {
  const { width, height, objectFit, objectPosition } = getComputedStyle(canvas)
  const [across = 50, down = 50] = objectPosition.split(' ').map(parseFloat)
  return { width: Math.ceil(parseFloat(width)), height: Math.ceil(parseFloat(height)), objectFit, across, down }
}

function fit(canvas: HTMLCanvasElement, picture: OffscreenCanvas): void {
  const { width, height, objectFit, across, down } = roomOf(canvas)
  if (!(width > 0 && height > 0)) return
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d')
  const choose = objectFit === 'contain' || objectFit === 'cover' ? FITS[objectFit] : undefined
  const factor = choose?.(width / picture.width, height / picture.height)
  const [drawnWidth, drawnHeight] = factor ? [picture.width * factor, picture.height * factor] : [width, height]
  // Beside the picture the background of the material shows.
  context?.clearRect(0, 0, width, height)
  context?.drawImage(
    picture,
    ((width - drawnWidth) * across) / 100,
    ((height - drawnHeight) * down) / 100,
    drawnWidth,
    drawnHeight,
  )
}

/** A picture at rest has to follow when its room changes. */
const rooms = new ResizeObserver((entries) => {
  for (const { target } of entries) {
    const source = sources.get(target)
    if (!target.isConnected) rooms.unobserve(target)
    else if (source) fit(target as HTMLCanvasElement, source)
  }
})

/**
 * Draws a picture as large as the canvas stands on the page. The browser paints a canvas of a painted page pixel by pixel: one
 * with fewer pixels than it has room for would come out small in its corner, one with more would be cut off.
 */
export function drawFitted(canvas: HTMLCanvasElement, picture: ImageData | OffscreenCanvas): void {
  const known = sources.get(canvas)
  if (picture instanceof OffscreenCanvas) sources.set(canvas, picture)
  else {
    const { width, height } = roomOf(canvas)
    // Films of the program's own size are the rule, and need no second drawing.
    if (!known && picture.width === width && picture.height === height) return put(canvas, picture)
    const source = known ?? new OffscreenCanvas(picture.width, picture.height)
    put(source, picture)
    sources.set(canvas, source)
  }
  const refit = () => {
    const source = sources.get(canvas)
    if (source) fit(canvas, source)
  }
  refit()
  if (known) return
  rooms.observe(canvas)
  new MutationObserver(() => canvas.isConnected && refit()).observe(canvas, { attributes: true, attributeFilter: ['style'] })
}
