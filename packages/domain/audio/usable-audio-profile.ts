/*
 * Salvages a saved audio profile by trial: each piece is restored against a fresh initial graph,
 * and whatever throws is left out and listed by name. The restored results themselves are thrown
 * away; the caller gets saved values, not a graph.
 */
import { isRecord, ownField } from '#contracts/core/shape.ts'
import { restoreAudioProfile } from './audio-profile.ts'
import { initialAudioGraph } from './initial-audio-graph.ts'

const GROUPS = ['sourceControls', 'buses', 'routes'] as const

/** What of a saved profile can still be read. A damaged entry must not take the whole evening's sound along. */
export function usableAudioProfile(saved: unknown): { readonly profile: unknown; readonly dropped: readonly string[] } {
  const initial = initialAudioGraph()
  const version = ownField(saved, 'version')
  const isReadable = (part: object) => {
    try {
      restoreAudioProfile(initial, { version, ...part })
      return true
    } catch {
      return false
    }
  }
  // A profile that restores as a whole is returned as the same object; only a failing one is
  // rebuilt below, from the version, the three groups and the stream mix.
  if (!isRecord(saved) || isReadable(saved)) return { profile: saved, dropped: [] }

  const dropped: string[] = []
  const keep = (name: string, part: object): boolean => {
    const isKept = isReadable(part)
    if (!isKept) dropped.push(name)
    return isKept
  }
  const groups = GROUPS.map((group) => {
    const entries = saved[group]
    // Every entry is tried in a profile of its own, so one failure cannot condemn its neighbours.
    const readable = isRecord(entries)
      ? Object.entries(entries).filter(([key, value]) => keep(`${group}.${key}`, { [group]: { [key]: value } }))
      : []
    return [group, Object.fromEntries(readable)]
  })
  const { streamMix } = saved
  const mix = streamMix !== undefined && keep('streamMix', { streamMix }) ? { streamMix } : {}
  return { profile: { version, ...Object.fromEntries(groups), ...mix }, dropped }
}
