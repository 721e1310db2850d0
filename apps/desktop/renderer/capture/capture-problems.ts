import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { interfaceSourceText } from '../../localization/page-source-texts.ts'

/** On the document, when a live source is lost, comes back, or something else becomes known of it. */
export const CAPTURE_PROBLEM = 'lyr-capture-problem'

export interface CaptureProblem {
  readonly materialId: string
  /** Empty when nothing is wrong. */
  readonly problem: string
}

/** What is wrong with live sources now, by material. Each change is told once. */
export function followCaptureProblems(
  document: Document,
  signal: AbortSignal,
  changed: (change: CaptureProblem) => void,
): ReadonlyMap<string, string> {
  const problems = new Map<string, string>()
  document.addEventListener(
    CAPTURE_PROBLEM,
    (event) => {
      const { materialId, problem } = (event as CustomEvent<CaptureProblem>).detail
      if (problem === (problems.get(materialId) ?? '')) return
      if (problem === '') problems.delete(materialId)
      else problems.set(materialId, problem)
      changed({ materialId, problem })
    },
    { signal },
  )
  return problems
}

/** What is wrong with what a stage shows: with a source itself, or with one in a composition. Empty when nothing is. */
export function problemOnStage(
  document: Document,
  problems: ReadonlyMap<string, string>,
  shown: { readonly materialId: string; readonly presentation: MaterialPresentation | null },
): string {
  const own = problems.get(shown.materialId)
  if (own !== undefined) return own
  for (const { materialId, presentation } of compositionPresentationLeaves(shown.presentation)) {
    const problem = problems.get(materialId)
    if (problem === undefined) continue
    if (presentation.kind !== 'capture') return problem
    // What of a camera's sound is missing may not even be wanted in a composition.
    const card = document.querySelector(`.media-item[data-material-id="${CSS.escape(materialId)}"]`)
    const name = card?.matches('.unavailable, [data-no-signal]') ? card.querySelector('.media-title-name') : null
    if (name) return `Источник «${interfaceSourceText(name)}» временно недоступен. Восстанавливаем изображение.`
  }
  return ''
}
