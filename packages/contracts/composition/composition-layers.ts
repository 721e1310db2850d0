import { completeLayerOrder, WHOLE_CANVAS, windowLayerId, type Composition, type CompositionLayout } from './composition.ts'

/** Background and frame carry more than their place only when the operator has moved them. */
export interface CompositionLayer extends Partial<CompositionLayout> {
  /** "background", "window:" with the id of the window, or "frame". */
  readonly id: string
  readonly role: 'background' | 'window' | 'frame'
  readonly materialId: string | null
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly gainDb?: number | null
  readonly loop?: boolean
}

/** What a composition shows, the lowest layer first. Layers without a material are left out unless asked for. */
export function compositionLayers(
  composition: Composition,
  { includeUnassigned = false }: { readonly includeUnassigned?: boolean } = {},
): CompositionLayer[] {
  const { backgroundId, backgroundLayout, frameId, frameLayout, windows, layerOrder = [] } = composition
  const layers = new Map<string, CompositionLayer>([
    ['background', { ...WHOLE_CANVAS, ...backgroundLayout, id: 'background', role: 'background', materialId: backgroundId }],
    ['frame', { ...WHOLE_CANVAS, ...frameLayout, id: 'frame', role: 'frame', materialId: frameId }],
  ])
  for (const window of windows) {
    const id = windowLayerId(window.id)
    layers.set(id, { ...window, id, role: 'window' })
  }
  return completeLayerOrder(layerOrder, windows).flatMap((id) => {
    const layer = layers.get(id)
    return layer && (includeUnassigned || layer.materialId !== null) ? [layer] : []
  })
}

/** What the editor lists: every window, and background and frame once they show something. */
export function editableCompositionLayers(composition: Composition): CompositionLayer[] {
  return compositionLayers(composition, { includeUnassigned: true }).filter(
    ({ role, materialId }) => role === 'window' || materialId !== null,
  )
}
