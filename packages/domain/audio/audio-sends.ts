import {
  DIRECTION_AUDIO_SENDS,
  isDirectionAudioDestination,
  isDirectionAudioSend,
  isSourceAudioBus,
  MATERIAL_AUDIO_DESTINATIONS,
  type AudioDestinationId,
  type AudioSend,
  type MaterialAudioDestination,
} from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import { ownEntry, ownField } from '#contracts/core/shape.ts'
import { outputAudioDestination, type DirectionAudioDestination } from '#contracts/output/directions.ts'
import { dbToGain } from './db-to-gain.ts'
import { hardwareInputRoutes, MICROPHONE_SOURCE } from './hardware-audio-inputs.ts'

export type AudioRouting = Pick<AudioGraphState, 'sources' | 'routes' | 'streamedOutput'>

export interface ResolvedAudioSend extends Omit<AudioSend, 'isLevelOnly'> {
  /** Whether it comes from elsewhere than a send of the source's own. */
  readonly inherited: boolean
}

/**
 * Whether a source is heard at a destination: by what its own routes say about it, and by how the matrix has its bus there.
 * The matrix never opens what a source has shut.
 */
// prettier-ignore
const HEARD = {
  // The matrix:   on         off         not switched so far
  open:          { on: true,  off: false, untouched: true },
  shut:          { on: false, off: false, untouched: false },
  /** Outputs of the operator's own, which no material names. */
  unnamed:       { on: true,  off: false, untouched: false },
  /** The microphone, which has no other switch than the matrix. */
  onlyByMatrix:  { on: true,  off: false, untouched: false },
} as const

function routeWord(sourceId: string, { routes }: AudioSource, destinationId: AudioDestinationId): keyof typeof HEARD {
  const route = routes ? routes[destinationId] : true
  if (route === true) return 'open'
  if (route === false) return sourceId === MICROPHONE_SOURCE ? 'onlyByMatrix' : 'shut'
  // Routes of older materials do not know the conference; they reach it.
  return destinationId === 'conference' ? 'open' : 'unnamed'
}

/** How the matrix has a bus on a destination. Until it is switched there, the destination's own switch for the bus holds. */
function matrixWord({ routes }: AudioRouting, bus: string, destinationId: AudioDestinationId): keyof typeof HEARD.open {
  const { sends, buses } = routes[destinationId]
  const send = ownEntry(sends, bus)
  if (send && !send.isLevelOnly) return send.enabled ? 'on' : 'off'
  return isSourceAudioBus(bus) && buses[bus] ? 'untouched' : 'off'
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

const isStreamed = (destinationId: AudioDestinationId) => destinationId === 'stream' || destinationId === 'record'

/**
 * Whether and how loud a source, a bus or a direction's own sound reaches a destination. What a direction itself shows is
 * heard on its output, and as loud as there by whoever streams or records that output's program, unless the matrix differs.
 */
export function resolveAudioSendConfiguration(
  state: AudioRouting,
  sourceId: string,
  destinationId: AudioDestinationId,
): ResolvedAudioSend {
  const source = ownEntry(state.sources, sourceId)
  const own = storedAudioSend(state, sourceId, destinationId)
  const inherited = own === undefined

  if (isDirectionAudioSend(sourceId))
    return isDirectionAudioDestination(destinationId)
      ? { enabled: own?.enabled ?? true, gainDb: own?.gainDb ?? 0, inherited }
      : { enabled: false, gainDb: 0, inherited }

  if (!source) {
    const word = matrixWord(state, sourceId, destinationId)
    // Where microphones would be heard in the room they wait for a switch: this one, or that of an input of their own.
    const isWaiting =
      word === 'untouched' &&
      sourceId === 'microphone' &&
      ownField(hardwareInputRoutes(), destinationId) === false &&
      !Object.entries(state.sources).some(
        ([id, { bus }]) => bus === sourceId && resolveAudioSendConfiguration(state, id, destinationId).enabled,
      )
    return { enabled: word !== 'off' && !isWaiting, gainDb: own?.gainDb ?? 0, inherited }
  }

  const isOnRoute = source.routes?.[destinationId] === true
  const isApplication = source.sourceKind === 'process-audio'
  const applicationMix = isApplication ? source.routeMix : undefined
  const directionDestination = ownDirectionDestination(sourceId)
  /** The further output whose program brings the source here. */
  const output = isStreamed(destinationId) ? state.streamedOutput : destinationId

  if (directionDestination || (isDirectionAudioDestination(output) && applicationMix?.[output]?.length)) {
    const send = own ?? directionSend(state, source, output)
    // Its own output has switches for what it shows; in a stream or a recording the matrix has its say as well.
    const inMatrix =
      inherited && isStreamed(destinationId) ? resolveAudioSendConfiguration(state, source.bus, destinationId) : null
    const isOwnDirection = directionDestination === null || directionDestination === output
    return {
      enabled: isOwnDirection && isOnRoute && send?.enabled !== false && inMatrix?.enabled !== false,
      gainDb: (send?.gainDb ?? 0) + (inMatrix?.gainDb ?? 0),
      inherited,
    }
  }

  // The application is heard on directions alone.
  const isOnDirections = applicationMix?.['custom-1'] ?? applicationMix?.['custom-2']
  const isOfStudio = (id: MaterialAudioDestination) => !(state.streamedOutput && isStreamed(id))
  if (isOnDirections && !MATERIAL_AUDIO_DESTINATIONS.some((id) => isOfStudio(id) && applicationMix?.[id]?.length))
    return { enabled: false, gainDb: 0, inherited: true }

  if (isApplication && source.bus === 'auxiliary') {
    const { enabled, gainDb } = resolveAudioSendConfiguration(state, 'auxiliary', destinationId)
    return { enabled: enabled && isOnRoute, gainDb, inherited: true }
  }

  if (own) return { enabled: own.enabled, gainDb: own.gainDb, inherited }
  const enabled = HEARD[routeWord(sourceId, source, destinationId)][matrixWord(state, source.bus, destinationId)]
  return { enabled, gainDb: ownEntry(state.routes[destinationId].sends, source.bus)?.gainDb ?? 0, inherited }
}

/** Whether a send only sets the level: a cell that has not been switched so far stays as it is. */
export function isLevelOnly(state: AudioRouting, sourceId: string, destinationId: AudioDestinationId, enabled: boolean): boolean {
  const isUntouched = isSourceAudioBus(sourceId) && matrixWord(state, sourceId, destinationId) === 'untouched'
  return isUntouched && enabled === resolveAudioSendConfiguration(state, sourceId, destinationId).enabled
}

function directionSend(state: AudioRouting, { bus }: AudioSource, output: AudioDestinationId | undefined): AudioSend | undefined {
  const sendId = ownEntry(DIRECTION_AUDIO_SENDS, bus)
  // The matrix shows no levels for an output without a device: none may hold back what is streamed of it.
  if (!sendId || !output || state.routes[output].deviceId === '') return undefined
  return resolveAudioSendConfiguration(state, sendId, output)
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
