import {
  AUDIO_DESTINATIONS,
  MATERIAL_AUDIO_DESTINATIONS,
  type AudioDestinationId,
  type SourceAudioBus,
} from '#contracts/audio/audio-destination.ts'
import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import { ownField } from '#contracts/core/shape.ts'

/** One wish for the sound of an application: somebody wants to hear it, or to have it silent. */
export interface ProcessAudioClaim {
  /** 0: the whole screen. */
  readonly pid: number
  readonly originSurface: string
  readonly materialId: string
  readonly independent: boolean
  /** Listens without routing. */
  readonly observation: boolean
  /** Not 0: only what this process started is meant. */
  readonly ownerRootPid: number
  readonly ownerCoalitionId: string
  readonly materialMuted: boolean
  readonly level: number
  readonly gainDb?: number | undefined
  readonly compositionGroup?: string | undefined
  /** Its material is on the output, though maybe muted. */
  readonly takesOutput: boolean
  readonly enabled: boolean
  readonly bus: Extract<SourceAudioBus, 'auxiliary' | 'material' | 'capture'>
  /** Managed by a material, not by the operator. */
  readonly automatic: boolean
  readonly routes: Readonly<Partial<Record<AudioDestinationId, boolean>>>
}

/** What it takes to make a claim. */
export interface ClaimWish extends Partial<Omit<ProcessAudioClaim, 'routes' | 'ownerCoalitionId'>> {
  readonly pid: number
  readonly routes?: unknown
  readonly ownerBundleId?: string
  readonly ownerName?: string
  /** Processes that have not opened their sound yet will do. */
  readonly prearmPowerPoint?: boolean
  readonly screenCapture?: boolean
  readonly expectedStart?: string
  /** Whether the captured window still belongs to the same process. */
  readonly verifyWindowOwner?: (() => boolean) | undefined
  readonly isCurrent?: (() => boolean) | undefined
}

/** One captured source with all who want it. */
export interface ProcessAudioEntry {
  readonly id: string
  readonly name: string
  readonly screenCapture: boolean
  readonly prearmPowerPoint: boolean
  readonly claims: Map<string, ProcessAudioClaim>
  processes: readonly AudioProcessRow[]
  started: boolean
  error: string | null
  /** Whether the application is silent on the system's own output; unknown before the first start. */
  suppressed: boolean | undefined
  connectionId: string
  /** Of a presentation application: silent whatever happens, see `PresentationHold`. */
  keepSuppression: boolean
  retainedSuppression: boolean
  recoveringReceiver: boolean
}

export function claimOf(wish: ClaimWish, ownerCoalitionId: string): ProcessAudioClaim {
  const { bus = 'auxiliary', enabled = false, isCurrent = () => true } = wish
  const current = isCurrent()
  const destinations = bus === 'auxiliary' ? AUDIO_DESTINATIONS : MATERIAL_AUDIO_DESTINATIONS
  return {
    pid: wish.pid,
    originSurface: wish.originSurface ?? 'shared',
    materialId: wish.materialId ?? '',
    independent: wish.independent ?? false,
    observation: wish.observation ?? false,
    ownerRootPid: wish.ownerRootPid ?? 0,
    ownerCoalitionId,
    materialMuted: wish.materialMuted ?? false,
    level: wish.level ?? 1,
    ...(wish.gainDb !== undefined && { gainDb: wish.gainDb }),
    ...(wish.compositionGroup && { compositionGroup: wish.compositionGroup }),
    takesOutput: (wish.takesOutput ?? enabled) && current,
    enabled: enabled && current,
    bus,
    automatic: wish.automatic ?? false,
    routes: Object.fromEntries(destinations.map((id) => [id, ownField(wish.routes, id) === true])),
  }
}

export const hasEnabledClaim = ({ claims }: ProcessAudioEntry) => [...claims.values()].some(({ enabled }) => enabled)

export const isMaterialClaim = ({ automatic, bus }: ProcessAudioClaim) => automatic && bus === 'material'
/** Whether the sound of the screen comes without it. */
export const hasMaterialClaim = ({ claims }: ProcessAudioEntry) => [...claims.values()].some(isMaterialClaim)

/** Whether its material stands on an output, though maybe muted. */
export const isOnAir = ({ claims }: ProcessAudioEntry) =>
  [...claims.values()].some(({ enabled, takesOutput }) => enabled || takesOutput)

/** Where a capture of only a process and its children begins; 0 when whole applications are meant. */
export const ownerRootOf = ({ claims }: ProcessAudioEntry) =>
  [...claims.values()].find(({ ownerRootPid }) => ownerRootPid !== 0)?.ownerRootPid ?? 0

/** Whether the application must be silent on the system's own output. */
export function wantsSuppression({ claims, keepSuppression, suppressed }: ProcessAudioEntry): boolean {
  const routed = [...claims.values()].filter(({ observation }) => !observation)
  if (routed.length === claims.size || keepSuppression) return true
  // That may be the hall: what a take sends back to Preview must not go on there by itself.
  const isOnPreview = [...claims.values()].some(({ observation, originSurface }) => observation && originSurface !== 'solo')
  return (suppressed === true && isOnPreview) || routed.some(({ enabled, takesOutput }) => enabled || takesOutput)
}
