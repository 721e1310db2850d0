import type { PageLink } from '../page/page-link.ts'
import { tidyUp } from '../page/tidy-up.ts'
import { type FileNotice, FrameChannel, PAINTING, type PaintingWish } from './frame-messages.ts'
import { findPaintedPieces, type PaintedPiece } from './painted-pieces.ts'

/** Drawing elements on a canvas is still an experiment of the browser: its types are not in the standard library. */
interface PaintableCanvas extends HTMLCanvasElement {
  onpaint: (() => void) | null
  requestPaint(): void
}
interface ElementContext extends CanvasRenderingContext2D {
  drawElementImage(element: Element, x: number, y: number): void
}

/** Browsers may lose this experiment with any new version. */
export const canPaintPages = () =>
  'drawElementImage' in CanvasRenderingContext2D.prototype && 'requestPaint' in HTMLCanvasElement.prototype

/** The canvas grows in such steps, so that what moves doesn't change its size all the time. */
const STEP = 64

/** A canvas inside a painted page comes out whole only with this attribute. */
const PAINTED = 'layoutsubtree'

/**
 * The browser keeps every picture that such a canvas has shown until it next tidies up, which the few small objects of these pages
 * never make urgent: gigabytes would gather. So many pictures may wait.
 */
const MOST_KEPT = 16

/**
 * Paints all that stands in the page's body whenever it has changed, with its transparency, and hands it to native code.
 * The page lives on as before, only one canvas and one element deeper.
 */
export function paintPage(link: PageLink, { width, height, transparent, frameRate }: PaintingWish): void {
  const canvas = document.createElement('canvas') as PaintableCanvas
  const context = canvas.getContext('2d') as ElementContext
  const root = document.createElement('div')
  canvas.setAttribute(PAINTED, '')
  canvas.width = width
  canvas.height = height
  // Only a corner of it lies in the window: the browser would draw everything a second time there, for nobody.
  const place = `will-change:transform;transform:translate(${1 - width}px,${1 - height}px)`
  canvas.style.cssText = `position:fixed;left:0;top:0;width:${width}px;height:${height}px;${place}`
  root.style.cssText = `position:relative;width:${width}px;height:${height}px;overflow:hidden`
  root.append(...document.body.childNodes)
  canvas.append(root)
  document.body.append(canvas)

  const markCanvases = () => {
    for (const inner of root.querySelectorAll(`canvas:not([${PAINTED}])`)) inner.setAttribute(PAINTED, '')
  }
  markCanvases()
  new MutationObserver(markCanvases).observe(root, { childList: true, subtree: true })

  const worker = new Worker(new URL('./paint-worker.js', import.meta.url), { type: 'module', name: 'painting' })
  const mark = crypto.randomUUID().replaceAll('-', '')
  worker.postMessage({ mark, width, height, transparent })

  let rate = frameRate
  let due = 0
  let busy = true
  let waiting = false
  let kept = 0
  worker.onmessage = () => {
    busy = false
    if (waiting) canvas.requestPaint()
  }
  worker.addEventListener('message', () => link.send(FrameChannel.File, { mark, road: PAINTING } satisfies FileNotice), {
    once: true,
  })
  link.on(FrameChannel.PaintRate, (wanted) => {
    rate = Number(wanted)
  })

  function drawAll(): readonly PaintedPiece[] {
    context.fillStyle = '#000'
    context.fillRect(0, 0, width, height)
    context.drawElementImage(root, 0, 0)
    return [{ x: 0, y: 0, width, height, top: 0 }]
  }

  let count = 0
  function drawPieces(): readonly PaintedPiece[] {
    const pieces = findPaintedPieces(root, { width, height })
    const across = Math.max(...pieces.map((piece) => piece.width))
    const down = pieces.reduce((sum, piece) => sum + piece.height, 0)
    const stepped = (length: number, known: number) =>
      Math.max(Math.ceil(length / STEP) * STEP, pieces.length === count ? known : 0)
    const isWhole = down === height && across === width
    const wide = isWhole ? width : stepped(across, canvas.width)
    const high = isWhole ? height : stepped(down, canvas.height)
    if (canvas.width !== wide || canvas.height !== high) Object.assign(canvas, { width: wide, height: high })
    count = pieces.length
    context.clearRect(0, 0, wide, high)
    for (const piece of pieces) {
      context.save()
      context.beginPath()
      context.rect(0, piece.top, piece.width, piece.height)
      context.clip()
      // The browser shrinks what it draws by as much as the canvas is smaller than its place on the page.
      context.setTransform(width / wide, 0, 0, height / high, -piece.x, piece.top - piece.y)
      context.drawElementImage(root, 0, 0)
      context.restore()
    }
    return pieces
  }

  canvas.onpaint = () => {
    const now = performance.now()
    waiting = busy
    if (busy) return
    // A little early counts as in time: the browser's own beat is not exact.
    if (now < due - 4) return void requestAnimationFrame(() => canvas.requestPaint())
    due = Math.max(due + 1000 / rate, now)
    const pieces = transparent ? drawPieces() : drawAll()
    const frame = new VideoFrame(canvas, { timestamp: Math.round(now * 1000) })
    busy = true
    worker.postMessage({ frame, pieces }, [frame])
    if (!root.querySelector('canvas') || ++kept < MOST_KEPT) return
    kept = 0
    tidyUp()
  }
  canvas.requestPaint()
}
