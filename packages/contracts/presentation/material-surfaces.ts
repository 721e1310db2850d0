import { isOneOf } from '../core/shape.ts'

/** Every place in which a material can stand. Outputs 3 and 4 have no direction any more, yet keep their places. */
export const MATERIAL_SURFACES = Object.freeze([
  'preview',
  'program',
  'stream-preview',
  'stream-program',
  'physical-1-preview',
  'physical-1',
  'physical-2-preview',
  'physical-2',
  'physical-3-preview',
  'physical-3',
  'physical-4-preview',
  'physical-4',
] as const)

export type MaterialSurface = (typeof MATERIAL_SURFACES)[number]
export type PreviewMaterialSurface = Extract<MaterialSurface, `${string}preview`>
export type LiveMaterialSurface = Exclude<MaterialSurface, PreviewMaterialSurface>

export const isMaterialSurface = isOneOf(MATERIAL_SURFACES)

export function isPreviewMaterialSurface(name: unknown): name is PreviewMaterialSurface {
  return isMaterialSurface(name) && name.endsWith('preview')
}

export function isLiveMaterialSurface(name: unknown): name is LiveMaterialSurface {
  return isMaterialSurface(name) && !isPreviewMaterialSurface(name)
}

/** One state for every place, in the order of the places. */
export function createMaterialSurfaceStates<State>(factory: (surface: MaterialSurface) => State): Record<MaterialSurface, State> {
  return Object.fromEntries(MATERIAL_SURFACES.map((surface) => [surface, factory(surface)])) as Record<MaterialSurface, State>
}
