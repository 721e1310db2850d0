import type { CommandsOf, CommandTable } from '../core/command-table.ts'
import { ownField, shape, type Read } from '../core/shape.ts'
import { toText } from '../core/to-text.ts'
import { isAdditionalDirection, type AdditionalDirectionId } from '../output/directions.ts'
import { commandCompleter } from './complete-command.ts'
import { refuse } from './profile-fields.ts'

/** What the stream shows: the main program, a material of its own, or the program of a physical output. */
export type StreamSceneSource =
  | { readonly mode: 'mirror' }
  | { readonly mode: 'custom'; readonly materialId: string }
  | { readonly mode: 'mix'; readonly mixId: AdditionalDirectionId }

const readSource: Read<StreamSceneSource> = (command) => {
  const mode = ownField(command, 'mode')
  if (mode === 'mirror') return { mode }
  if (mode === 'mix') {
    const mixId = ownField(command, 'mixId')
    if (!isAdditionalDirection(mixId)) throw refuse('STREAM_SCENE_MIX_REQUIRED')
    return { mode, mixId }
  }
  if (mode !== 'custom') throw refuse('STREAM_SCENE_MODE_INVALID')
  const materialId = toText(ownField(command, 'materialId'))
  if (materialId === '') throw refuse('STREAM_SCENE_MATERIAL_REQUIRED')
  return { mode, materialId }
}

const COMMANDS = {
  'stream.scene.preview.assign.v1': readSource,
  'stream.scene.take.v1': shape({}),
  'stream.scene.mirror.v1': shape({}),
  'stream.scene.snapshot.v1': shape({}),
} satisfies CommandTable

export type StreamSceneCommand = CommandsOf<typeof COMMANDS>

export const validateStreamSceneCommand = commandCompleter(COMMANDS, 'STREAM_SCENE_COMMAND_INVALID')
