import type { MaterialPresentation } from '../scene/scene-source.ts'
import type { CompositionLayer } from './composition-layers.ts'

/** What a material service is told when its material becomes a layer. */
export interface CompositionLayerRequest {
  /** The way from the outermost composition to this layer, as JSON text: the same material may lie in several layers. */
  readonly key: string
  /** The outermost composition. */
  readonly ownerMaterialId: string
  readonly role: CompositionLayer['role']
  readonly playing: boolean
  readonly loop?: boolean
  /** With the levels of all compositions around it; the lowest is silence. */
  readonly gainDb: number
  /** In pixels of the composed picture. */
  readonly bounds: { readonly width: number; readonly height: number }
}

export interface CompositionPresentationLayer extends Omit<CompositionLayer, 'materialId'> {
  readonly materialId: string
  readonly presentation: MaterialPresentation
}

/** A composition with all its layers made ready, the lowest first. */
export interface CompositionPresentation extends MaterialPresentation {
  readonly kind: 'composition'
  readonly width: number
  readonly height: number
  readonly settings: Readonly<Record<string, unknown>>
  readonly layerOrder?: readonly string[]
  readonly layers: readonly CompositionPresentationLayer[]
}
