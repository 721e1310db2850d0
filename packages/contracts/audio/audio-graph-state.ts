import type { DirectionAudioDestination } from '../output/directions.ts'
import type { AudioBus, AudioDestinationId, AudioSends, SourceAudioBus } from './audio-destination.ts'
import type { AudioRouteMix } from './audio-route-mix.ts'
import type { StreamAudioMix } from './stream-audio-mix.ts'

/** The whole configuration of the studio's one mixer. */
export interface AudioGraphState {
  /** Raised by every change that the mixer has taken over. */
  readonly revision: number
  readonly status: 'stopped' | 'running' | 'recovering' | 'error'
  /** Always the device of the air destination. */
  readonly deviceId: string
  readonly buses: Readonly<Record<AudioBus, AudioBusState>>
  readonly routes: Readonly<Record<AudioDestinationId, AudioDestination>>
  readonly sources: Readonly<Record<string, AudioSource>>
  /** By control key; they outlast the sources. */
  readonly sourceControls: Readonly<Record<string, AudioSourceControl>>
  readonly streamMix: StreamAudioMix
  /** The further output whose program stream and recording carry. */
  readonly streamedOutput?: DirectionAudioDestination | undefined
}

export interface AudioBusState {
  readonly level: number
  readonly muted: boolean
  readonly enabled: boolean
}

/** One mix of everything that is heard at one place. */
export interface AudioDestination {
  readonly enabled: boolean
  /** "default", "internal" for a mix that stays in the studio, empty, or the id of a device. */
  readonly deviceId: string
  /** What reaches the destination as long as no send says more. */
  readonly buses: Readonly<Record<SourceAudioBus, boolean>>
  readonly sends?: AudioSends
  readonly name?: string
  /** Channels of the device, counted from 1. */
  readonly channels?: readonly number[]
}

export interface AudioSource {
  /** What feeds it, as "process-audio" for the sound of an application. */
  readonly sourceKind: string
  readonly bus: AudioBus
  /** What the owner of the sound sets. */
  readonly level: number
  readonly muted: boolean
  /** What the operator sets. */
  readonly userLevel?: number
  readonly userMuted?: boolean
  readonly materialId?: string
  readonly name?: string
  /** The control key, when several sources share the operator's settings. */
  readonly routeKey?: string
  readonly routes?: Readonly<Partial<Record<AudioDestinationId, boolean>>>
  readonly routeMix?: AudioRouteMix
}

export interface AudioSourceControl {
  readonly level?: number
  readonly muted?: boolean
}

/** The part of the state that outlasts the studio's run. */
export interface AudioProfile extends Pick<AudioGraphState, 'sourceControls' | 'streamMix' | 'buses' | 'routes'> {
  readonly version: 2
}
