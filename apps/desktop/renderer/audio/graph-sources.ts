import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioBus } from '#contracts/audio/audio-destination.ts'
import type { MaterialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { materialAudioRouteMix, materialAudioRoutesForScene } from '#domain/audio/surface-audio-routes.ts'
import { isAdditionalDirection, outputAudioDestination } from '#contracts/output/directions.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'

export interface GraphSourcesOptions {
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly idFactory: () => string
  readonly now: () => string
}

export type SoundSettings = Readonly<Record<string, unknown>>

/** Why a source reaches what it reaches, so that it can be routed anew. */
export interface RouteRole {
  readonly surface: string
  readonly routes: MaterialAudioRoutes
  readonly gainDb?: number | undefined
}

export interface SourceLook {
  readonly sourceKind: string
  readonly bus: AudioBus
  readonly materialId?: string
  readonly routeKey?: string
  readonly name?: string
}

export const levelOf = (settings: SoundSettings): number => {
  const volume = Number(settings['volume'] ?? 100)
  return Math.min(1, Math.max(0, volume / 100)) || 0
}

/** The mixer's sources that belong to the scene, and where each is heard. */
export function createGraphSources({ graph, idFactory, now }: GraphSourcesOptions) {
  const attached = new Set<string>()
  const roles = new Map<string, RouteRole>()
  /** Further outputs that are off or show another program than their own. */
  const silent = new Set<string>()
  let mode: StreamSceneMode = 'mirror'

  const send = (type: AudioCommand['type'], fields: object) =>
    graph.handle({ type, commandId: idFactory(), createdAt: now(), ...fields })

  const sendStreamedOutput = () =>
    send(TYPES.streamOutput, isAdditionalDirection(mode) ? { outputId: outputAudioDestination(mode) } : {})

  const applyRole = (sourceId: string, { surface, routes, gainDb }: RouteRole) => {
    const wanted = silent.has(surface) ? { ...routes, air: false } : routes
    return send(TYPES.sourceRoutes, {
      sourceId,
      routes: materialAudioRoutesForScene(wanted, { surface, streamMode: mode }),
      routeMix: materialAudioRouteMix(surface, gainDb),
    })
  }

  /** It counts at once, for whoever changes the mode meanwhile. */
  async function setRole(sourceId: string, role: RouteRole): Promise<void> {
    roles.set(sourceId, role)
    await applyRole(sourceId, role)
  }

  async function applyMode(sourceId: string): Promise<void> {
    const role = roles.get(sourceId)
    if (role) await applyRole(sourceId, role)
  }

  return {
    send,
    isAttached: (sourceId: string): boolean => attached.has(sourceId),
    attachedIds: (): readonly string[] => [...attached],
    role: (sourceId: string): RouteRole | undefined => roles.get(sourceId),
    setRole,
    async attach(sourceId: string, look: SourceLook): Promise<void> {
      if (attached.has(sourceId)) return
      await send(TYPES.attach, { sourceId, ...look })
      attached.add(sourceId)
    },
    async detach(sourceId: string): Promise<void> {
      roles.delete(sourceId)
      if (attached.delete(sourceId)) await send(TYPES.detach, { sourceId })
    },
    /** Without a gain of its own the source keeps the one it has in its composition. */
    setRoutes: (sourceId: string, surface: string, settings: SoundSettings, gainDb?: number): Promise<void> =>
      setRole(sourceId, {
        surface,
        routes: materialAudioRoutes(ownField(settings, 'audioRoutes')),
        gainDb: gainDb ?? roles.get(sourceId)?.gainDb,
      }),
    setLevel: (sourceId: string, settings: SoundSettings) => send(TYPES.level, { sourceId, level: levelOf(settings) }),
    setMuted: (sourceId: string, muted: boolean) => send(TYPES.mute, { sourceId, muted }),
    /** The songs of a composition there play on, and are heard with its picture only, or by whoever streams it. */
    async setOutputHeard(surface: string, isHeard: boolean): Promise<void> {
      if (isHeard) silent.delete(surface)
      else silent.add(surface)
      for (const [sourceId, role] of roles) if (role.surface === surface) await applyRole(sourceId, role)
    },
    mode: (): StreamSceneMode => mode,
    /** Recording and stream carry either the studio's program or one of their own. */
    async setMode(next: StreamSceneMode): Promise<void> {
      const before = mode
      mode = next
      try {
        for (const sourceId of [...attached]) await applyMode(sourceId)
        // Whoever gives a source another role for it does so now, and has the last word.
        if (isAdditionalDirection(before) || isAdditionalDirection(next)) await sendStreamedOutput()
      } catch (failure) {
        mode = before
        const outcomes = await Promise.allSettled([sendStreamedOutput(), ...[...attached].map(applyMode)])
        const failures = outcomes.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []))
        if (failures.length === 0) throw failure
        const message = 'Не удалось вернуть прежние звуковые маршруты сцены.'
        const all = new AggregateError([failure, ...failures], message, { cause: failure })
        throw Object.assign(all, { code: 'AUDIO_SCENE_ROLLBACK_FAILED' })
      }
    },
    clear(): void {
      attached.clear()
      roles.clear()
    },
  }
}

export type GraphSources = ReturnType<typeof createGraphSources>
