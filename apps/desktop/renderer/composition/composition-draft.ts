import type { CompositionPayload } from '#contracts/composition/composition-command.ts'
import { compositionLayers, editableCompositionLayers } from '#contracts/composition/composition-layers.ts'
import { normalizeComposition, type Composition } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { hasObservableSound } from '#domain/audio/composition-audio-parts.ts'
import { clearCompositionReferences } from '#domain/composition/composition-edits.ts'
import { isEmptyCrop, readVisualCrop } from '#domain/presentation/visual-crop.ts'

/** What the operator makes of a composition before he saves it. */
export interface CompositionDraft {
  /** Null until it was saved for the first time. */
  id: string | null
  name: string
  /** Holds edits that no save has taken yet. */
  dirty: boolean
  composition: Composition
}

/** All that it takes to go on with a draft in another page. */
export type UnsavedDraft = Readonly<Pick<CompositionDraft, 'id' | 'name' | 'composition'>>

export function createCompositionDraft(material: Material | null, defaultName = 'Новая композиция'): CompositionDraft {
  return {
    id: material?.id ?? null,
    name: material?.name ?? defaultName,
    dirty: material === null,
    composition: normalizeComposition(material?.composition ?? { windows: [] }),
  }
}

/**
 * What is sent to save a draft; throws what the operator has to mend first. A layer whose material is gone is stored empty, as a
 * removal leaves it in every stored composition.
 */
export function compositionDraftPayload(
  { id, name, composition }: CompositionDraft,
  projectId: string,
  materials: ReadonlyMap<string, Material>,
): CompositionPayload {
  if (name.trim() === '') throw new Error('Введите название композиции.')
  const hidden = editableCompositionLayers(composition).findIndex(({ crop }) => isEmptyCrop(readVisualCrop({ crop })))
  if (hidden !== -1) throw new Error(`Обрезка слоя ${hidden + 1} должна оставлять часть изображения.`)
  const stored = normalizeComposition(composition)
  const shown = compositionLayers(stored).flatMap(({ materialId }) => materialId ?? [])
  clearCompositionReferences(stored, new Set(shown.filter((materialId) => !materials.has(materialId))))
  return { materialId: id, projectId, label: name.trim(), composition: stored }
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
