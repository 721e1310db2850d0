import type { FrameProviderHandle } from '../frame/frame-texture.ts'

/** A window of any program, as the desktop knows it. */
export interface DesktopWindow {
  readonly windowId: number
  /** 0 when the desktop does not know its process. */
  readonly pid: number
  readonly title: string
  readonly ownerName: string
  /** What the desktop calls the program, whatever language it speaks. */
  readonly bundleId: string
  /** False for a minimised or hidden window. */
  readonly onScreen: boolean
  /** Whether its picture goes on: some desktops have minimised windows painted, too. */
  readonly isPainted?: boolean
  /** True for windows that a person works with; panels and desktops are none. */
  readonly regularApplication: boolean
}

export interface DesktopScreen {
  /** "screen:" and what follows. */
  readonly id: string
  readonly name: string
  readonly displayId: string
  /** A data address; empty when there is no picture of it. */
  readonly thumbnailUrl: string
}

export interface WindowOwner {
  readonly pid: number
  readonly bundleId: string
  readonly name: string
}

export interface WindowRegistry {
  listWindows(): Promise<readonly DesktopWindow[]>
  /** Nothing when there is no such window, or nobody knows whose it is. */
  windowOwner(windowId: number): Promise<WindowOwner | undefined>
  /** Brings a minimised window back. */
  keepWindowVisible(windowId: number, pid: number, title: string): Promise<WindowWake>
  /** Has the program show its windows. */
  activateApplication(pid: number): Promise<boolean>
}

export type WindowWake = { readonly ok: true } | { readonly ok: false; readonly reason: string; readonly minimizedStatus: string }

export interface ProducerStatus {
  readonly ready: boolean
  readonly frames: number
  readonly failed: boolean
  readonly message?: string
}

/** Captures windows and screens, one producer for each, by the id of what they capture. */
export interface CaptureProducers {
  /** Starts it, or changes the rate of one that runs. */
  ensureProducer(
    sourceId: string,
    framesPerSecond: number,
    pixelFormat: 'bgra',
    cropTop: number,
    slideAspect: number,
  ): { readonly ok: boolean; readonly message?: string }
  setProducerFps(sourceId: string, framesPerSecond: number): void
  status(sourceId: string): ProducerStatus
  getFrameProviderHandle(sourceId: string): FrameProviderHandle | null
  stopProducer(sourceId: string): unknown
  /** The screens may lie elsewhere now. */
  refreshGeometry(): void
}

/** The number in a window's id, 0 for anything else. */
export const windowNumberOf = (sourceId: string): number => Number(/^window:(\d+)(?::\d+)?$/.exec(sourceId)?.[1] ?? 0)
export const windowSourceId = (windowId: number): string => `window:${windowId}:0`
