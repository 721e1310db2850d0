import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { audioCommandSender } from '../audio-command-sender.ts'
import { type GraphSources, levelOf } from '../graph-sources.ts'
import { fieldOf, type Sounding } from './sounding.ts'

export interface IndependentSourceOptions {
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly sources: Pick<GraphSources, 'attach' | 'detach' | 'setRole'>
}

/** A source of the mixer for what is heard apart from Preview and Program. `surface`: the program that it belongs to. */
export function createIndependentSource({ graph, sources }: IndependentSourceOptions, key: string, surface: string) {
  const send = audioCommandSender(graph)
  const mute = (muted: boolean) => send(TYPES.mute, key, { muted })

  return {
    key,
    /** It is muted at first. */
    async attach({ kind, name }: Sounding): Promise<void> {
      await sources.attach(key, {
        sourceKind: kind === 'video' ? 'video' : 'audio-material',
        bus: 'material',
        name: (name || 'Звук видеооверлея').slice(0, 256),
        routeKey: key,
      })
      await mute(true)
    },
    detach: () => sources.detach(key),
    /** Lets it be heard where and as loud as its card says. */
    async route(record: Sounding): Promise<void> {
      const wanted = fieldOf(record, 'audioRoutes') as object | null | undefined
      await sources.setRole(key, { surface, routes: materialAudioRoutes({ monitor: false, conference: false, ...wanted }) })
      await send(TYPES.level, key, { level: levelOf({ volume: fieldOf(record, 'volume') }) })
    },
    mute,
  }
}

export type IndependentSource = ReturnType<typeof createIndependentSource>
