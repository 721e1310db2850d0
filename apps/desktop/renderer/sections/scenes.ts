import type { DirectionStage } from '#contracts/output/directions.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { createLiveVideoCards } from '../scene/live-video-cards.ts'
import { createPreviewController } from '../scene/preview-controller.ts'
import { createTakeTransitionController } from '../take/take-transition-controller.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'

type StagePresentations = Record<DirectionStage, ScenePresentation | null>

declare module '../page-root.ts' {
  interface PageServices {
    /** What the main direction's stages show: decides whose transport a command for a stage reaches. */
    transportPresentations: Readonly<StagePresentations>
  }
}

function buildLiveCards(root: PageRoot): void {
  const cards = createLiveVideoCards({
    document: root.document,
    sceneEvents: root.bridge.sceneEvents,
    requestProgram: root.bridge.programCardPreview,
    onError: (error) => console.error('[LYR2 LIVE VIDEO CARD FAILED]', error),
  })
  root.atShutdown('interface', 49, cards.dispose)
}

function buildTakeTransitions(root: PageRoot): void {
  const { document, bridge } = root
  const preferences = root.need('preferences')
  const controller = createTakeTransitionController({ document, events: bridge.sceneEvents, preferences })
  root.atShutdown('interface', 50, controller.dispose)
}

function buildPreview(root: PageRoot): void {
  const { document, idFactory, now } = root
  const { bridge } = root.need('directionScope')
  const controller = createPreviewController({
    view: root.need('projectView'),
    commandPort: bridge.sceneCommands,
    events: bridge.sceneEvents,
    report: (failure) => reportRuntimeError(document, failure),
    idFactory,
    now,
  })
  root.atShutdown('interface', 51, controller.dispose)
}

function projectTransports(root: PageRoot): void {
  const shown: StagePresentations = { preview: null, program: null }
  root.provide('transportPresentations', shown)
  const unsubscribe = root.bridge.sceneEvents.subscribe((event: SceneEvent) => {
    if (event.type === 'scene.preview.changed.v1') shown.preview = event.presentation
    else if (event.type === 'scene.surface.refreshed.v1') shown[event.surface] = event.presentation
    else if (event.type === 'scene.program.committed.v1') {
      shown.preview = event.previewPresentation
      shown.program = event.programPresentation
    }
  })
  root.atShutdown('interface', 52, unsubscribe)
}

export const scenesSection: PageSection = {
  name: 'scenes',
  steps: { 22: buildLiveCards, 38: buildTakeTransitions, 72: buildPreview, 78: projectTransports },
}
