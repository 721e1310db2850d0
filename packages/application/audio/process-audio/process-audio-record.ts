import { AUDIO_DESTINATIONS, MATERIAL_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioRouteMixEntry } from '#contracts/audio/audio-route-mix.ts'
import type { ProcessAudioRecord } from '#contracts/audio/process-audio-state.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import {
  materialAudioRoutesForScene,
  physicalMaterialAudioDestination,
  streamAudioGroup,
} from '#domain/audio/surface-audio-routes.ts'
import { hasMaterialClaim, type ProcessAudioClaim, type ProcessAudioEntry } from './process-audio-claim.ts'

export interface RecordContext {
  readonly entries: readonly ProcessAudioEntry[]
  readonly liveSceneMode: StreamSceneMode
  /** The processes that take the studio for their microphone. */
  readonly callers: readonly number[]
}

const routesTo = (claim: ProcessAudioClaim, destination: AudioDestinationId, streamMode: StreamSceneMode): boolean => {
  const { bus, routes, originSurface } = claim
  const effective =
    bus === 'auxiliary' ? routes : materialAudioRoutesForScene(routes, { surface: originSurface || 'shared', streamMode })
  return ownField(effective, destination) === true
}

const mixEntry = ({ originSurface, level, gainDb, compositionGroup }: ProcessAudioClaim): AudioRouteMixEntry => ({
  group: streamAudioGroup(originSurface),
  level: Math.min(1, Math.max(0, level)),
  ...(gainDb !== undefined && { gainDb }),
  ...(compositionGroup && { compositionGroup }),
})

/** While a material manages an application, what the operator routed by hand has no effect. */
function consideredClaims(routed: readonly ProcessAudioClaim[]): readonly ProcessAudioClaim[] {
  const automatic = routed.filter((claim) => claim.automatic)
  return automatic.length > 0 ? [...automatic, ...routed.filter((claim) => !claim.automatic && claim.independent)] : routed
}

/** What the page's mixer has to do with a source, out of all that is wanted of it. */
export function processAudioRecord(entry: ProcessAudioEntry, context: RecordContext): ProcessAudioRecord {
  const { entries, liveSceneMode, callers } = context
  const claims = [...entry.claims]
  const routed = claims.flatMap(([, claim]) => (claim.observation ? [] : [claim]))
  const considered = consideredClaims(routed)
  const heard = considered.filter(({ enabled }) => enabled)
  // Only from the buses of materials a further output is reached.
  const primary = heard.find((claim) => claim.bus !== 'auxiliary') ?? heard[0] ?? considered[0]
  const bus = primary?.bus ?? 'auxiliary'
  const running = entry.started && entry.error === null

  // Nothing of the studio's own is in the sound of the screen, web pages included.
  const isApart = entry.screenCapture || entry.processes.some(({ ownProcess }) => ownProcess)
  const screens =
    isApart || hasMaterialClaim(entry) ? [] : entries.filter((one) => one.screenCapture && one.started && one.error === null)
  const screenClaims = screens.flatMap(({ claims: all }) => [...all.values()].filter(({ enabled }) => enabled))
  const isCarried = (destination: AudioDestinationId) =>
    MATERIAL_AUDIO_DESTINATIONS.some((one) => one === destination) &&
    screenClaims.some((claim) => routesTo(claim, destination, liveSceneMode))
  const wants = (destination: AudioDestinationId) => heard.filter((claim) => routesTo(claim, destination, liveSceneMode))
  const managedByScreen = MATERIAL_AUDIO_DESTINATIONS.some(
    (destination) => isCarried(destination) && wants(destination).length > 0,
  )

  // Who speaks in a video call must not hear his own voice come back.
  const isCall = entry.processes.some(({ pid }) => callers.includes(pid))
  const isShut = (destination: AudioDestinationId) => isCarried(destination) || (isCall && destination === 'conference')

  const physical = heard.flatMap(({ originSurface }) => physicalMaterialAudioDestination(originSurface) ?? [])
  const destinations: readonly AudioDestinationId[] =
    bus === 'auxiliary' ? AUDIO_DESTINATIONS : [...new Set([...MATERIAL_AUDIO_DESTINATIONS, ...physical])]
  const heardAt = destinations.map((destination) => [destination, isShut(destination) ? [] : wants(destination)] as const)
  const routes = Object.fromEntries(heardAt.map(([destination, at]) => [destination, at.length > 0]))

  const observations = claims.flatMap(([id, { observation, enabled, materialId, originSurface }]) =>
    observation && enabled && running ? [{ id, materialId, surface: originSurface }] : [],
  )
  return {
    sourceId: entry.id,
    name: entry.name,
    ...(observations.length > 0 && { observations }),
    ...(routed.length === 0 && { observeOnly: true }),
    ...(entry.screenCapture ? { screenCapture: true } : { externalApplication: !claims.some(([id]) => id.startsWith('media:')) }),
    ...(managedByScreen && { managedByScreen }),
    ...(primary?.materialId && {
      materialId: primary.materialId,
      originSurface: primary.originSurface,
      independent: primary.independent,
    }),
    sourceReferences: claims.flatMap(([id, { enabled }]) => (enabled ? [id] : [])),
    bus,
    level: 1,
    ...(bus !== 'auxiliary' && {
      routeMix: Object.fromEntries(heardAt.map(([destination, at]) => [destination, at.map(mixEntry)])),
    }),
    enabled: heard.length > 0 && running && (!managedByScreen || heardAt.some(([, at]) => at.length > 0)),
    routes,
    error: entry.error,
    suppressionHeld: entry.keepSuppression,
  }
}
