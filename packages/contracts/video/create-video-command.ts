import { materialImportPayload, type MaterialImportPayload } from '../material/material-import.ts'
import type { VideoCommand } from './video-command.ts'

type Stamp = Pick<VideoCommand, 'commandId' | 'createdAt'>
type Payload<Type extends VideoCommand['type']> = Extract<VideoCommand, { type: Type }>['payload']

export function createVideoImportCommand(command: Stamp & MaterialImportPayload) {
  return create('material.video.import.v1', command, materialImportPayload(command))
}

export function createVideoRemoveCommand({ materialId, ...stamp }: Stamp & Payload<'material.video.remove.v1'>) {
  return create('material.video.remove.v1', stamp, { materialId })
}

export function createVideoPrepareCommand({ materialId, ...stamp }: Stamp & Payload<'video.prepare.v1'>) {
  return create('video.prepare.v1', stamp, { materialId })
}

export function createVideoPlaybackCommand(command: Stamp & Payload<'video.playback.control.v1'>) {
  const { materialId, surface, action, ...stamp } = command
  return create('video.playback.control.v1', stamp, { materialId, surface, action })
}

export function createVideoSeekCommand(
  command: Stamp & Omit<Payload<'video.seek.v1'>, 'purpose'> & Partial<Pick<Payload<'video.seek.v1'>, 'purpose'>>,
) {
  const { materialId, surface, positionSeconds, purpose = 'playback', ...stamp } = command
  return create('video.seek.v1', stamp, { materialId, surface, positionSeconds, purpose })
}

export function createVideoSettingsCommand({ materialId, patch, ...stamp }: Stamp & Payload<'video.settings.update.v1'>) {
  return create('video.settings.update.v1', stamp, { materialId, patch })
}

/** The receiver tests the command; whoever makes it only writes it down. */
function create<const Type extends VideoCommand['type']>(type: Type, { commandId, createdAt }: Stamp, payload: Payload<Type>) {
  return Object.freeze({ type, version: 1, commandId, createdAt, payload: Object.freeze(payload) })
}
