import { accept, isBoolean, isCount, isRecord, optional, ownField, shape, type Read } from '../core/shape.ts'
import { toNumber, type Numeric } from '../core/to-number.ts'
import { refuse, text, validator } from './player-contract.ts'
import { PLAYER_CUE_COUNT, validatePlayerTrackEdit } from './player-track-edit.ts'

export const PLAYER_COMMAND_TYPES = Object.freeze({
  add: 'player.track.add.v1',
  play: 'player.play.v1',
  pause: 'player.pause.v1',
  stop: 'player.stop.v1',
  seek: 'player.seek.v1',
  loop: 'player.loop.set.v1',
  playlistAdd: 'player.playlist.add.v1',
  playlistRename: 'player.playlist.rename.v1',
  playlistRemove: 'player.playlist.remove.v1',
  playlistSelect: 'player.playlist.select.v1',
  playlistReorder: 'player.playlist.reorder.v1',
  trackRename: 'player.track.rename.v1',
  trackEdit: 'player.track.edit.v1',
  cuePlay: 'player.cue.play.v1',
  trackRemove: 'player.track.remove.v1',
  trackReorder: 'player.track.reorder.v1',
  settings: 'player.settings.update.v1',
  groupAdd: 'player.group.add.v1',
  groupCollapse: 'player.group.collapse.v1',
  groupReorder: 'player.group.reorder.v1',
  trackMark: 'player.track.mark.v1',
  trackGroup: 'player.track.group.v1',
} as const)

const TYPES = PLAYER_COMMAND_TYPES

const trackId = text('trackId')
const playlistId = text('playlistId')
const groupId = text('groupId')
const targetId = text('targetId')
const name = text('name')
const flag = (field: string, code: string): Read<boolean> =>
  accept(isBoolean, () => refuse(code, `${field} должен быть логическим значением.`))
/** Whether a moved item goes behind its target, not before it. */
const after = optional(flag('after', 'PLAYER_REORDER_AFTER_INVALID'))
const position = accept(
  (value): value is Numeric => toNumber(value) >= 0 && toNumber(value) < Infinity,
  () => refuse('PLAYER_SEEK_INVALID', 'position должна быть неотрицательным числом.'),
)
const patch = accept(isRecord, () => refuse('PLAYER_SETTINGS_INVALID', 'patch настроек обязателен.'))
const index = accept(
  (value): value is number => isCount(value) && value < PLAYER_CUE_COUNT,
  () => refuse('PLAYER_CUE_INVALID', 'Номер точки должен быть от 1 до 8.'),
)
const COMMANDS = {
  [TYPES.add]: shape({ location: text('location') }),
  [TYPES.play]: shape({ trackId }),
  [TYPES.pause]: shape({ trackId }),
  [TYPES.stop]: shape({ trackId }),
  [TYPES.seek]: shape({ trackId, position }),
  [TYPES.loop]: shape({ trackId, enabled: flag('enabled', 'PLAYER_LOOP_INVALID') }),
  [TYPES.playlistAdd]: shape({ name }),
  [TYPES.playlistRename]: shape({ playlistId, name }),
  [TYPES.playlistRemove]: shape({ playlistId }),
  [TYPES.playlistSelect]: shape({ playlistId }),
  [TYPES.playlistReorder]: shape({ playlistId, targetId, after }),
  [TYPES.trackRename]: shape({ trackId, name }),
  [TYPES.trackEdit]: shape({ trackId, edit: validatePlayerTrackEdit }),
  [TYPES.cuePlay]: shape({ trackId, index }),
  [TYPES.trackRemove]: shape({ trackId }),
  [TYPES.trackReorder]: shape({ trackId, targetId, after }),
  [TYPES.settings]: shape({ patch }),
  [TYPES.groupAdd]: shape({ name }),
  [TYPES.groupCollapse]: shape({ groupId, collapsed: flag('collapsed', 'PLAYER_GROUP_COLLAPSE_INVALID') }),
  [TYPES.groupReorder]: shape({ groupId, targetId, after }),
  [TYPES.trackMark]: shape({ trackId, used: flag('used', 'PLAYER_MARK_INVALID') }),
  [TYPES.trackGroup]: shape({ trackId }),
} satisfies Record<(typeof TYPES)[keyof typeof TYPES], Read<unknown>>

/** Any command may name the folder it applies to; null means none. */
export type PlayerCommand = ReturnType<typeof readCommand> & { readonly groupId?: string | null }

const readCommand = validator(COMMANDS)

/** Hands the command on as it is, or refuses it. */
export function validatePlayerCommand(command: unknown): PlayerCommand {
  const valid: PlayerCommand = readCommand(command)
  const folder = ownField(valid, 'groupId')
  if (folder !== undefined && folder !== null) groupId(folder)
  return valid
}
