import type { PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import type { PlaybackAction } from '#contracts/presentation/presentation-command.ts'

/** A slide show that a program runs, as one material uses it. Two materials of the same file share one show. */
export interface LivePresentationSession {
  readonly mode: 'live'
  /** 0 while nobody knows. */
  readonly slideCount: number
  /** The real path of the file. */
  readonly location: string
  /** Under this id its screen is captured. */
  readonly captureId: string
  readonly targetName: string
  readonly processId: number
  readonly hasAudio: boolean
  /** A data URL, or empty. */
  readonly thumbnailUrl: string
  readonly readOnly: boolean
}

export type ShowSettings = Readonly<Record<string, unknown>>

/** Where the sound of a show is heard: "program", "stream-program" or a physical output by its owner. */
export interface ShowSoundPlace {
  readonly surface?: string
}

/** The slide shows that run in a program of their own. */
export interface LiveShows {
  prepare(
    location: string,
    wish: { readonly materialId: string; readonly analysis: PresentationAnalysis },
  ): Promise<LivePresentationSession>
  /** Whether the material has a session here, its show running or not. */
  has(materialId: string): boolean
  /** Refuses a show that is gone with `PPTX_SHOW_CLOSED`. */
  open(materialId: string): LivePresentationSession
  isAvailable(materialId: string): boolean
  /** From 1; null when there is no show, or it does not say. */
  readSlide(materialId: string): Promise<number | null>
  enterControl(materialId: string): Promise<object>
  changeSlide(materialId: string, slide: number): Promise<{ readonly slide: number; readonly mode: 'live' }>
  /**
   * With "next" and "previous" one click on or back, animations included; with "first" the show begins anew. Then with the slide
   * where it stands.
   */
  controlPlayback(
    materialId: string,
    action: PlaybackAction,
  ): Promise<{ readonly action: PlaybackAction; readonly mode: 'live'; readonly slide?: number }>
  /** Whether an audience sees it, or is about to. */
  setAudience(materialId: string, present: boolean): Promise<unknown>
  /** Only that show is heard there from now on. */
  setActiveProgram(materialId: string | null, settings?: ShowSettings, place?: ShowSoundPlace): Promise<string | null>
  setProgramAudio(materialId: string, on: boolean): Promise<object>
  close(materialId: string): Promise<void>
  dispose(): Promise<void>
}
