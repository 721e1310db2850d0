/*
 * Tells which physical output a command to enable, configure or change a device concerns.
 */
import { AUDIO_COMMAND_TYPES as TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import { PHYSICAL_AUDIO_DESTINATIONS } from '#contracts/audio/audio-destination.ts'
import { isOneOf } from '#contracts/core/shape.ts'

export type PhysicalOutputId = (typeof PHYSICAL_AUDIO_DESTINATIONS)[number]

export const isPhysicalOutput = isOneOf(PHYSICAL_AUDIO_DESTINATIONS)
const OUTPUT_COMMANDS: readonly string[] = [TYPES.destinationEnabled, TYPES.destinationConfigure, TYPES.device]

/** The output whose device a command is about. */
export function namedOutput(command: AudioCommand): PhysicalOutputId | undefined {
  if (!OUTPUT_COMMANDS.includes(command.type)) return undefined
  // A missing or empty destination id means "air". A destination that is named but not physical
  // gives undefined and does not fall back to "air".
  const id = 'destinationId' in command && command.destinationId ? command.destinationId : 'air'
  return isPhysicalOutput(id) ? id : undefined
}
