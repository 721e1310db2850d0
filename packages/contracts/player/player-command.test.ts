import { expect, test } from 'vitest'
import { validatePlayerCommand } from './player-command.ts'

const command = (type: string, fields: object = {}) => ({
  type: `player.${type}.v1`,
  commandId: 'c1',
  createdAt: 'now',
  ...fields,
})

test.each([
  command('track.add', { location: '/a.mp3' }),
  command('seek', { trackId: 't', position: '12.5' }),
  command('seek', { trackId: 't', position: null }),
  command('playlist.reorder', { playlistId: 'p', targetId: 'q', after: true }),
  command('cue.play', { trackId: 't', index: 0 }),
  command('track.edit', { trackId: 't', edit: { start: 0, end: null, cues: [] } }),
  command('group.collapse', { groupId: 'g', collapsed: false }),
  command('track.group', { trackId: 't', groupId: null }),
  command('settings.update', { patch: {}, more: 1 }),
])('$type passes as it is', (valid) => {
  expect(validatePlayerCommand(valid)).toBe(valid)
})

test.each([
  [null, 'PLAYER_COMMAND_INVALID', 'Команда плеера должна быть объектом.'],
  [[], 'PLAYER_COMMAND_INVALID', 'Команда плеера должна быть объектом.'],
  [{}, 'PLAYER_COMMAND_FIELD_INVALID', 'type обязано.'],
  [{ type: 'x', commandId: '   ' }, 'PLAYER_COMMAND_FIELD_INVALID', 'commandId обязано.'],
  [{ type: 'x', commandId: 'c' }, 'PLAYER_COMMAND_FIELD_INVALID', 'createdAt обязано.'],
  [command('fly'), 'PLAYER_COMMAND_UNSUPPORTED', 'Неизвестная команда: player.fly.v1.'],
  [command('', { type: 'toString' }), 'PLAYER_COMMAND_UNSUPPORTED', 'Неизвестная команда: toString.'],
  [command('track.add'), 'PLAYER_COMMAND_FIELD_INVALID', 'location обязано.'],
  [command('play', { trackId: ' ' }), 'PLAYER_COMMAND_FIELD_INVALID', 'trackId обязано.'],
  [command('playlist.rename', { name: 'n' }), 'PLAYER_COMMAND_FIELD_INVALID', 'playlistId обязано.'],
  [command('playlist.rename', { playlistId: 'p' }), 'PLAYER_COMMAND_FIELD_INVALID', 'name обязано.'],
  [command('track.reorder', { trackId: 't', after: 1 }), 'PLAYER_COMMAND_FIELD_INVALID', 'targetId обязано.'],
  [
    command('track.reorder', { trackId: 't', targetId: 'u', after: 1 }),
    'PLAYER_REORDER_AFTER_INVALID',
    'after должен быть логическим значением.',
  ],
  [command('seek', { trackId: 't' }), 'PLAYER_SEEK_INVALID', 'position должна быть неотрицательным числом.'],
  [command('seek', { trackId: 't', position: -1 }), 'PLAYER_SEEK_INVALID', 'position должна быть неотрицательным числом.'],
  [command('seek', { trackId: 't', position: Infinity }), 'PLAYER_SEEK_INVALID', 'position должна быть неотрицательным числом.'],
  [command('loop.set', { trackId: 't', enabled: 1 }), 'PLAYER_LOOP_INVALID', 'enabled должен быть логическим значением.'],
  [command('settings.update', { patch: [] }), 'PLAYER_SETTINGS_INVALID', 'patch настроек обязателен.'],
  [command('group.add', {}), 'PLAYER_COMMAND_FIELD_INVALID', 'name обязано.'],
  [command('group.collapse', { groupId: 'g' }), 'PLAYER_GROUP_COLLAPSE_INVALID', 'collapsed должен быть логическим значением.'],
  [command('group.reorder', { groupId: null, targetId: 'h' }), 'PLAYER_COMMAND_FIELD_INVALID', 'groupId обязано.'],
  [command('track.mark', { trackId: 't', used: 'yes' }), 'PLAYER_MARK_INVALID', 'used должен быть логическим значением.'],
  [command('track.edit', { trackId: 't' }), 'PLAYER_TRACK_EDIT_INVALID', 'Настройки трека не указаны.'],
  [command('cue.play', { trackId: 't', index: 8 }), 'PLAYER_CUE_INVALID', 'Номер точки должен быть от 1 до 8.'],
  [command('track.group', { trackId: 't', groupId: '' }), 'PLAYER_COMMAND_FIELD_INVALID', 'groupId обязано.'],
])('%j is refused', (invalid, code, message) => {
  const refusal = { name: 'PlayerCommandContractError', code, message }
  expect(() => validatePlayerCommand(invalid)).toThrow(expect.objectContaining(refusal))
})
