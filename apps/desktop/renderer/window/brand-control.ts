import { setControlTitle } from '../toolkit/element.ts'

export interface PointerPosition {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface BrandControlPort {
  toggleSimpleFullscreen(): void
  /** Where the pointer stands over the window, also when the page hears no movement. */
  readonly pointerPosition?: (() => Promise<PointerPosition | null>) | null
}

const RECONCILE_EVERY_MS = 40

/** The studio's name in the head: it shows that it enlarges the window while the pointer is on it, and does so when pressed. */
export function installBrandControl(window: Window, port: BrandControlPort): () => void {
  const { document } = window
  const control = document.querySelector<HTMLButtonElement>('.app-titlebar-name')
  const logo = control?.querySelector<HTMLElement>('.app-titlebar-logo')
  const hint = control?.querySelector<HTMLElement>('.app-titlebar-expand')
  if (!control || !logo || !hint) return () => {}

  const listeners = new AbortController()
  const { signal } = listeners
  const show = (shown: boolean) => {
    if (hint.hidden === shown) hint.hidden = !shown
  }
  show(false)
  for (const type of ['pointerenter', 'pointermove']) logo.addEventListener(type, () => show(true), { signal })
  logo.addEventListener('pointerleave', () => show(false), { signal })
  for (const type of ['blur', 'resize']) window.addEventListener(type, () => show(false), { signal })

  function isOverLogo({ x, y, width, height }: PointerPosition): boolean {
    if (width <= 0 || height <= 0) return false
    const left = (x * window.innerWidth) / width
    const top = (y * window.innerHeight) / height
    const box = logo?.getBoundingClientRect()
    if (!box || left < box.left || left >= box.right || top < box.top || top >= box.bottom) return false
    return logo?.contains(document.elementFromPoint(left, top)) === true
  }

  const { pointerPosition } = port
  if (pointerPosition) {
    const reconcile = async () => {
      const position = await pointerPosition().catch(() => null)
      if (signal.aborted) return
      show(position !== null && isOverLogo(position))
      window.setTimeout(() => void reconcile(), RECONCILE_EVERY_MS)
    }
    void reconcile()
  }

  control.disabled = false
  setControlTitle(control, 'Развернуть или вернуть прежний размер окна')
  const toggle = () => {
    show(false)
    port.toggleSimpleFullscreen()
  }
  control.addEventListener('click', toggle, { signal })
  const toggleByKey = ({ code, repeat }: KeyboardEvent) => {
    if (code === 'F11' && !repeat) toggle()
  }
  window.addEventListener('keydown', toggleByKey, { signal })
  return () => listeners.abort()
}
