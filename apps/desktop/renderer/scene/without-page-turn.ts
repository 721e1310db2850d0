import type { StagePresentation } from './stage-presentation.ts'

/** Kinds that turn pages. */
const PAGED: readonly string[] = ['pdf', 'image-folder', 'pptx-static']

/** The take itself moves the whole picture: its pages come at once. */
export function withoutPageTurn(presentation: StagePresentation | null): StagePresentation | null {
  if (!presentation || !PAGED.includes(presentation.kind)) return presentation
  return { ...presentation, settings: { ...presentation.settings, transitionType: 'cut', transitionDurationMs: 0 } }
}
