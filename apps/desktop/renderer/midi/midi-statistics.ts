import { errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { MidiSignal } from '#contracts/midi/midi-device.ts'
import { controlSignature, type MidiMapping } from '#contracts/midi/midi-mapping.ts'
import { createPublisher } from '#application/core/publisher.ts'

interface InputStatistics {
  readonly deviceIdentity: string
  readonly controlType: string
  readonly channel: number
  readonly number: number
  received: number
  unmapped: number
  value: number
}

interface CommandStatistics {
  readonly deviceIdentity: string
  readonly commandType: string
  received: number
  executed: number
  skipped: number
  failed: number
  lastDurationMs: number
  lastError: string
}

const MOST_ENTRIES = 512
const PAUSE_MS = 250

/** The oldest entry makes room for a new one. */
function entryOf<Entry>(table: Map<string, Entry>, key: string, create: () => Entry): Entry {
  const known = table.get(key)
  if (known) return known
  const entry = create()
  table.set(key, entry)
  for (const oldest of table.keys()) if (table.size > MOST_ENTRIES) table.delete(oldest)
  return entry
}

/** Counts what controllers say and what came of it, and tells the journal. */
export function createMidiStatistics() {
  const inputs = new Map<string, InputStatistics>()
  const commands = new Map<string, CommandStatistics>()
  const toldAt = new Map<string, number>()
  const events = createPublisher<DomainEvent & Record<string, unknown>>()

  /** A moving fader says the same hundreds of times a second. */
  function tell(type: string, key: string, controlType: string, fields: object): void {
    const now = performance.now()
    const own = `${key}:${type}`
    if (controlType === 'cc' && now - (toldAt.get(own) ?? -Infinity) < PAUSE_MS) return
    toldAt.delete(own)
    entryOf(toldAt, own, () => now)
    events.publish({ ...fields, type })
  }

  function inputOf(deviceIdentity: string, control: MidiSignal): InputStatistics {
    const { type, channel, number } = control
    return entryOf(inputs, `${deviceIdentity}:${controlSignature(control)}`, () => ({
      deviceIdentity,
      controlType: type,
      channel,
      number,
      received: 0,
      unmapped: 0,
      value: 0,
    }))
  }

  return Object.freeze({
    received(identity: string, control: MidiSignal): void {
      const input = inputOf(identity, control)
      input.received++
      input.value = control.value
      tell('midi.signal.received.v1', `${identity}:${controlSignature(control)}`, control.type, input)
    },
    unmapped(identity: string, control: MidiSignal): void {
      const input = inputOf(identity, control)
      input.unmapped++
      tell('midi.signal.unmapped.v1', `${identity}:${controlSignature(control)}`, control.type, input)
    },
    /** False means that there was nothing to do. */
    async count(identity: string, commandType: string, mapping: MidiMapping, control: MidiSignal, run: () => Promise<unknown>) {
      const key = `${identity}:${commandType}`
      const command = entryOf(commands, key, () => ({
        deviceIdentity: identity,
        commandType,
        received: 0,
        executed: 0,
        skipped: 0,
        failed: 0,
        lastDurationMs: 0,
        lastError: '',
      }))
      command.received++
      const { type: controlType, channel, number, value } = control
      const fields = { deviceIdentity: identity, commandType, mappingId: mapping.id, controlType, channel, number, value }
      const begun = performance.now()
      try {
        const isDone = (await run()) !== false
        command.lastDurationMs = performance.now() - begun
        command[isDone ? 'executed' : 'skipped']++
        const outcome = { durationMs: command.lastDurationMs, reason: isDone ? 'applied' : 'no-action' }
        tell(`midi.command.${isDone ? 'executed' : 'skipped'}.v1`, key, controlType, { ...fields, ...outcome })
      } catch (error) {
        command.failed++
        command.lastError = errorMessage(error)
        tell('midi.command.failed.v1', key, controlType, { ...fields, error: failureOf(error, 'MIDI_COMMAND_FAILED') })
        throw error
      }
    },
    snapshot: () => ({
      commands: [...commands.values()].map((one) => ({ ...one })),
      inputs: [...inputs.values()].map((one) => ({ ...one })),
    }),
    subscribe: events.subscribe,
    dispose(): void {
      events.dispose()
      for (const table of [inputs, commands, toldAt]) table.clear()
    },
  })
}
