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
  /** Show each picture so much later: its sound takes longer. */
  readonly delayMs?: number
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
  /** Show each picture so much later: its sound takes longer. */
  readonly delayMs?: number
}

/** A composition within the composition: a canvas of 16:9 with layers of its own. */
export interface CompositionLayer extends LayerPlace {
  readonly layers: readonly ProgramLayer[]
}

export type ProgramLayer = PictureLayer | CompositionLayer

/** Pixels kept for `accept`. */
export type PixelReservation = number

export interface ProgramSourceState {
  /** Of the layer, if it has one. */
  readonly id?: string
  readonly provider: FrameProviderHandle
  /**
   * "waiting": nothing shown yet. "live": one picture after another. "still": one picture, or one now and then. "silent": it
   * moved and has brought nothing for a second; a film that was paused, or a source that hangs. "ended": its provider is gone.
   */
  readonly state: 'waiting' | 'live' | 'still' | 'silent' | 'ended'
  /** Since its last picture. */
  readonly ageMs: number
}

/** Whoever reads the program, in any process. */
export interface ProgramReaderState {
  /** What its thread is called. */
  readonly name: string
  readonly process: number
  /** Different pictures that it holds. At the limit it gets no new one until it lets one go. */
  readonly held: number
  readonly limit: number
  /** How often it got none because of that. */
  readonly refused: number
  /** Since it took its last picture. */
  readonly idleMs?: number
}

/** How a program is. The counters only rise, so that a log can tell what happened between two lines. */
export interface ProgramDiagnostics {
  readonly transitionActive: boolean
  readonly width: number
  readonly height: number
  readonly frameRate: number
  readonly painted: number
  /** Shown again because nothing had changed. */
  readonly repeated: number
  /** There was no slot or no memory for a new frame; the old one stayed. */
  readonly dropped: number
  /** The machine was too slow. */
  readonly late: number
  /** Shared memory has no room for new pictures. */
  readonly memoryFull: boolean
  /** Since the last frame, and the longest time without one in the last half minute. */
  readonly frameAgeMs: number
  readonly longestGapMs: number
  readonly sources: readonly ProgramSourceState[]
  /** Of the configuration that is being prepared: a take waits for all of them. */
  readonly stagedSources: readonly ProgramSourceState[]
  readonly readers: readonly ProgramReaderState[]
}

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
  diagnostics(): ProgramDiagnostics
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
   * media clock). Answers the time of that beat, which their first new frames are stamped with. Throws
   * "PROGRAM_COMMIT_REFUSED" when one of them has nothing ready to show.
   */
  commitTogether(changes: readonly ProgramChange[], atTime?: number): number
}

/** Throws when the component is not there. */
export const loadProgramCompositor = () => loadComponent<ProgramCompositorComponent>('lyr_program_compositor')
