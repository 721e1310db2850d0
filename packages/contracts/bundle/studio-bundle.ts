import { isOneOf, isRecord, isText, ownField } from '../core/shape.ts'
import { validateStudioParts, type StudioParts } from './studio-parts.ts'

export const STUDIO_BUNDLE_FORMAT = 'lyr-studio-bundle'

export const STUDIO_PART_NAMES = Object.freeze(['materials', 'player', 'sampler', 'overlays', 'settings'] as const)
export type StudioPartName = (typeof STUDIO_PART_NAMES)[number]
export const isStudioPartName = isOneOf(STUDIO_PART_NAMES)

/** Chosen parts of a studio, as they are written into a file. */
export interface StudioBundle {
  readonly format: typeof STUDIO_BUNDLE_FORMAT
  readonly version: 1
  readonly parts: StudioParts
  /** The displays where the set was saved, by id: on another machine only their names tell which are meant. */
  readonly displayNames?: Readonly<Record<string, string>>
  /** The media lie in the same file. */
  readonly portable?: boolean
  readonly createdAt?: string
}

export const unsupportedBundle = (cause?: unknown): Error =>
  new Error('Формат набора Студии не поддерживается.', cause === undefined ? undefined : { cause })

function isBundle(value: unknown): value is StudioBundle {
  const parts = ownField(value, 'parts')
  if (ownField(value, 'format') !== STUDIO_BUNDLE_FORMAT || ownField(value, 'version') !== 1 || !isRecord(parts)) return false
  const displayNames = ownField(value, 'displayNames') ?? {}
  if (!isRecord(displayNames) || !Object.values(displayNames).every(isText)) return false
  const names = Object.keys(parts)
  return names.length > 0 && names.every(isStudioPartName)
}

/** Gives back a copy whose parts are in their normal form. */
export function validateStudioBundle(manifest: unknown): StudioBundle {
  const bundle: unknown = structuredClone(manifest)
  if (!isBundle(bundle)) throw unsupportedBundle()
  validateStudioParts(bundle.parts)
  return bundle
}
