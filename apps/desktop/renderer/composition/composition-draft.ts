import type { CompositionPayload } from '#contracts/composition/composition-command.ts'
import { normalizeComposition, type Composition } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { hasObservableSound } from '#domain/audio/composition-audio-parts.ts'

/** What the operator makes of a composition before he saves it. */
export interface CompositionDraft {
  /** Null until it was saved for the first time. */
  id: string | null
  name: string
  /** Holds edits that no save has taken yet. */
  dirty: boolean
  composition: Composition
}

export function createCompositionDraft(material: Material | null, defaultName = 'Новая композиция'): CompositionDraft {
  return {
    id: material?.id ?? null,
    name: material?.name ?? defaultName,
    dirty: material === null,
    composition: normalizeComposition(material?.composition ?? { windows: [] }),
  }
}

export function compositionDraftPayload({ id, name, composition }: CompositionDraft, projectId: string): CompositionPayload {
  return { materialId: id, projectId, label: name.trim(), composition: normalizeComposition(composition) }
}

/** Nothing would be lost with it. */
export const isEmptyDraft = ({ composition: { windows, backgroundId, frameId } }: CompositionDraft): boolean =>
  windows.length === 0 && backgroundId === null && frameId === null

/** Whether a layer with this material has a level to set. A film that was never looked into may have one. */
export function hasLayerSound(material: Material | undefined): boolean {
  if (!material) return false
  const { kind, metadata } = material
  const isFilm = kind === 'video' && metadata?.['hasAudio'] !== false
  return kind === 'audio' || kind === 'composition' || isFilm || hasObservableSound(material)
}
