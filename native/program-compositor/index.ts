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

/** Where a layer lies and how it is drawn there. */
interface LayerPlace {
  /** Unique in its configuration. A layer whose id the next one names again lives on: nothing is opened anew, nothing jumps. */
  readonly id: string
  /** The window it lies in, in percent of the canvas. It cuts the picture and never turns: `rotate` turns the picture in it. */
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  /**
   * The settings as the pages' layer frames get them: the layer's crop and rotation composed into those of the material, its
   * `fit`, a `background` (black when missing, "transparent" for none), and for a placed window also `compositionWindowScale`,
   * `compositionWindowPanX` and `compositionWindowPanY`.
   */
  readonly transform: Readonly<Record<string, unknown>>
}

export interface PictureLayer extends LayerPlace {
  readonly provider: FrameProviderHandle
  /** 0 to 1 */
  readonly opacity?: number
  /** Show every picture of the source once, in order. */
  readonly everyPicture?: boolean
}

/** A composition within the composition: a canvas of 16:9 with layers of its own. */
export interface CompositionLayer extends LayerPlace {
  readonly layers: readonly ProgramLayer[]
}

export type ProgramLayer = PictureLayer | CompositionLayer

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
  /**
   * `start` for a composition: several layers, the lowest first, on a canvas of 16:9 that `transform` places as the pages do.
   * `background` is the canvas under the layers, black when missing.
   */
  startLayers(
    layers: readonly ProgramLayer[],
    overlay: FrameProviderHandle | null,
    width: number,
    height: number,
    fps: number,
    options: ProgramCoreOptions & { readonly background?: string },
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

export interface ProgramChange {
  readonly core: ProgramCore
  readonly token: number
  readonly pixels?: PixelReservation | null
  /** Through the configured transition, as `acceptTransition`. */
  readonly transition: boolean
}

export interface ProgramCompositorComponent {
  createInstance(): ProgramCore
  /**
   * Several programs change on one beat, all or none: the next one, or the first at or after `atTime` (microseconds of the
   * media clock). Throws "PROGRAM_COMMIT_REFUSED" when one of them has nothing ready to show.
   */
  commitTogether(changes: readonly ProgramChange[], atTime?: number): readonly (number | undefined)[]
}

/** Throws when the component is not there. */
export const loadProgramCompositor = () => loadComponent<ProgramCompositorComponent>('lyr_program_compositor')
