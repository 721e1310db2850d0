import { MATERIAL_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { AudioRouteMix, AudioRouteMixEntry } from '#contracts/audio/audio-route-mix.ts'
import type { StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import { storedAudioSend, type AudioRouting } from './audio-sends.ts'
import { dbToGain } from './db-to-gain.ts'

type Entries = readonly AudioRouteMixEntry[]

const entriesOf = (routeMix: AudioRouteMix, destinationId: AudioDestinationId): Entries | undefined =>
  ownEntry<Entries | undefined>(routeMix, destinationId)

/** How loud a source's places make it on a destination: the loudest counts, layers of one composition together. */
export function audioRouteLevel(
  routeMix: AudioRouteMix,
  destinationId: AudioDestinationId,
  streamMix?: Partial<StreamAudioMix>,
): number {
  return levelOf(entriesOf(routeMix, destinationId), destinationId, streamMix)
}

function levelOf(
  entries: Entries | undefined,
  destinationId: AudioDestinationId,
  streamMix: Partial<StreamAudioMix> = {},
): number {
  if (!entries) return 1
  const isWeighted = destinationId === 'record' || destinationId === 'stream'
  const levels = new Map<string | number, number>()
  for (const [index, { group, level, gainDb = 0, compositionGroup }] of entries.entries()) {
    const weight = isWeighted && group !== 'shared' ? (streamMix[group] ?? 1) : 1
    // An entry outside of every composition stands for itself.
    const key = compositionGroup ?? index
    levels.set(key, (levels.get(key) ?? 0) + level * dbToGain(gainDb) * weight)
  }
  return Math.max(0, ...levels.values())
}

/** The level of a source on a destination by where it is heard; a source that says nothing about that is heard in full. */
export function resolveAudioRouteLevel(
  state: AudioRouting & Pick<AudioGraphState, 'streamMix'>,
  sourceId: string,
  destinationId: AudioDestinationId,
): number {
  const source = ownEntry(state.sources, sourceId)
  const routeMix = source?.routeMix
  if (!routeMix) return 1
  const entries = entriesOf(routeMix, destinationId)
  const send = storedAudioSend(state, sourceId, destinationId) ?? ownEntry(state.routes[destinationId].sends, source.bus)
  if (!send || entries?.length) return levelOf(entries, destinationId, state.streamMix)
  // The operator sends it where it is not heard otherwise: as loud as where it is heard loudest.
  const elsewhere = MATERIAL_AUDIO_DESTINATIONS.map((id) => routeMix[id] ?? []).filter((heard) => heard.length > 0)
  if (elsewhere.length === 0) return 1
  return Math.max(...elsewhere.map((heard) => levelOf(heard, destinationId, state.streamMix)))
}
