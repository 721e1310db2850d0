import {
  directionSurface,
  isAdditionalDirection,
  isDirectionStage,
  MAIN_DIRECTION_ID,
  surfaceDirection,
  type AdditionalDirectionId,
  type DirectionId,
  type DirectionStage,
} from '#contracts/output/directions.ts'
import { isPreviewMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { createScenePreviewAssignCommand, createSceneTakeCommand } from '#contracts/scene/scene-command.ts'
import type { TakeTransition } from '#contracts/scene/take-transition.ts'
import { build, planOf } from '../composition/composition.ts'
import type { StudioBridge } from '../preload/studio-bridge.ts'
import { createDirectionWorkspaceModel } from '../renderer/direction/direction-workspace-model.ts'
import { PAGE_SHUTDOWN_STEPS, PAGE_STEPS } from '../renderer/page-plan.ts'
import { createPageRoot, type PageSection } from '../renderer/page-root.ts'
import type { MaterialCardEntry } from '../renderer/project/material-card.ts'
import { isTimed, type StageTransport, type StageTransports } from '../renderer/scene/stage-transport-state.ts'
import { directionsSection } from '../renderer/sections/directions.ts'
import { documentsSection } from '../renderer/sections/documents.ts'
import { imagesSection } from '../renderer/sections/images.ts'
import { materialsSection } from '../renderer/sections/materials.ts'
import { presentationsSection } from '../renderer/sections/presentations.ts'
import { videosSection } from '../renderer/sections/videos.ts'
import { createStreamCatalogReadModel, type StageRole } from '../renderer/stream/stream-catalog-read-model.ts'
import { createStreamMaterialActions } from '../renderer/stream/stream-material-actions.ts'
import { createStreamTransportController, type TransportAction } from '../renderer/stream/stream-transport-controller.ts'
import { projectStreamTransport, streamSurface, type SurfaceForRole } from '../renderer/stream/stream-transport-state.ts'
import { only } from './played-desk.ts'

/** Where the operator directs. */
export type Desk = DirectionId | 'stream'

/** What the bar under a stage says. */
export interface Bar {
  readonly materialId: string
  /** A page from 1, or seconds. */
  readonly place: number
  readonly end: number
  readonly playing: boolean
}

interface Actions {
  readonly transport: (surface: string, action: string) => unknown
  readonly seek: (surface: string, place: number, options: { readonly preview: boolean }) => unknown
}

function read(transport: StageTransport | null | undefined): Bar | null {
  if (!transport) return null
  const { materialId, playing } = transport
  if (isTimed(transport)) return { materialId, playing, place: transport.position, end: transport.duration }
  if ('page' in transport) return { materialId, playing, place: transport.page, end: transport.pageCount }
  return { materialId, playing, place: transport.index, end: transport.count }
}

/** A page that nobody sees: whatever is asked of its elements, there is nothing. */
const anything: unknown = new Proxy(() => anything, {
  get: (_, name) => (name === Symbol.toPrimitive ? () => '' : anything),
  set: () => true,
})
export const unseen = anything as Window & Document
Object.assign(globalThis, {
  requestAnimationFrame: (draw: () => void) => setTimeout(draw, 16),
  cancelAnimationFrame: (timer: NodeJS.Timeout) => clearTimeout(timer),
})

/** The two bars of a workspace: the stream's, or that of a further output. */
function openWorkspace(bridge: StudioBridge, directionId?: AdditionalDirectionId) {
  const sources = {
    projectEvents: bridge.projectEvents,
    materialEvents: {
      image: bridge.imageEvents,
      'image-folder': bridge.imageFolderEvents,
      pdf: bridge.pdfEvents,
      presentation: bridge.presentationEvents,
      video: bridge.videoEvents,
      audio: bridge.audioMaterialEvents,
    },
  }
  const surfaceForRole: SurfaceForRole = (role) =>
    directionId ? directionSurface(directionId, role === 'live' ? 'program' : role) : streamSurface(role)
  function openOutput(id: AdditionalDirectionId) {
    const model = createDirectionWorkspaceModel({ ...sources, sceneEvents: bridge.directionViews })
    model.select(id)
    model.setVisible(true)
    return model
  }
  const catalog = directionId
    ? openOutput(directionId)
    : createStreamCatalogReadModel({ ...sources, sceneEvents: bridge.streamScene })
  const [idFactory, now] = [() => crypto.randomUUID(), () => 'now']
  const control = createStreamTransportController({ root: unseen, catalog, bridge, idFactory, now, onError() {}, surfaceForRole })
  return {
    bar: (role: StageRole) => read(projectStreamTransport(catalog.snapshot(), role, surfaceForRole)),
    catalog,
    control,
    dispose() {
      control.dispose()
      catalog.dispose()
    },
  }
}

/** The operator's page as far as it shows and steers the stages. */
export async function createPlayedStages(bridge: StudioBridge) {
  const bars = new Map<string, StageTransports<StageTransport>>()
  const actions = new Map<string, Actions>()
  const cards = new Map<string, readonly MaterialCardEntry[]>()
  const view: Record<string, unknown> = {
    renderFailure() {},
    takeKeys() {},
    applyVideoPlayback: (_stage: string, _runtime: object, stages: StageTransports<StageTransport>) => bars.set('Video', stages),
  }
  for (const kind of ['Presentation', 'ImageFolder', 'Pdf', 'Video', 'Image']) {
    view[`render${kind}s`] = (entries: readonly MaterialCardEntry[]) => cards.set(kind, entries)
    view[`render${kind}Transport`] = (stages: StageTransports<StageTransport>) => bars.set(kind, stages)
    view[`bind${kind}Actions`] = (given: Actions) => actions.set(kind, given)
  }
  const root = createPageRoot(unseen, bridge)
  const playedView: PageSection = { name: 'played view', steps: { 15: (own) => own.provide('projectView', view as never) } }
  const sections = [
    documentsSection,
    imagesSection,
    presentationsSection,
    only(directionsSection, 14),
    only(videosSection, 25),
    only(materialsSection, 70),
  ]
  await build(root, planOf(PAGE_STEPS, [playedView, ...sections]))

  const stream = openWorkspace(bridge)
  const outputs = { 'physical-1': openWorkspace(bridge, 'physical-1'), 'physical-2': openWorkspace(bridge, 'physical-2') }

  /** The workspace of a surface; nothing for those of the main desk. */
  function workspaceOf(surface: MaterialSurface) {
    const directionId = surfaceDirection(surface)
    if (directionId === MAIN_DIRECTION_ID) return undefined
    return isAdditionalDirection(directionId) ? outputs[directionId] : stream
  }
  const [idFactory, now] = [root.idFactory, root.now]
  const stamp = () => ({ commandId: idFactory(), createdAt: now() })
  const roleOf = (surface: MaterialSurface): StageRole => (isPreviewMaterialSurface(surface) ? 'preview' : 'live')
  const kindOn = (stage: DirectionStage) => [...bars].find(([, stages]) => stages[stage])?.[0] ?? ''

  async function turnTo(surface: MaterialSurface, place: number, isLooking = false): Promise<void> {
    const workspace = workspaceOf(surface)
    if (workspace) await workspace.control.seek(roleOf(surface), place)
    else if (isDirectionStage(surface)) await actions.get(kindOn(surface))?.seek(surface, place, { preview: isLooking })
  }

  return {
    add: root.need('importSelection'),
    /** The materials' own cards and menus. */
    materials: createStreamMaterialActions({ bridge, catalog: outputs['physical-1'].catalog, idFactory, now }),
    choose: (on: Desk, materialId: string): Promise<unknown> =>
      on === 'stream'
        ? bridge.streamScene.command({ type: 'stream.scene.preview.assign.v1', mode: 'custom', materialId })
        : bridge.sceneCommands.handle({
            ...createScenePreviewAssignCommand({ ...stamp(), materialId }),
            directionId: on,
          }),
    take: (on: Desk, transition?: TakeTransition): Promise<unknown> =>
      on === 'stream'
        ? bridge.streamScene.command({ type: 'stream.scene.take.v1' })
        : bridge.sceneCommands.handle({ ...createSceneTakeCommand({ ...stamp(), transition }), directionId: on }),
    cards: () => [...cards.values()].flat(),
    barOn(surface: MaterialSurface): Bar | null {
      const workspace = workspaceOf(surface)
      if (workspace) return workspace.bar(roleOf(surface))
      return isDirectionStage(surface) ? read(bars.get(kindOn(surface))?.[surface]) : null
    },
    async press(surface: MaterialSurface, action: TransportAction): Promise<void> {
      const workspace = workspaceOf(surface)
      if (workspace) await workspace.control.control(roleOf(surface), action)
      else if (isDirectionStage(surface)) await actions.get(kindOn(surface))?.transport(surface, action)
    },
    turnTo,
    /** He looks at the first page before he lets the slider go. */
    lookUpTo: (surface: MaterialSurface, place: number) =>
      Promise.all([turnTo(surface, 1, true).catch(() => {}), turnTo(surface, place)]),
    async dispose(): Promise<void> {
      for (const one of [stream, ...Object.values(outputs)]) one.dispose()
      for (const step of PAGE_SHUTDOWN_STEPS) await root.runShutdown(step)
    },
  }
}

export type PlayedStages = Awaited<ReturnType<typeof createPlayedStages>>
