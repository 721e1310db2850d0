/*
 * Saves the lasting part of the mixer's state and lays a saved profile back over a running one.
 * Saving leaves out the attached sources and the sends of single ones. Restoring starts from a
 * clone, merges the source controls first because the attached sources take their levels from the
 * merged set, then goes through buses and routes. A malformed source control throws, while an
 * unusable bus level or flag gives way to the current value.
 */
import {
  DIRECTION_AUDIO_SENDS,
  isDirectionAudioDestination,
  isDirectionAudioSend,
  isSourceAudioBus,
  normalizeDestination,
  type AudioDestinationId,
  type AudioSends,
} from '#contracts/audio/audio-destination.ts'
import type {
  AudioBusState,
  AudioDestination,
  AudioGraphState,
  AudioProfile,
  AudioSource,
  AudioSourceControl,
} from '#contracts/audio/audio-graph-state.ts'
import { normalizeStreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { accept, isBoolean, isNumberFrom, isRecord, isText, optional, ownEntry, ownField, shape } from '#contracts/core/shape.ts'

const refuseControl = () => new Error('Некорректные сохранённые уровни источников.')
/**
 * Either field may be missing, but a level outside 0 to 1 or a mute that is no boolean is refused.
 */
const readControl = shape({
  level: optional(accept(isNumberFrom(0, 1), refuseControl)),
  muted: optional(accept(isBoolean, refuseControl)),
})

/**
 * Whatever is not a number from 2 on counts as older, a missing version included.
 */
const isCurrentVersion = isNumberFrom(2, Infinity)

function mapEntries<Key extends string, Value, Result>(
  record: Readonly<Record<Key, Value>>,
  map: (value: Value, key: Key) => Result,
): Record<Key, Result> {
  const entries = Object.entries(record) as [Key, Value][]
  return Object.fromEntries(entries.map(([key, value]) => [key, map(value, key)])) as Record<Key, Result>
}

/** Sends of single sources last as long as the sources; those of buses and directions are kept. */
function lastingSends<Send>(destinationId: AudioDestinationId, sends: Readonly<Record<string, Send>> = {}): Record<string, Send> {
  // A direction's send lasts only on a destination that is a direction itself; elsewhere it is
  // dropped like that of a single source.
  const isLasting = (key: string) =>
    isSourceAudioBus(key) || (isDirectionAudioDestination(destinationId) && isDirectionAudioSend(key))
  return Object.fromEntries(Object.entries(sends).filter(([key]) => isLasting(key)))
}

/** What of the mixer's state is saved. */
export function audioProfileFromState({ sourceControls, streamMix, buses, routes }: AudioGraphState): AudioProfile {
  const lastingRoutes = mapEntries(routes, (route, id) => ({ ...route, sends: lastingSends(id, route.sends) }))
  // The clone keeps the profile from sharing objects with the live state.
  return structuredClone({ version: 2, sourceControls, streamMix, buses, routes: lastingRoutes })
}

/**
 * Lays a saved profile over the state. What is attached stays, with the levels that the operator gave it. Destinations among the
 * profile's `keptRoutes` stay as they are, whatever it says of them: an audience hears them.
 */
export function restoreAudioProfile(state: AudioGraphState, profile: unknown): AudioGraphState {
  const current = structuredClone(state)
  // A saved control replaces the current one of the same key whole, and other keys stay. A saved
  // level of 0.5 over a current mute therefore ends unmuted.
  const sourceControls = { ...current.sourceControls, ...restoreControls(ownField(profile, 'sourceControls')) }
  const sources = mapEntries(current.sources, (source, id) =>
    withControl(source, ownEntry(sourceControls, source.routeKey ?? id)),
  )
  if (!isRecord(profile)) return { ...current, sourceControls, sources }

  const isOlder = !isCurrentVersion(ownField(profile, 'version'))
  const savedBuses = ownField(profile, 'buses')
  const savedRoutes = ownField(profile, 'routes')
  // Runs over the current buses, as the routes below do, so names that only the profile knows are
  // ignored and those it lacks keep their state.
  const buses = mapEntries(current.buses, (bus, id) => restoreBus(bus, ownField(savedBuses, id)))
  const kept = ownField(profile, 'keptRoutes')
  const routes = mapEntries(current.routes, (route, id) =>
    Array.isArray(kept) && kept.includes(id) ? route : restoreRoute(id, route, ownField(savedRoutes, id), isOlder),
  )
  const savedMix = ownField(profile, 'streamMix')
  const streamMix = savedMix === undefined ? current.streamMix : normalizeStreamAudioMix(savedMix)
  // The top-level device repeats that of the `air` route, so it is read from the restored route to
  // keep both equal.
  return { ...current, sourceControls, sources, buses, routes, streamMix, deviceId: routes.air.deviceId }
}

function restoreControls(saved: unknown): Record<string, AudioSourceControl> {
  if (!isRecord(saved)) return {}
  return mapEntries(saved, (control) => {
    // One bad entry fails the whole restore, before any new state is returned.
    if (!isRecord(control)) throw refuseControl()
    return readControl(control)
  })
}

/** A source with what the operator set under its control key. */
export function withControl(source: AudioSource, control: AudioSourceControl | undefined): AudioSource {
  // A control sets both fields: without a level it gives 1, without a mute false. No control
  // leaves the source as it is.
  return control ? { ...source, userLevel: control.level ?? 1, userMuted: control.muted === true } : source
}

function restoreBus(bus: AudioBusState, saved: unknown): AudioBusState {
  const level = ownField(saved, 'level')
  // A saved level is clamped, so 1.4 becomes 1 and -0.2 becomes 0; NaN or a text keeps the current
  // level.
  return {
    level: typeof level === 'number' && Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : bus.level,
    muted: savedFlag(saved, 'muted', bus.muted),
    enabled: savedFlag(saved, 'enabled', bus.enabled),
  }
}

function restoreRoute(id: AudioDestinationId, route: AudioDestination, saved: unknown, isOlder: boolean): AudioDestination {
  // Sends of single sources go even when the profile has nothing for this route.
  if (!isRecord(saved)) return { ...route, sends: lastingSends(id, route.sends) }
  // What goes anyway must not keep the rest from coming back.
  const savedSends = ownField(saved, 'sends')
  const lasting = isRecord(savedSends) ? { ...saved, sends: lastingSends(id, savedSends) } : saved
  const { name, channels, sends } = normalizeDestination(lasting, id)
  const deviceId = ownField(saved, 'deviceId')
  const buses = ownField(saved, 'buses')
  // Each field falls back on its own, so one unusable value does not cost the others. Sends
  // derived for an older profile lie beneath the saved ones, which win.
  return {
    ...route,
    name,
    channels,
    sends: isOlder && isDirectionAudioDestination(id) ? { ...directionSends(sends), ...sends } : sends,
    enabled: savedFlag(saved, 'enabled', route.enabled),
    deviceId: isText(deviceId) && deviceId.length <= 1024 ? deviceId : route.deviceId,
    buses: mapEntries(route.buses, (isOn, bus) => savedFlag(buses, bus, isOn)),
  }
}

/** Older profiles do not know the sound that a direction itself shows: it was as loud as its bus. */
function directionSends(sends: AudioSends): AudioSends {
  return Object.fromEntries(
    Object.entries(DIRECTION_AUDIO_SENDS).flatMap(([bus, sendId]) => {
      const busSend = ownEntry(sends, bus)
      // A bus send at -6 dB gives the direction's send -6 dB too, switched on even if the bus send
      // was off. A bus without a send adds nothing.
      return busSend ? [[sendId, { enabled: true, gainDb: busSend.gainDb }]] : []
    }),
  )
}

function savedFlag(saved: unknown, key: string, fallback: boolean): boolean {
  // Only a real boolean counts; a saved 0 or a text falls back.
  const flag = ownField(saved, key)
  return isBoolean(flag) ? flag : fallback
}
