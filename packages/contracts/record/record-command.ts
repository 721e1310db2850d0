import { unchecked, type CommandsOf, type CommandTable } from '../core/command-table.ts'
import { shape, type Read } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { toText } from '../core/to-text.ts'
import { isCompositionFrameReference } from '../frame/composition-frame-reference.ts'
import { commandCompleter } from '../stream/complete-command.ts'
import { refuse } from '../stream/profile-fields.ts'
import { normalizeRecordProfile } from './record-profile.ts'

const directory: Read<string> = (value) => {
  const path = toText(value).trim()
  if (path === '') throw refuse('RECORD_DIRECTORY_REQUIRED')
  return path
}

const readStart = shape({
  programRevision: unchecked,
  /** A prepared picture of the program, or else a frame of the stream's compositor. */
  programPresentation: unchecked,
  frameReference: unchecked,
  epochUs: unchecked,
})

const COMMANDS = {
  'record.configure.v1': shape({ directory, profile: normalizeRecordProfile }),
  'record.start.v1': (command) => {
    const start = readStart(command)
    const hasProgram = Boolean(start.programPresentation) || isCompositionFrameReference(start.frameReference)
    // Not a number and 0 both mean that nothing has been on air yet.
    if (!toNumber(start.programRevision) || !hasProgram) throw refuse('RECORD_PROGRAM_REQUIRED')
    return start
  },
  'record.stop.v1': shape({}),
  /** Closes the current file and goes on in a new part. */
  'record.segment.v1': shape({}),
} satisfies CommandTable

export type RecordCommand = CommandsOf<typeof COMMANDS>

/** Answers a copy of the command with its folder trimmed and its profile complete. */
export const validateRecordCommand = commandCompleter(COMMANDS, 'RECORD_COMMAND_TYPE_INVALID')
