import {
  COMPOSITION_LAYER_GAIN_DB,
  normalizeComposition,
  windowLayerId,
  type Composition,
} from '#contracts/composition/composition.ts'

/** A copy whose windows have ids of their own, in the same order and the same places. */
export function copyCompositionLayers(composition: Composition, idFactory: () => string): Composition {
  const layerIds = new Map<string, string>()
  const windows = composition.windows.map((window) => {
    const id = idFactory()
    layerIds.set(windowLayerId(window.id), windowLayerId(id))
    return { ...window, id }
  })
  const layerOrder = composition.layerOrder?.map((id) => layerIds.get(id) ?? id)
  return normalizeComposition({ ...composition, windows, layerOrder })
}

/** Empties the layers that show removed materials, in the given composition itself. */
export function clearCompositionReferences(composition: Composition, removed: ReadonlySet<string>): void {
  const kept = (id: string | null) => (id !== null && removed.has(id) ? null : id)
  composition.backgroundId = kept(composition.backgroundId)
  composition.frameId = kept(composition.frameId)
  for (const window of composition.windows) window.materialId = kept(window.materialId)
}

/** The level of a window in decibels. What has sound of its own is heard unless told otherwise. */
export function compositionWindowGainDb({ gainDb }: { readonly gainDb?: number | null }, materialKind: string): number {
  const { initial, min } = COMPOSITION_LAYER_GAIN_DB
  return gainDb ?? (['video', 'audio', 'composition'].includes(materialKind) ? initial : min)
}
