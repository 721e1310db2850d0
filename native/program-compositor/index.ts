import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

export interface ProgramCoreOptions {
  /** The material's settings with its `fit`: drawn as the pages draw it. */
  readonly transform: Readonly<Record<string, unknown>>
  /** Names this configuration; every frame that shows it answers this token. */
  readonly frameToken: number
  /** Configurations with the same id show the same thing, so a change among them never disturbs a running transition. */
  readonly transactionId: number
  readonly transitionId?: string
  readonly durationMs?: number
  readonly deferTransition?: boolean
  /** The overlay moves: read it again for every frame. */
  readonly liveOverlay?: boolean
  /** Show every picture of the source once, in order. */
  readonly strictBaseCadence?: boolean
}

/** Pixels kept for `accept`. */
export type PixelReservation = number

/** Mixes one direction's program picture on threads of its own. Every call returns at once. */
export interface ProgramCore {
  /** Stages a configuration; what is on air goes on. */
  start(
    picture: FrameProviderHandle,
    overlay: FrameProviderHandle | null,
    width: number,
    height: number,
    fps: number,
    options: ProgramCoreOptions,
  ): { readonly ok: boolean; readonly message?: string }
  /** `ok` once the configuration of the last `start` has been painted. */
  getFrame(): { readonly ok: boolean }
  /** Puts a configuration on air, beginning with the reserved pixels; answers their generation when they show at once. */
  accept(token: number, pixels?: PixelReservation | null): number | undefined
  /** The same through the configured transition. False when there is none. */
  acceptTransition(token: number, pixels?: PixelReservation | null): boolean
  begin(): void
  /** The staged output. */
  getHandle(): FrameProviderHandle
  /** The committed output. */
  getCommittedHandle(): FrameProviderHandle
  frameToken(generation: number): number | undefined
  /** Throws "PROGRAM_READY_PIXELS_UNAVAILABLE" when that frame is gone already. */
  reserve(token: number, generation: number): PixelReservation
  releaseReservation(pixels: PixelReservation | null | undefined): void
  diagnostics(): {
    readonly transitionActive: boolean
    readonly width: number
    readonly height: number
    readonly frameRate: number
    readonly painted: number
    readonly repeated: number
    /** No slot was free: readers held them all. */
    readonly dropped: number
    /** The machine was too slow. */
    readonly late: number
  }
  stopAsync(): Promise<void>
}

export interface ProgramCompositorComponent {
  createInstance(): ProgramCore
}

/** Throws when the component is not there. */
export const loadProgramCompositor = () => loadComponent<ProgramCompositorComponent>('lyr_program_compositor')
