import { codedError } from '../core/coded-error.ts'
import { isBoolean, isNumberFrom, isOneOf, type PlainRecord } from '../core/shape.ts'
import type { PlayerTrackEdit } from './player-track-edit.ts'

/** Everything the music player knows, as it is stored and shown. */
export interface PlayerSet {
  /** Counts the changes since the player was built. */
  readonly revision: number
  /** The track started last, until it ends, is stopped or goes. */
  readonly activeTrackId: string | null
  /** What the operator looks at. */
  readonly activePlaylistId: string
  /** What plays on by itself. */
  readonly playbackPlaylistId: string | null
  readonly settings: PlayerSettings
  /** Never empty. */
  readonly playlists: readonly PlayerPlaylist[]
  readonly tracks: readonly PlayerTrack[]
}

export interface PlayerPlaylist {
  readonly id: string
  readonly name: string
  /** From the first track that was moved by hand the names no longer decide. */
  readonly manualOrder: boolean
  readonly groups: readonly PlayerGroup[]
  /** The order of playing: tracks without a folder first, then those of each folder. */
  readonly trackIds: readonly string[]
}

/** A folder of a playlist. */
export interface PlayerGroup {
  readonly id: string
  readonly name: string
  /** The folder on the disk that it was made from. */
  readonly location: string | null
  readonly collapsed: boolean
}

export type PlayerTrackStatus = 'unloaded' | 'ready' | 'playing' | 'paused' | 'missing'

/** Times are seconds. */
export interface PlayerTrack {
  readonly id: string
  readonly playlistId: string
  readonly name: string
  readonly location: string
  /** 0 while unknown. */
  readonly duration: number
  readonly position: number
  readonly loop: boolean
  readonly groupId: string | null
  /** The operator's own mark. */
  readonly used: boolean
  /** Null until somebody has looked. */
  readonly available: boolean | null
  readonly status: PlayerTrackStatus
  readonly error?: string | undefined
  readonly edit?: PlayerTrackEdit
}

export const PLAYER_LONGEST_FADE_MS = 12_000

export const PLAYER_REPEATS = ['off', 'track', 'playlist'] as const

export const PLAYER_SETTINGS = Object.freeze({
  autoAdvanceEnabled: true as boolean,
  manualTransitionEnabled: true as boolean,
  manualFadeOut: true as boolean,
  manualFadeOutMs: 500 as number,
  manualFadeIn: true as boolean,
  manualFadeInMs: 500 as number,
  autoTransitionEnabled: false as boolean,
  autoFadeOut: true as boolean,
  autoFadeOutMs: 500 as number,
  autoFadeIn: true as boolean,
  autoFadeInMs: 500 as number,
  /** Percent. */
  volume: 100 as number,
  repeat: 'off' as (typeof PLAYER_REPEATS)[number],
  shuffle: false as boolean,
})

export type PlayerSettings = Readonly<typeof PLAYER_SETTINGS>

const isFade = isNumberFrom(0, PLAYER_LONGEST_FADE_MS)

function isSetting(key: string, value: unknown): boolean {
  if (!Object.hasOwn(PLAYER_SETTINGS, key)) return false
  if (key === 'volume') return isNumberFrom(0, 100)(value)
  if (key === 'repeat') return isOneOf(PLAYER_REPEATS)(value)
  return key.endsWith('Ms') ? isFade(value) : isBoolean(value)
}

/** A change of the settings is taken as a whole or not at all. */
export function validatePlayerSettings(patch: PlainRecord): Partial<PlayerSettings> {
  if (Object.entries(patch).every(([key, value]) => isSetting(key, value))) return patch
  throw codedError('PLAYER_SETTINGS_INVALID', 'Некорректная настройка плеера.')
}

/** What is left of stored settings once the broken ones are gone. */
export const usablePlayerSettings = (stored: PlainRecord): Partial<PlayerSettings> =>
  Object.fromEntries(Object.entries(stored).filter(([key, value]) => isSetting(key, value)))
