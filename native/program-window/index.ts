import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** A window of this process that shows one provider above everything else. Black wherever it has no picture. */
export interface ScreenWindow {
  /** In pixels of the whole screen. */
  place(bounds: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }): void
  /** Null is black. */
  show(
    provider: FrameProviderHandle | null,
    view: { readonly transform: Readonly<Record<string, unknown>>; readonly framesPerSecond: number },
  ): void
  figures(): {
    /** Pictures that stood on the screen. */
    readonly shown: number
    /** When the newest did, in microseconds of the media clock. */
    readonly shownAt: number
    /** From the stamp of a picture to its light on the screen, in microseconds. 0 until it is known. */
    readonly delay: number
    /** Nothing reaches the screen any more. */
    readonly lost: boolean
  }
  close(): void
}

export interface ProgramWindowComponent {
  /** Throws when the screen can't take pictures out of shared memory. */
  openScreenWindow(display: string): ScreenWindow
}

/** Throws when the component is not there. */
export const loadProgramWindow = () => loadComponent<ProgramWindowComponent>('lyr_program_window')
