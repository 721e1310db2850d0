import { setTimeout } from 'node:timers/promises'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { ProgramWindowComponent, ScreenWindow } from '#native/program-window/index.ts'
import type { Displays, Rectangle, StudioWindow, SurfaceResult, WindowSurfaces } from '../shell.ts'

export interface AudienceWindowsOptions {
  readonly openScreenWindow: ProgramWindowComponent['openScreenWindow']
  readonly display: string
  readonly displays: Pick<Displays, 'all' | 'primary' | 'matching' | 'on'>
  readonly windows: () => readonly StudioWindow[]
  /** Shows everything that has no window here. */
  readonly surfaces: WindowSurfaces
}

interface AudienceWindow {
  native: ScreenWindow
  bounds: Rectangle
  displayId: number
  surface?: Surface
}

interface Surface {
  provider: string
  transform: Readonly<Record<string, unknown>>
  framesPerSecond: number
  visible: boolean
}

/** Milliseconds that a film's picture waits on average until the program takes it up: half a beat. */
const HALF_BEAT = 8

/** How long a window waits at most until a page shows the program in its place. */
const LONGEST_FAREWELL = 8_000
const LOOK_MS = 50

const NOWHERE = { x: 0, y: 0, width: 0, height: 0 }
const DONE: SurfaceResult = Object.freeze({ ok: true })

const sameBounds = (a: Rectangle, b: Rectangle) => a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/**
 * What the audience sees stands in windows of this process, not in the browser's: no page that opens, hangs or dies shows on the
 * displays.
 */
