/*
 * Computes the mixer's next state from the current one and a command, copying what changes instead
 * of editing it. The command's type picks a branch; when that succeeds, the revision rises by one
 * and the status becomes running, while an error leaves the caller with the old state. Levels from
 * a source control are kept apart from the sources, under a control key, so that several sources
 * can share them and one attached later still gets them.
 */
import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import {
  isAudioBus,
  isDirectionAudioSend,
  normalizeDestination,
  type AudioDestinationId,
} from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState, AudioSource } from '#contracts/audio/audio-graph-state.ts'
import { normalizeStreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import { restoreAudioProfile, withControl } from './audio-profile.ts'
import { isLevelOnly } from './audio-sends.ts'

type Sources = AudioGraphState['sources']

/**
 * Sources with the same `routeKey` share one key, and with it their sends and levels. An id that
 * is not attached, such as that of a bus, is its own key.
 */
const controlKey = ({ sources }: AudioGraphState, sourceId: string) => ownEntry(sources, sourceId)?.routeKey ?? sourceId

function withoutEntry<Value>(record: Readonly<Record<string, Value>>, key: string): Record<string, Value> {
  const { [key]: _, ...rest } = record
  return rest
}

const withRoute = (state: AudioGraphState, id: AudioDestinationId, change: Partial<AudioDestination>): AudioGraphState => ({
  ...state,
  routes: { ...state.routes, [id]: { ...state.routes[id], ...change } },
})

function withSource(state: AudioGraphState, sourceId: string, change: (source: AudioSource) => AudioSource): AudioGraphState {
  const source = ownEntry(state.sources, sourceId)
  // A change can't create a source: an unknown id throws before a new state is built.
  if (!source) throw codedError('AUDIO_SOURCE_NOT_ATTACHED', 'Аудиоисточник не подключён.')
  return { ...state, sources: { ...state.sources, [sourceId]: change(source) } }
}

/** A source, or else the bus of that name. */
function withTarget(
  state: AudioGraphState,
  id: string,
  change: { readonly level: number } | { readonly muted: boolean },
): AudioGraphState {
  // Sources are looked up first, so one whose id equals a bus name hides that bus.
  const source = ownEntry(state.sources, id)
  if (source) return { ...state, sources: { ...state.sources, [id]: { ...source, ...change } } }
  if (isAudioBus(id)) return { ...state, buses: { ...state.buses, [id]: { ...state.buses[id], ...change } } }
  throw codedError('AUDIO_TARGET_NOT_FOUND', 'Аудиоцель не найдена.')
}

function attach(state: AudioGraphState, command: Extract<AudioCommand, { type: typeof TYPES.attach }>): AudioGraphState {
  const { sourceId, sourceKind, bus, materialId, name, routeKey } = command
  // The order of the spreads matters: defaults, then what is attached under this id, then the
  // command. Attaching again keeps a level of 0.4 and the routes while kind and bus are replaced,
  // and optional fields that the command leaves out keep their old values.
  const source: AudioSource = {
    level: 1,
    muted: false,
    ...ownEntry(state.sources, sourceId),
    sourceKind,
    bus,
    ...(materialId !== undefined && { materialId }),
    ...(name !== undefined && { name }),
    ...(routeKey !== undefined && { routeKey }),
  }
  // Looks under the merged route key, so a key from an earlier attach still finds its levels when
  // the command brings none.
  const control = ownEntry(state.sourceControls, source.routeKey ?? sourceId)
  return { ...state, sources: { ...state.sources, [sourceId]: withControl(source, control) } }
}

function control(
  state: AudioGraphState,
  { sourceId, level, muted }: Extract<AudioCommand, { type: typeof TYPES.sourceControl }>,
) {
  if (!ownEntry(state.sources, sourceId)) throw new Error('Аудиоисточник недоступен.')
  const key = controlKey(state, sourceId)
  // Laid over what is stored, so a command with only `muted` keeps the level.
  const next = {
    ...ownEntry(state.sourceControls, key),
    ...(level !== undefined && { level }),
    ...(muted !== undefined && { muted }),
  }
  // Every source under the key has to follow, not just the named one: with two sources on the key
  // `m`, a level of 0.5 for one gives both a `userLevel` of 0.5.
  const sources: Sources = Object.fromEntries(
    Object.entries(state.sources).map(([id, source]) => [
      id,
      (source.routeKey ?? id) === key ? withControl(source, next) : source,
    ]),
  )
  return { ...state, sources, sourceControls: { ...state.sourceControls, [key]: next } }
}

/**
 * A new send needs a target that exists: an attached source, a bus or a direction's send.
 * Otherwise entries would gather under ids that mean nothing.
 */
function sendKey(state: AudioGraphState, sourceId: string): string {
  if (ownEntry(state.sources, sourceId) || isAudioBus(sourceId) || isDirectionAudioSend(sourceId))
    return controlKey(state, sourceId)
  throw codedError('AUDIO_TARGET_NOT_FOUND', 'Аудиоисточник недоступен.')
}

function change(state: AudioGraphState, command: AudioCommand): AudioGraphState {
  switch (command.type) {
    case TYPES.restoreProfile:
      return restoreAudioProfile(state, command.profile)
    case TYPES.sourceControl:
      return control(state, command)
    case TYPES.sendReset: {
      const { destinationId, sourceId } = command
      // Unlike a new send, a reset does not ask whether the source exists. A key without an entry
      // leaves the sends equal to what they were.
      const sends = withoutEntry(state.routes[destinationId].sends ?? {}, controlKey(state, sourceId))
      return withRoute(state, destinationId, { sends })
    }
    case TYPES.send: {
      const { destinationId, sourceId, enabled, gainDb } = command
      // The send replaces the former one whole, so an earlier `isLevelOnly` does not linger when
      // the flag no longer applies.
      const send = { enabled, gainDb, ...(isLevelOnly(state, sourceId, destinationId, enabled) && { isLevelOnly: true }) }
      const sends = { ...state.routes[destinationId].sends, [sendKey(state, sourceId)]: send }
      return withRoute(state, destinationId, { sends })
    }
    case TYPES.destinationConfigure: {
      const { destinationId, configuration } = command
      // The configuration is laid over the present destination first, so that normalizing sees a
      // whole destination and not just the fields that came.
      return withRoute(
        state,
        destinationId,
        normalizeDestination({ ...state.routes[destinationId], ...configuration }, destinationId),
      )
    }
    case TYPES.streamMix:
      return { ...state, streamMix: normalizeStreamAudioMix(command.mix, state.streamMix) }
    case TYPES.streamOutput:
      return { ...state, streamedOutput: command.outputId }
    case TYPES.attach:
      return attach(state, command)
    case TYPES.detach:
      // Only the source goes. Its control and its sends stay under their key, and attaching it
      // again brings the levels back.
      return { ...state, sources: withoutEntry(state.sources, command.sourceId) }
    case TYPES.sourceRoutes: {
      const { sourceId, routes, routeMix } = command
      return withSource(state, sourceId, (source) => {
        // The old mix is taken out first; otherwise a command without one would leave the mix of
        // the former routes in force.
        const { routeMix: _, ...rest } = source
        return { ...rest, routes, ...(routeMix && { routeMix }) }
      })
    }
    case TYPES.routing:
      return withSource(state, command.sourceId, (source) => ({ ...source, bus: command.bus }))
    case TYPES.level:
      return withTarget(state, command.sourceId, { level: Number(command.level) })
    case TYPES.mute:
      return withTarget(state, command.sourceId, { muted: command.muted })
    case TYPES.busEnabled: {
      const { sourceId, enabled } = command
      return { ...state, buses: { ...state.buses, [sourceId]: { ...state.buses[sourceId], enabled } } }
    }
    case TYPES.device: {
      const { deviceId, destinationId = 'air' } = command
      const changed = withRoute(state, destinationId, { deviceId })
      // The state holds the device of `air` twice, at its top and in the route, and both have to
      // move together.
      return destinationId === 'air' ? { ...changed, deviceId } : changed
    }
    case TYPES.destinationEnabled:
      return withRoute(state, command.destinationId, { enabled: command.enabled })
    case TYPES.destinationBus: {
      const { destinationId, bus, enabled } = command
      return withRoute(state, destinationId, { buses: { ...state.routes[destinationId].buses, [bus]: enabled } })
    }
  }
}

/** The mixer as a command wants it. Throws what the command has to hear when that can't be. */
export const changeAudioGraph = (state: AudioGraphState, command: AudioCommand): AudioGraphState => ({
  ...change(state, command),
  revision: state.revision + 1,
  status: 'running',
})
