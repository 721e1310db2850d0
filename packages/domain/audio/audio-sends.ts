import {
  DIRECTION_AUDIO_SENDS,
  isDirectionAudioDestination,
  isDirectionAudioSend,
  isSourceAudioBus,
  MATERIAL_AUDIO_DESTINATIONS,
  type AudioDestinationId,
  type AudioSend,
} from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import { outputAudioDestination, type DirectionAudioDestination } from '#contracts/output/directions.ts'
import { dbToGain } from './db-to-gain.ts'

export type AudioRouting = Pick<AudioGraphState, 'sources' | 'routes'>

export interface ResolvedAudioSend extends AudioSend {
  /** Whether it comes from elsewhere than a send of the source's own. */
  readonly inherited: boolean
}

/** The direction that a source was made for: ids begin as in "audio:physical-audio:physical-1:". */
function ownDirectionDestination(sourceId: string): DirectionAudioDestination | null {
  const [, directionId] = /^(?:audio:|capture:)?(?:physical-audio:)?(physical-[12]):/.exec(sourceId) ?? []
  return directionId === undefined ? null : outputAudioDestination(directionId)
}

/** The send stored for a source, or for whatever else has sends, on a destination. */
export function storedAudioSend({ sources, routes }: AudioRouting, sourceId: string, destinationId: AudioDestinationId) {
  return ownEntry(routes[destinationId].sends, ownEntry(sources, sourceId)?.routeKey ?? sourceId)
}

/** Whether and how loud a source, a bus or a direction's own sound reaches a destination. The first rule that applies decides. */
export function resolveAudioSendConfiguration(
  state: AudioRouting,
  sourceId: string,
  destinationId: AudioDestinationId,
): ResolvedAudioSend {
  const route = state.routes[destinationId]
  const source = ownEntry(state.sources, sourceId)
  const own = storedAudioSend(state, sourceId, destinationId)
  const inherited = own === undefined
  const isDirection = isDirectionAudioDestination(destinationId)

  if (isDirectionAudioSend(sourceId))
    return isDirection
      ? { enabled: own?.enabled ?? true, gainDb: own?.gainDb ?? 0, inherited }
      : { enabled: false, gainDb: 0, inherited }

  if (source) {
    const isOnRoute = source.routes?.[destinationId] === true
    const isApplication = source.sourceKind === 'process-audio'
    const applicationMix = isApplication ? source.routeMix : undefined
    const directionDestination = ownDirectionDestination(sourceId)

    if (directionDestination || (isDirection && applicationMix?.[destinationId]?.length)) {
      const send = own ?? directionSend(state, source, destinationId)
      const isOwnDirection = directionDestination === null || directionDestination === destinationId
      return { enabled: isOwnDirection && isOnRoute && send?.enabled !== false, gainDb: send?.gainDb ?? 0, inherited }
    }

    // The application is heard on directions alone.
    const isOnDirections = applicationMix?.['custom-1'] ?? applicationMix?.['custom-2']
    if (isOnDirections && !MATERIAL_AUDIO_DESTINATIONS.some((id) => applicationMix?.[id]?.length))
      return { enabled: false, gainDb: 0, inherited: true }

    if (isApplication && source.bus === 'auxiliary') {
      const { enabled, gainDb } = resolveAudioSendConfiguration(state, 'auxiliary', destinationId)
      return { enabled: enabled && isOnRoute, gainDb, inherited: true }
    }
  }

  if (own) return { enabled: own.enabled, gainDb: own.gainDb, inherited }
  const busSend = source && ownEntry(route.sends, source.bus)
  if (busSend) return { enabled: busSend.enabled, gainDb: busSend.gainDb, inherited }
  const bus = source ? source.bus : sourceId
  const isBusOn = isSourceAudioBus(bus) && route.buses[bus]
  return { enabled: isBusOn && (!source || reaches(source, destinationId)), gainDb: 0, inherited }
}

function directionSend(state: AudioRouting, { bus }: AudioSource, destinationId: AudioDestinationId): AudioSend | undefined {
  const sendId = ownEntry(DIRECTION_AUDIO_SENDS, bus)
  return sendId && resolveAudioSendConfiguration(state, sendId, destinationId)
}

/** Routes of older materials do not know the conference; they reach it. */
function reaches({ routes }: AudioSource, destinationId: AudioDestinationId): boolean {
  return !routes || (routes[destinationId] ?? destinationId === 'conference')
}

/** The factor of a source's send; 0 for what does not reach the destination. */
export function resolveAudioSendGain(state: AudioRouting, sourceId: string, destinationId: AudioDestinationId): number {
  if (!ownEntry(state.sources, sourceId) || !state.routes[destinationId].enabled) return 0
  const { enabled, gainDb } = resolveAudioSendConfiguration(state, sourceId, destinationId)
  return enabled ? dbToGain(gainDb) : 0
}

/** Whether the sound of other applications reaches a destination. */
export function isApplicationSendEnabled(state: AudioRouting, destinationId: AudioDestinationId): boolean {
  return state.routes[destinationId].enabled && resolveAudioSendConfiguration(state, 'auxiliary', destinationId).enabled
}
