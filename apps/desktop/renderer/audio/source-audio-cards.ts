import type { AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import type { Material } from '#contracts/project/project-document.ts'

/** What a sound without a name of its own is called. */
export const NAMELESS_SOUND = 'Микрофон'

export interface SourceAudioCard {
  readonly id: string
  readonly name: string
  /** Null while the input is configured but not running. */
  readonly source: AudioSource | null
}

export interface ConfiguredAudioInput {
  readonly id: string
  readonly name: string
}

function materialOf(id: string, source: AudioSource, materials: ReadonlyMap<string, Material>): Material | undefined {
  const ownId = source.materialId ?? (source.sourceKind === 'capture' ? id.split(':').at(-1) : undefined)
  return ownId === undefined ? undefined : materials.get(ownId)
}

/** The sounds that come in from outside, one card each, whether they run or not. */
export function sourceAudioCards(
  sources: AudioGraphState['sources'],
  inputs: readonly ConfiguredAudioInput[],
  materials: ReadonlyMap<string, Material>,
): readonly SourceAudioCard[] {
  const cards = new Map<string, SourceAudioCard>(
    inputs.map(({ id, name }) => [`hardware:${id}`, { id: `hardware:${id}`, name, source: null }]),
  )
  for (const [id, source] of Object.entries(sources)) {
    const material = materialOf(id, source, materials)
    const capture = material?.kind === 'capture' ? material : undefined
    if (source.sourceKind !== 'microphone' && !(source.bus === 'capture' && capture)) continue
    const key = capture?.id ?? id
    const present = cards.get(key)
    // Of two sounds of one capture the one that is heard gets the card.
    if (present?.source && !(present.source.muted && !source.muted)) continue
    cards.set(key, { id, name: material?.name ?? present?.name ?? source.name ?? NAMELESS_SOUND, source })
  }
  return [...cards.values()]
}
