import type { PlayerGroup, PlayerSet, PlayerTrack } from '#contracts/player/player-set.ts'

type PlayerNews =
  | {
      readonly type: 'player.state.changed.v1'
      /** The command, or what the player did by itself. */
      readonly action: string
      readonly trackId?: string
      readonly playlistId?: string
    }
  | {
      readonly type: 'player.track.ready.v1' | 'player.track.missing.v1' | 'player.track.duplicate.v1'
      readonly track: PlayerTrack
    }
  | { readonly type: 'player.group.ready.v1'; readonly group: PlayerGroup }
  | { readonly type: 'player.availability.changed.v1' | 'player.profile.restored.v1' }

export type PlayerEvent =
  (PlayerNews & { readonly state: PlayerSet }) | { readonly type: 'player.failed.v1'; readonly message: string }

/** Tells everybody, with the state as it is now. */
export type PublishPlayerEvent = (news: PlayerNews) => PlayerEvent
