import { settleOwners } from '#application/core/settle-owners.ts'
import type { StudioBridge } from '../preload/studio-bridge.ts'
import { createComposition, type Composition, type Section } from '../composition/composition.ts'
import type { PageShutdownStep, PageStep } from './page-plan.ts'

/** Every controller of the operator page by name. Each section adds its own to this record. */
// oxlint-disable-next-line typescript/no-empty-interface
export interface PageServices {}

/** What sections of different domains put together, in the order of their place. */
// oxlint-disable-next-line typescript/no-empty-interface
export interface PageRegistries {}

export interface PageRoot extends Composition<PageServices, PageRegistries, PageShutdownStep> {
  readonly document: Document
  readonly window: Window
  readonly bridge: StudioBridge
  readonly idFactory: () => string
  readonly now: () => string
}

export type PageSection = Section<PageRoot, PageStep>

export const createPageRoot = (window: Window, bridge: StudioBridge): PageRoot =>
  Object.freeze({
    ...createComposition<PageServices, PageRegistries, PageShutdownStep>((disposers) => settleOwners(disposers)),
    document: window.document,
    window,
    bridge,
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
  })
