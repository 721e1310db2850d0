/*
 * Turns the progress bar of each stage into page choices for `seek`. Moving the bar sends `input`
 * with `preview` true, and settling it sends `change` with `preview` false; both stop when
 * `signal` aborts.
 */
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { DiscreteKind } from './stage-transport-state.ts'

export interface DiscreteSeek {
  /** The operator still searches. */
  readonly preview: boolean
}

/** Lets the bars under the stages choose a page of one kind of material. */
export function bindDiscreteTransportProgress({
  document,
  kind,
  seek,
  signal,
}: {
  readonly document: Document
  readonly kind: DiscreteKind
  readonly seek: (surface: DirectionStage, page: number, options: DiscreteSeek) => unknown
  readonly signal: AbortSignal
}): void {
  for (const surface of DIRECTION_STAGES) {
    const range = pageElement<HTMLInputElement>(document, `#${surface}Progress`)
    const move = (preview: boolean) => () => {
      // The bar is acted on only while it is marked with this kind. Its value is text and may be
      // fractional: "2.6" asks for page 3.
      if (range.dataset['transportKind'] === kind) seek(surface, Math.round(Number(range.value)), { preview })
    }
    range.addEventListener('input', move(true), { signal })
    range.addEventListener('change', move(false), { signal })
  }
}
