/*
 * Keeps the newest project's materials and active catalogue page, and lends them to material
 * removal and to the panel of source sounds. Both receive functions instead of values, so a later
 * call reads what the last project event left behind. Before the first event the page is
 * ALL_MATERIALS and the map is empty. Without a graph no panel is made, while removal works all
 * the same.
 */
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { ALL_MATERIALS } from '#contracts/project/project-document.ts'
import { sourceAudioCards, type ConfiguredAudioInput } from '../audio/source-audio-cards.ts'
import { createSourceAudioPanel, type AudioGraphPort } from '../audio/source-audio-panel.ts'
import { bindMaterialRemoval, showActionFailure, type RemovalPorts } from './material-removal.ts'

export interface PhysicalPagesControllerOptions {
  readonly document: Document
  readonly bridge: RemovalPorts & {
    readonly projectEvents: { subscribe(listener: (event: { readonly project?: ProjectDocument }) => void): () => void }
  }
  /** Without the page's mixer there are no sounds to show. */
  readonly graph?: AudioGraphPort | undefined
  readonly preferences: { get(name: 'audioInputs'): unknown }
}

const SOURCES_PAGE = 'sources'

/**
 * The stored preference has no type of its own: a missing value, or `inputs` that is no array,
 * gives an empty list. The entries themselves are not checked.
 */
function configuredInputs(preferences: PhysicalPagesControllerOptions['preferences']): readonly ConfiguredAudioInput[] {
  const { inputs } = (preferences.get('audioInputs') ?? {}) as { inputs?: readonly ConfiguredAudioInput[] }
  return Array.isArray(inputs) ? inputs : []
}

/** What the catalogue pages do besides showing cards: they decide what removing means, and "sources" shows its sounds. */
export function createPhysicalPagesController({ document, bridge, graph, preferences }: PhysicalPagesControllerOptions) {
  let activePageId: string = ALL_MATERIALS
  let materials: ReadonlyMap<string, Material> = new Map()

  const panel =
    graph &&
    createSourceAudioPanel({
      document,
      graph,
      readCards: () => sourceAudioCards(graph.snapshot().sources, configuredInputs(preferences), materials),
      onError: (error) => showActionFailure(document, error),
    })
  const unbindRemoval = bindMaterialRemoval({
    document,
    ports: bridge,
    activePageId: () => activePageId,
    findMaterial: (id) => materials.get(id),
  })
  const unsubscribe = bridge.projectEvents.subscribe(({ project }) => {
    if (!project) return
    // Replaced as a whole and before the panel is shown, because readCards takes its materials
    // from this variable when it is called.
    materials = new Map(project.workspace.materials.map((material) => [material.id, material]))
    activePageId = project.workspace.catalog.activePageId ?? ALL_MATERIALS
    panel?.show(activePageId === SOURCES_PAGE)
  })

  return Object.freeze({
    dispose(): void {
      unsubscribe()
      unbindRemoval()
      panel?.dispose()
    },
  })
}
