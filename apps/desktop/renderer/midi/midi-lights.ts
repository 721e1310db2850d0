import type { MidiPorts } from '#contracts/midi/midi-device.ts'
import type { MidiMapping, MidiProfile } from '#contracts/midi/midi-mapping.ts'
import { apcColorVelocity, LED_STATUS, midiLedKind } from './apc-lights.ts'
import { midiMappingFeedback, type FeedbackContext } from './midi-mapping-feedback.ts'

export interface MidiLightsOptions {
  readonly send: (identity: string, bytes: readonly number[]) => boolean
  readonly ports: () => MidiPorts
  readonly context: () => FeedbackContext
  readonly claimed: () => readonly string[]
  readonly activeProfile: (identity: string) => MidiProfile
  /** The command that a mapping's element stands for. */
  readonly commandOf: (mapping: MidiMapping) => string | undefined
  /** Pads on the screen blink in the same beat. */
  readonly onBlink: (isLit: boolean) => void
}

const PASS_MS = 16
const BLINK_MS = 260
const APC_MINI = /apc\s*mini/i

/** Shows on the keys of an APC mini what the studio does. Only what changed is sent. */
export function createMidiLights(options: MidiLightsOptions) {
  const { send, ports, context, claimed, activeProfile, commandOf, onBlink } = options
  const sent = new Map<string, string>()
  let isLit = true
  let pass: ReturnType<typeof setTimeout> | undefined
  let disposed = false

  function hasLights(identity: string): boolean {
    const { inputs, outputs } = ports()
    const port = [...inputs, ...outputs].find((one) => one.identity === identity)
    return port !== undefined && APC_MINI.test(`${port.manufacturer} ${port.name}`)
  }

  function velocityOf(mapping: MidiMapping, kind: 'rgb' | 'single', { layout }: MidiProfile, seen: FeedbackContext): number {
    const { active, empty, color } = midiMappingFeedback(mapping, { ...seen, layout }, commandOf(mapping))
    const isBlinking = active || mapping.ledMode === 'blink'
    if (empty || mapping.ledMode === 'off') return 0
    if (kind === 'single') return isBlinking ? 2 : 1
    return isBlinking && !isLit ? 0 : apcColorVelocity(color ?? mapping.color)
  }

  function write(identity: string, mapping: MidiMapping, profile: MidiProfile, seen: FeedbackContext | null): void {
    const kind = midiLedKind(mapping.control)
    if (!kind || !hasLights(identity)) return
    const { number } = mapping.control
    const status = LED_STATUS[kind]
    const velocity = seen ? velocityOf(mapping, kind, profile, seen) : 0
    const key = [identity, status, number].join(':')
    const message = [status, number, velocity]
    if (sent.get(key) !== message.join(':') && send(identity, message)) sent.set(key, message.join(':'))
  }

  function writeDevice(identity: string, seen: FeedbackContext | null = context()): void {
    // Asking for the profile of a device that has another name by now would make an empty one under the former name.
    if (!hasLights(identity)) return
    const profile = activeProfile(identity)
    for (const mapping of Object.values(profile.mappings)) write(identity, mapping, profile, seen)
  }

  function writeAll(): void {
    pass = undefined
    onBlink(isLit)
    const seen = context()
    for (const identity of claimed()) writeDevice(identity, seen)
  }

  function schedule(): void {
    if (!disposed) pass ??= setTimeout(writeAll, PASS_MS)
  }

  const blinking = setInterval(() => {
    isLit = !isLit
    if (claimed().length > 0) schedule()
    else onBlink(isLit)
  }, BLINK_MS)

  return Object.freeze({
    schedule,
    writeDevice: (identity: string) => writeDevice(identity),
    darkenDevice: (identity: string) => writeDevice(identity, null),
    writeMapping(identity: string, mappingId: string, { isDark = false } = {}): void {
      const profile = activeProfile(identity)
      const mapping = profile.mappings[mappingId]
      if (mapping) write(identity, mapping, profile, isDark ? null : context())
    },
    /** A device that was away shows nothing any more: all lights are written again. */
    forget(): void {
      sent.clear()
      schedule()
    },
    dispose(): void {
      disposed = true
      clearTimeout(pass)
      clearInterval(blinking)
      sent.clear()
    },
  })
}
