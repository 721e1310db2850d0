import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import type { PlaybackAction } from '#contracts/presentation/presentation-command.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { LivePresentationSession, LiveShows } from './live-shows.ts'

/** A slide show whose slides are still pictures. */
export interface StaticPresentationSession {
  readonly mode: 'static'
  /** Slide 1. */
  readonly frame: FrameFile
  readonly slideCount: number
  /** By their numbers. */
  readonly hiddenSlides?: readonly number[] | undefined
}

export type PresentationSession = StaticPresentationSession | LivePresentationSession

export type ShownSlide =
  | { readonly slide: number; readonly mode: 'static'; readonly frame: FrameFile }
  | { readonly slide: number; readonly mode: 'live' }

interface Place {
  readonly surface?: MaterialSurface
}

/**
 * Reads slide-show files and runs them. `materialId` names a session in all calls: the caller gives each preparation a name
 * of its own, so that a session which ends late never meets a newer one of the same material.
 */
export interface PresentationControllerPort {
  analyze(location: string): Promise<PresentationAnalysis>
  prepare(location: string, wish: { readonly materialId: string }): Promise<PresentationSession>
  /** Ends well only when the session can be used. */
  open(materialId: string): Promise<unknown>
  changeSlide(materialId: string, slide: number, place?: Place): Promise<ShownSlide>
  /**
   * With "next" and "previous" a live show goes one click on or back, animations included, with "first" it begins anew, and says
   * where it stands.
   */
  controlPlayback(materialId: string, action: PlaybackAction, place?: Place): Promise<{ readonly slide?: number }>
  close(materialId: string): Promise<unknown>
  /** Prints still slides whose file was saved anew since, for whoever prepares it next. Answers whether there are any. */
  printAnew?(materialId: string, location: string): Promise<boolean>
  /** Whether a program has to run the deck anew, or for the first time, because its file was saved since. */
  needsNewShow?(materialId: string, location: string): Promise<boolean>
  isLiveSessionAvailable?(materialId: string): boolean
  readSlide?(materialId: string): Promise<number | null>
  enterControl?(materialId: string): Promise<unknown>
  setAudience?: LiveShows['setAudience']
  setActiveProgram?: LiveShows['setActiveProgram']
  setProgramAudio?: LiveShows['setProgramAudio']
  /** Somebody may soon ask for the picture of the slide. */
  drawAhead?(materialId: string, slide: number): void
  /** Keeps the pictures of exactly these slides. */
  retainPages?(materialId: string, slides: readonly number[]): void
  exportPdf?(location: string, pdfPath: string): Promise<{ readonly pageCount: number }>
}
