/*
 * Flattens a composition material into the files and captures that sound in it, each with a linear
 * level and a loop flag. The walk goes down the layers and sums their gains in decibels; only at a
 * leaf is the sum turned into a factor and multiplied by the material's volume. A muted or
 * ping-pong material drops out along with everything nested in it.
 */
import { AUDIO_GAIN_DB } from '#contracts/audio/audio-destination.ts'
import { compositionLayers, type CompositionLayer } from '#contracts/composition/composition-layers.ts'
import { COMPOSITION_LAYER_GAIN_DB, type Composition } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { compositionWindowGainDb } from '../composition/composition-edits.ts'
import { dbToGain } from './db-to-gain.ts'

export interface CompositionAudioPart {
  readonly material: Material
  /** Linear, 1 being the material's own loudness. */
  readonly level: number
  readonly loop: boolean
}

const OBSERVABLE_CAPTURES: readonly unknown[] = ['device', 'window', 'browser']

/** Whether a file of the material carries sound. */
export function hasFileSound({ kind, metadata }: Material): boolean {
  return kind === 'audio' || (kind === 'video' && metadata?.['hasAudio'] === true)
}

/** Whether the material's sound can be listened to while it is captured. */
export function hasObservableSound({ kind, source }: Material): boolean {
  return kind === 'capture' && OBSERVABLE_CAPTURES.includes(source['captureKind'])
}

function layerGainDb(composition: Composition, { role, gainDb }: CompositionLayer, { kind }: Material): number {
  if (role === 'window') return compositionWindowGainDb({ gainDb: gainDb ?? null }, kind)
  return (role === 'background' ? composition.backgroundGainDb : composition.frameGainDb) ?? AUDIO_GAIN_DB.min
}

function isLooping(composition: Composition, { role, loop }: CompositionLayer): boolean {
  if (role === 'window') return loop === true
  return (role === 'background' ? composition.loopBackground : composition.loopFrame) === true
}

/** What can be heard of a composition, nested ones included. */
export function compositionAudioParts(
  { id, composition }: Material,
  materials: ReadonlyMap<string, Material>,
): readonly CompositionAudioPart[] {
  const { min, max } = COMPOSITION_LAYER_GAIN_DB

  function walk(inside: Composition, parentDb: number, path: readonly string[]): CompositionAudioPart[] {
    return compositionLayers(inside).flatMap((layer) => {
      const material = materials.get(layer.materialId ?? '')
      if (!material || material.settings['muted'] === true || material.settings['pingPong'] === true) return []
      const own = layerGainDb(inside, layer, material)
      // A layer at the minimum stays silent even under a raised parent, because the sum is not
      // used for it. Otherwise parent 6 and own -4 give 2, clamped at each depth.
      const gainDb = own <= min ? min : Math.min(max, Math.max(min, parentDb + own))
      if (gainDb <= min) return []
      if (material.composition) {
        // The path holds the ids of the enclosing compositions, the root included, so one that
        // contains itself ends here. The same composition in two sibling layers is still walked
        // twice.
        return path.includes(material.id) ? [] : walk(material.composition, gainDb, [...path, material.id])
      }
      if (!hasFileSound(material) && !hasObservableSound(material)) return []
      // A missing volume counts as 100; volume 50 with a gain factor of 1 gives 0.5. A volume that
      // is no number makes NaN, which fails the check below and drops the part.
      const level = (Number(material.settings['volume'] ?? 100) / 100) * dbToGain(gainDb)
      return level > 0 ? [{ material, level, loop: isLooping(inside, layer) }] : []
    })
  }

  return composition ? walk(composition, 0, [id]) : []
}
