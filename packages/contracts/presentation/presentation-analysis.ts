export const PRESENTATION_ROUTES = Object.freeze({
  /** Its slides are drawn once and shown as still pictures. */
  still: 'quicklook-pdf',
  /** A slide-show program runs it, and its screen is captured. */
  live: 'powerpoint-capture',
} as const)

export type PresentationRoute = (typeof PRESENTATION_ROUTES)[keyof typeof PRESENTATION_ROUTES]

/** What the file of a slide show tells about it, before any program has opened it. Stored as the material's metadata. */
export interface PresentationAnalysis {
  /** 0 while `slideCountPending`. */
  readonly slideCount: number
  readonly slideCountPending?: boolean
  /** Slides that the speaker has hidden, by their numbers. */
  readonly hiddenSlides?: readonly number[]
  readonly complexity: 'simple' | 'complex'
  readonly route: PresentationRoute
  /** Protected against changes: the operator is asked before it is opened. */
  readonly requiresReadOnly: boolean
  readonly hasVideo: boolean
  readonly hasAudio: boolean
  /** Why it is complex, in words. */
  readonly reasons: readonly string[]
  readonly format?: 'ppt-legacy'
  readonly mediaCount?: number
  readonly mediaPaths?: readonly string[]
  readonly hasAnimations?: boolean
  readonly hasTransitions?: boolean
  readonly hasInteractiveActions?: boolean
  /** In the units of the file. */
  readonly width?: number
  readonly height?: number
  readonly aspectRatio?: number
}