export function createAudienceWindows(options: AudienceWindowsOptions) {
  const { openScreenWindow, display, displays, windows, surfaces } = options
  const open = new Map<number, AudienceWindow>()
  const owners = new Map<string, AudienceWindow>()
  const leaving = new Map<number, AudienceWindow>()
  /** Where the operator worked when the audience's windows were placed last. */
  let deskId: number | undefined
  /** Displays that went away with a program on them: it comes back with them. */
  const interrupted = new Set<number>()
  displays.on('display-removed', ({ id }) => {
    if (isForAudience(id)) interrupted.add(id)
  })

  function pixelsOf(bounds: Rectangle): Rectangle {
    const { bounds: whole, pixels, scaleFactor } = displays.matching(bounds)
    if (pixels && sameBounds(whole, bounds)) return pixels
    const scaled = (length: number) => Math.round(length * scaleFactor)
    return { x: scaled(bounds.x), y: scaled(bounds.y), width: scaled(bounds.width), height: scaled(bounds.height) }
  }

  const isForAudience = (id: number) => interrupted.has(id) || [...open.values()].some(({ displayId }) => displayId === id)

  function stand(one: AudienceWindow): void {
    // Whoever shows the program here goes on until the newcomer has a picture.
    const isTaken = [...open.values()].some((other) => other !== one && sameBounds(other.bounds, one.bounds))
    if (isTaken && !one.surface) return
    one.native.place(pixelsOf(one.bounds))
  }

  function place(windowId: number, bounds: Rectangle): void {
    // Where the operator works his own windows must be able to come to the front, also while another display repeats his.
    const { id, primary, internal } = displays.matching(bounds)
    let known = open.get(windowId)
    // With the lid of his laptop closed the audience's display is the main one, but not his: his desk must not cover the program.
    const isOnAir = interrupted.delete(id) || known !== undefined
    const isDeskAway = isOnAir && !displays.all().some((display) => display.id === deskId)
    if (internal || (primary && !isDeskAway)) {
      void giveWay(windowId, bounds)
      return
    }
    // While his laptop is closed, one display of the audience is the main one for the others.
    const main = displays.primary().id
    if (!primary && !isForAudience(main)) deskId = main
    if (known && sameBounds(known.bounds, bounds)) return
    // Back before a page took its place: it goes on here.
    known ??= leaving.get(windowId)
    leaving.delete(windowId)
    try {
      known ??= { native: openScreenWindow(display), bounds, displayId: id }
    } catch (error) {
      console.warn(`[LYR2 OUTPUT WINDOW] ${errorMessage(error)}`)
      return
    }
    Object.assign(known, { bounds, displayId: id })
    open.set(windowId, known)
    stand(known)
  }

  /** The audience sees the program until the window's page shows it by itself. */
  async function giveWay(windowId: number, bounds: Rectangle): Promise<void> {
    const one = open.get(windowId)
    if (!one) return
    const shown = [...owners].flatMap(([id, owner]) => (owner === one ? [id] : []))
    forget(windowId, one)
    leaving.set(windowId, one)
    one.bounds = bounds
    one.native.place(pixelsOf(bounds))
    const isPainted = (id: string) => Number(surfaces.getNativeSurfaceDiagnostics(id)['painted'] ?? 0) > 1
    for (const end = performance.now() + LONGEST_FAREWELL; shown.length > 0 && performance.now() < end; await setTimeout(LOOK_MS))
      if (leaving.get(windowId) !== one || shown.some(isPainted)) break
    if (open.get(windowId) === one) return
    if (leaving.get(windowId) === one) leaving.delete(windowId)
    one.native.close()
  }

  function forget(windowId: number, one: AudienceWindow): void {
    open.delete(windowId)
    for (const [id, owner] of owners) if (owner === one) owners.delete(id)
  }

  function close(windowId: number): void {
    leaving.delete(windowId)
    const one = open.get(windowId)
    if (!one) return
    forget(windowId, one)
    one.native.close()
  }

  function show({ native, surface }: AudienceWindow): void {
    if (!surface) return
    const { provider, transform, framesPerSecond, visible } = surface
    native.show(visible ? provider : null, { transform, framesPerSecond })
  }

  /** A window that somebody closed from outside comes back with its picture. */
  function bringBack(): void {
    for (const one of open.values()) {
      if (!one.native.figures().lost) continue
      try {
        const native = openScreenWindow(display)
        one.native.close()
        one.native = native
      } catch {
        // The screen itself is gone.
        return
      }
      stand(one)
      show(one)
    }
  }

  /** Changes a surface of the audience; false when the surface lies in a page. */
  function change(id: string, next: Partial<Surface>): boolean {
    const owner = owners.get(id)
    if (!owner?.surface) return false
    Object.assign(owner.surface, next)
    show(owner)
    return true
  }

  const routed = Object.freeze({
    bindFrameProviderSurface(id, windowHandle, bounds, provider, displayId) {
      const window = windows().find((one) => one.nativeHandle() === windowHandle)
      const owner = window && open.get(window.id)
      if (!owner) {
        owners.delete(id)
        return surfaces.bindFrameProviderSurface(id, windowHandle, bounds, provider, displayId)
      }
      surfaces.removeKeyedNativeSurface(id)
      owners.set(id, owner)
      owner.surface ??= { provider, transform: {}, framesPerSecond: 60, visible: true }
      change(id, { provider })
      stand(owner)
      return DONE
    },
    setFrameProviderSurfaceTransform: (id, given) => {
      const { videoRenderFps = 60, ...transform } = given
      return change(id, { transform, framesPerSecond: videoRenderFps })
        ? DONE
        : surfaces.setFrameProviderSurfaceTransform(id, given)
    },
    // The page shows through nowhere: what lies over a program lies in its picture.
    setKeyedNativeSurfaceOcclusions: (id, holes) => (owners.has(id) ? DONE : surfaces.setKeyedNativeSurfaceOcclusions(id, holes)),
    setKeyedNativeSurfaceVisible: (id, visible) =>
      change(id, { visible }) ? DONE : surfaces.setKeyedNativeSurfaceVisible(id, visible),
    removeKeyedNativeSurface(id) {
      const owner = owners.get(id)
      if (!owner) return surfaces.removeKeyedNativeSurface(id)
      // It stays, black, until the browser's window has gone, unless somebody else shows the program here already.
      const others = [...open.values()].filter((other) => other !== owner && other.surface?.visible)
      if (others.some((other) => sameBounds(other.bounds, owner.bounds))) owner.native.place(NOWHERE)
      change(id, { visible: false })
      owners.delete(id)
      return DONE
    },
    getNativeSurfaceDiagnostics(id) {
      const { native, surface } = owners.get(id) ?? {}
      return native ? { bound: true, ...surface, ...native.figures() } : surfaces.getNativeSurfaceDiagnostics(id)
    },
  } satisfies WindowSurfaces)

  /** Milliseconds from the moment when a film's picture is due to its light on the display that was opened first. */
  function pictureDelay(): number | undefined {
    const [delay] = [...open.values()].map(({ native }) => native.figures().delay).filter((one) => one > 0)
    return delay === undefined ? undefined : delay / 1000 + HALF_BEAT
  }

  return { place, close, bringBack, holds: (windowId: number) => open.has(windowId), surfaces: routed, pictureDelay }
}
