import { unchecked, type CommandsOf, type CommandTable } from '../core/command-table.ts'
import { shape } from '../core/shape.ts'
import { commandCompleter } from './complete-command.ts'
import { normalizeStreamDestinations } from './stream-destinations.ts'
import { normalizeStreamProfile } from './stream-profile.ts'

const COMMANDS = {
  'stream.configure.v1': shape({ profile: normalizeStreamProfile, destinations: normalizeStreamDestinations }),
  /** Names the picture to stream; whoever starts the encoder tests it. */
  'stream.start.v1': shape({ programRevision: unchecked, programPresentation: unchecked, frameReference: unchecked }),
  'stream.stop.v1': shape({}),
  'stream.reconnect.v1': shape({}),
  'stream.destinations.update.v1': shape({ destinations: normalizeStreamDestinations }),
} satisfies CommandTable

export type StreamCommand = CommandsOf<typeof COMMANDS>

/** Answers a copy of the command with its profile and destinations complete. */
export const validateStreamCommand = commandCompleter(COMMANDS, 'STREAM_COMMAND_TYPE_INVALID')
