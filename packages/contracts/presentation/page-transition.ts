import { isKeyOf } from '../core/command-table.ts'
import { ownField } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'

/** What the operator may choose for a paged material, and the take transition that shows it. */
const SHOWN_AS = Object.freeze({
  cut: 'cut',
  dissolve: 'dissolve',
  fade: 'fade-black',
  slide: 'wipe-left',
  zoom: 'zoom',
  wipe: 'wipe-left',
} as const)

export type PageTransitionSetting = keyof typeof SHOWN_AS

export const PAGE_TRANSITION_MAX_MS = 10_000
const DEFAULT_MS = 500

export interface PageTransition {
  readonly type: (typeof SHOWN_AS)[PageTransitionSetting]
  readonly durationMs: number
}

export const isPageTransitionSetting = isKeyOf(SHOWN_AS)

/** How a PDF, an image folder or a slide show turns its pages, by the settings of the material. */
export function pageTransition(settings?: unknown): PageTransition {
  const setting = ownField(settings, 'transitionType')
  const type = isPageTransitionSetting(setting) ? SHOWN_AS[setting] : 'cut'
  const durationMs = type === 'cut' ? 0 : readDuration(ownField(settings, 'transitionDurationMs'))
  return Object.freeze({ type, durationMs })
}

function readDuration(value: unknown): number {
  const duration = toNumber(value ?? DEFAULT_MS)
  return Number.isFinite(duration) ? Math.min(PAGE_TRANSITION_MAX_MS, Math.max(0, duration)) : DEFAULT_MS
}
