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
