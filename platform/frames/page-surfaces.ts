import type { PageLink } from '../page/page-link.ts'
import { canPaintPages } from './paint-page.ts'
import { type FileNotice, FrameChannel, type SurfaceOrder, type SurfaceSize } from './frame-messages.ts'

interface Surface {
  readonly canvas: HTMLCanvasElement
  readonly worker: Worker
  readonly sizes: ResizeObserver
}

/**
 * Everything but the holes, which lie in the page as the surface itself does: the outer edge first, the rest by the even-odd rule.
 * By that rule a hole would show what lies beyond the edge, and the canvas is up to a pixel larger than wanted. Holes beside the
 * canvas are left out: for any shape the browser paints a mask as large as all of it with every picture.
 */
export function shapeWithHoles({ bounds, occlusions }: Pick<SurfaceOrder, 'bounds' | 'occlusions'>): string {
  const [farRight, farBottom] = [bounds.width + 1, bounds.height + 1]
  const outline = (left: number, top: number, right: number, bottom: number) =>
    left < right && top < bottom ? `M${left} ${top}H${right}V${bottom}H${left}z` : ''
  const holes = occlusions.map((hole) => {
    const [left, top] = [hole.x - bounds.x, hole.y - bounds.y]
    const [right, bottom] = [left + hole.width, top + hole.height]
    return outline(Math.max(left, -1), Math.max(top, -1), Math.min(right, farRight), Math.min(bottom, farBottom))
  })
  const path = holes.join('')
  return path && `path(evenodd, "${outline(-1, -1, farRight, farBottom)}${path}")`
}

/**
 * Live pictures over the page, where the main process wants them. They are canvases of the page: they move with its window,
 * and its dialogs stand above them.
 */
export function showSurfaces(link: PageLink): void {
  const surfaces = new Map<string, Surface>()

  function create(id: string): Surface {
    const canvas = document.createElement('canvas')
    canvas.dataset['surface'] = id
    document.body.append(canvas)
    const worker = new Worker(new URL('./surface-worker.js', import.meta.url), { type: 'module', name: `surface ${id}` })
    const mark = crypto.randomUUID().replaceAll('-', '')
    const offscreen = canvas.transferControlToOffscreen()
    // The largest that this screen can show.
    const slotBytes = Math.ceil(screen.width * devicePixelRatio) * Math.ceil(screen.height * devicePixelRatio) * 4
    worker.postMessage({ mark, slotBytes, canvas: offscreen }, [offscreen])
    worker.onmessage = () => link.send(FrameChannel.File, { mark, road: id } satisfies FileNotice)
    const sizes = new ResizeObserver(([entry]) => {
      const [pixels] = entry?.devicePixelContentBoxSize ?? []
      const size: SurfaceSize = { id, width: pixels?.inlineSize ?? 0, height: pixels?.blockSize ?? 0 }
      link.send(FrameChannel.Surface, size)
    })
    sizes.observe(canvas, { box: 'device-pixel-content-box' })
    const surface = { canvas, worker, sizes }
    surfaces.set(id, surface)
    return surface
  }

  link.on(FrameChannel.Surface, (payload) => {
    const order = payload as SurfaceOrder
    const { x, y, width, height } = order.bounds
    const { canvas } = surfaces.get(order.id) ?? create(order.id)
    canvas.style.cssText = `position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px;pointer-events:none;z-index:2147483647`
    canvas.style.clipPath = shapeWithHoles(order)
    canvas.style.display = order.visible ? 'block' : 'none'
  })
  link.on(FrameChannel.SurfaceStirred, (id) => surfaces.get(String(id))?.worker.postMessage(null))
  // What the operator does is to be seen at once, however busy this thread is with it.
  for (const name of ['pointerdown', 'keydown'])
    addEventListener(name, () => surfaces.forEach(({ worker }) => worker.postMessage(null)), { capture: true, passive: true })
  link.on(FrameChannel.SurfaceRemoved, (id) => {
    const surface = surfaces.get(String(id))
    surfaces.delete(String(id))
    surface?.sizes.disconnect()
    surface?.worker.terminate()
    surface?.canvas.remove()
  })
  link.send(FrameChannel.SurfacesWanted, canPaintPages())
}
