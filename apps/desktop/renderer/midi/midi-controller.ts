import { codedError, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isRecord, ownField, textOf } from '#contracts/core/shape.ts'
import { MIDI_COMMAND_TYPES as TYPES } from '#contracts/material/midi-command.ts'
import type { MidiDeviceState, MidiMessageNotice, MidiSignal } from '#contracts/midi/midi-device.ts'
import {
  controlSignature,
  padPages,
  type MidiMapping,
  type MidiMappingState,
  type MidiProfileDocument,
} from '#contracts/midi/midi-mapping.ts'
import { createMidiDeviceService, type MidiDeviceEvent } from '#application/midi/midi-device-service.ts'
import { createMidiMappingService } from '#application/midi/midi-mapping-service.ts'
import { portableMidiMatches } from '#application/midi/portable-midi-matches.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { applyMidiRange } from './apply-midi-range.ts'
import { createMidiBackend, type MidiBackendOptions } from './midi-backend.ts'
import { createMidiContinuousControls } from './midi-continuous-controls.ts'
import { createMidiLights } from './midi-lights.ts'
import type { FeedbackContext } from './midi-mapping-feedback.ts'
import { createMidiPadGate, type PadSampler } from './midi-pad-gate.ts'
import { createMidiStatistics } from './midi-statistics.ts'
import { MIDI_TARGETS, type MidiTarget } from './midi-targets.ts'
import { collectMidiTargets } from './page-midi-targets.ts'
import type { StudioActionRouter } from './studio-action-router.ts'

interface Followed<Event = unknown> {
  subscribe(listener: (event: Event) => void): () => void
}

export interface MidiControllerOptions extends MidiBackendOptions {
  readonly document: Document
  readonly sampler: PadSampler &
    Followed & {
      selectBank(bankId: string): unknown
      setPadBlinkLit(isLit: boolean): void
      getSettingsSnapshot(): FeedbackContext['sampler']
    }
  readonly player: Followed & { snapshot(): FeedbackContext['player'] }
  readonly audioGraph: Followed & { snapshot(): FeedbackContext['audio'] }
  readonly getOverlayState: () => FeedbackContext['overlays']
  readonly actionRouter: Pick<StudioActionRouter, 'executeTarget'>
  readonly preferences: { get(name: 'midi'): unknown; set(name: 'midi', value: unknown): unknown }
  readonly idFactory: () => string
  readonly now: () => string
}

export interface MidiLearnRequest {
  readonly deviceIdentity: string
  readonly profileId: string
  readonly mappingId: string
  readonly action: string
  readonly payload: Readonly<Record<string, unknown>>
}

export type ObservedControl = MidiSignal & { readonly key: string; readonly timeStamp: number }

export interface MidiSnapshot {
  readonly devices: MidiDeviceState
  readonly mappings: MidiMappingState
  readonly learning: MidiLearnRequest | null
  readonly lastSignal: MidiMessageNotice | { readonly error: string } | null
  readonly observedControls: Readonly<Record<string, readonly ObservedControl[]>>
}
export type MidiNotice = MidiSnapshot & { readonly change: 'structure' | 'signal' }

const TEMPLATE = 'midi:layout-template'
const FRAME_MS = 8
/** No finger presses a key again so soon after letting it go. */
const BOUNCE_MS = 40

/** The stream's titles were given by the buttons of their editor once, which are there only while a slot is open. */
const [FORMER = '', LASTING = ''] = ['#streamOverlayEditor', '#streamSidePane'].map((place) =>
  encodeURIComponent(`${place} [data-studio-command=`),
)
const readStored = (document: unknown): MidiProfileDocument =>
  isRecord(document) ? JSON.parse(JSON.stringify(document).replaceAll(FORMER, LASTING)) : {}

const isRanged = (target: MidiTarget | null) => target?.mode === 'range' || target?.mode === 'command-range'

/** Everything that has to do with controllers: from the key that is pressed to what the studio does, and back to its light. */
export function createMidiController(options: MidiControllerOptions) {
  const { document, sampler, player, audioGraph, getOverlayState, actionRouter, preferences, idFactory, now } = options
  let stored = readStored(preferences.get('midi'))
  const backend = createMidiBackend(options)
  const devices = createMidiDeviceService({ backend, initialState: stored.devices })
  const mappings = createMidiMappingService({ initialState: stored.mappings })
  const statistics = createMidiStatistics()
  const listeners = new Set<(notice: MidiNotice) => void>()
  const observed = new Map<string, Map<string, ObservedControl>>()
  const targets = new Map<string, MidiTarget | null>(MIDI_TARGETS.map((target) => [target.id, target]))
  let learning: MidiLearnRequest | null = null
  let lastSignal: MidiSnapshot['lastSignal'] = null
  let disposed = false

  const layoutOf = (identity: string) => mappings.activeProfile(identity).layout
  const gate = createMidiPadGate({ sampler, getLayout: layoutOf })
  const continuous = createMidiContinuousControls({
    requestFrame: (draw) => setTimeout(draw, FRAME_MS),
    cancelFrame: (handle) => clearTimeout(handle as number),
    onError: report,
  })

  /* ------------------------------------------------------------ telling */

  const snapshot = (): MidiSnapshot => ({
    devices: devices.snapshot(),
    mappings: mappings.snapshot(),
    learning,
    lastSignal,
    observedControls: Object.fromEntries([...observed].map(([identity, controls]) => [identity, [...controls.values()]])),
  })

  function publish(change: MidiNotice['change'] = 'structure'): void {
    if (disposed || listeners.size === 0) return
    const notice = { ...snapshot(), change }
    for (const listener of [...listeners]) listener(deepCopy(notice))
  }

  let frame: number | undefined
  function publishSignal(): void {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      publish('signal')
    })
  }

  function report(error: unknown): void {
    if (disposed) return
    const { code, message } = failureOf(error, 'MIDI_COMMAND_FAILED')
    reportRuntimeError(document, { source: 'midi', code, message })
    lastSignal = { error: message }
    publishSignal()
  }

  function save(): void {
    const { portableDevices } = stored
    const value = { devices: devices.snapshot(), mappings: mappings.snapshot(), ...(portableDevices && { portableDevices }) }
    preferences.set('midi', value)
  }

  function settle(): void {
    save()
    publish()
  }

  const command = (type: string, fields: object) => ({ type, commandId: idFactory(), createdAt: now(), ...fields })
  const map = (type: string, fields: object) => mappings.handle(command(type, fields))

  /* ------------------------------------------------------------ targets */

  function collect(): readonly MidiTarget[] {
    const found = collectMidiTargets(document)
    for (const target of found) targets.set(target.id, target)
    return found
  }

  /** Fresh: the page may have it by now. */
  function findTarget(id: string, isFresh = false): MidiTarget | null {
    if (!targets.has(id) || (isFresh && targets.get(id) === null)) {
      collect()
      if (!targets.has(id)) targets.set(id, null)
    }
    return targets.get(id) ?? null
  }

  const targetOf = ({ action, payload }: Pick<MidiMapping, 'action' | 'payload'>, isFresh = false) =>
    action === 'ui.target' ? findTarget(textOf(payload['targetId']), isFresh) : null

  const lights = createMidiLights({
    send: backend.send,
    ports: backend.snapshot,
    context: () => ({
      player: player.snapshot(),
      sampler: sampler.getSettingsSnapshot(),
      audio: audioGraph.snapshot(),
      overlays: getOverlayState(),
    }),
    claimed: () => devices.snapshot().claimed,
    activeProfile: mappings.activeProfile,
    commandOf(mapping) {
      const id = textOf(mapping.payload['targetId'])
      return (mapping.action === 'ui.target' && findTarget(id)?.commandId) || id || undefined
    },
    onBlink: sampler.setPadBlinkLit,
  })

  /* ------------------------------------------------------------ doing */

  function turnPage(deviceIdentity: string, step: number): void {
    const { id: profileId, layout } = mappings.activeProfile(deviceIdentity)
    const pages = padPages(layout)
    const pageIndex = (layout.activePage + step + pages) % pages
    map(TYPES.pageSelect, { deviceIdentity, profileId, pageIndex })
    settle()
  }

  async function runTarget(target: MidiTarget | null, control: MidiSignal): Promise<unknown> {
    if (!target) throw codedError('MIDI_TARGET_MISSING', 'Назначенное действие студии больше недоступно.')
    const outcome = await actionRouter.executeTarget(target, control)
    if (outcome.handled) return outcome.result
    const { selector, mode, value = '' } = target
    const element = selector === undefined ? null : document.querySelector<HTMLInputElement>(selector)
    if (!element || selector === undefined || element.disabled) return false
    if (mode === 'range' && control.type === 'cc') return applyMidiRange(document, document, selector, control.value / 127)
    if (mode === 'select-value') {
      element.value = value
      element.dispatchEvent(new Event('change', { bubbles: true }))
    } else element.click()
    return true
  }

  async function runAction(
    identity: string,
    mapping: MidiMapping,
    target: MidiTarget | null,
    control: MidiSignal,
  ): Promise<unknown> {
    if (disposed) return undefined
    if (gate.canHandle(mapping)) return gate.handle(identity, mapping, control)
    if (!control.active) return undefined
    switch (mapping.action) {
      case 'sampler.bank.select':
        return sampler.selectBank(textOf(mapping.payload['bankId']))
      case 'midi.page.previous':
        return turnPage(identity, -1)
      case 'midi.page.next':
        return turnPage(identity, 1)
      case 'ui.target':
        return runTarget(target, control)
      default:
        return undefined
    }
  }

  function execute(identity: string, mapping: MidiMapping, control: MidiSignal): Promise<void> {
    const target = targetOf(mapping, true)
    const commandType = target?.commandId ?? target?.id ?? mapping.action
    return statistics.count(identity, commandType, mapping, control, () => runAction(identity, mapping, target, control))
  }

  /* ------------------------------------------------------------ learning */

  /** Requests whose control has come. */
  const completing = new WeakSet<MidiLearnRequest>()

  async function completeLearn(request: MidiLearnRequest, control: MidiSignal): Promise<void> {
    if (completing.has(request)) return
    completing.add(request)
    await Promise.resolve()
    if (disposed || learning !== request) return
    try {
      // The key that did this so far does nothing any more.
      lights.writeMapping(request.deviceIdentity, request.mappingId, { isDark: true })
      map(TYPES.mappingSet, { ...request, control })
      lights.writeMapping(request.deviceIdentity, request.mappingId)
      learning = null
      settle()
    } catch (error) {
      learning = null
      report(error)
      publish()
    }
  }

  function learn(request: MidiLearnRequest | null): void {
    learning = request
    publish()
  }

  /* ------------------------------------------------------------ what controllers say */

  /** Answers what the control said before. */
  function observe({ deviceIdentity, control, timeStamp }: MidiMessageNotice) {
    const controls = observed.get(deviceIdentity) ?? new Map<string, ObservedControl>()
    const key = controlSignature(control)
    const before = controls.get(key) ?? { value: 0, timeStamp: -Infinity }
    observed.set(deviceIdentity, controls.set(key, { ...control, key, timeStamp }))
    return before
  }

  function act(notice: MidiMessageNotice, before: ReturnType<typeof observe>): void {
    const { deviceIdentity: identity, control: signal } = notice
    const mapping = mappings.resolve(identity, signal)
    if (!mapping) statistics.unmapped(identity, signal)
    const isFader = signal.type === 'cc' && mapping !== null && isRanged(targetOf(mapping))
    // Many keys send positions, too, and the lowest one says that they were let go.
    const control = { ...signal, active: isFader || signal.value > 0 }
    // A pedal sends many on its way, which is one press. What never says that it was let go repeats the same one with each press.
    if (signal.type === 'cc' && !isFader && control.active && before.value > 0 && before.value !== signal.value) return
    // A worn key strikes twice in one press, which would take a picture and at once take it back. Pads are drummed on.
    const isBounce = before.value === 0 && notice.timeStamp - before.timeStamp < BOUNCE_MS
    if (isBounce && mapping && !isFader && !gate.canHandle(mapping)) return
    const released = control.active ? null : gate.releaseControl(identity, control)
    if (released) void released.catch(report)
    else if (mapping && (control.active || gate.canHandle(mapping))) {
      const run = () => execute(identity, mapping, control)
      if (isFader) continuous.push(`${identity}:${controlSignature(control)}`, run)
      else run().catch(report)
    }
  }

  function hear(notice: MidiMessageNotice): void {
    const { deviceIdentity: identity, control } = notice
    lastSignal = notice
    statistics.received(identity, control)
    const before = observe(notice)
    if (learning?.deviceIdentity !== identity || !control.active) act(notice, before)
    // A key sets no slider. Motor faders send one as soon as a finger touches them, before they are moved.
    else if (control.type === 'cc' || !isRanged(targetOf(learning))) void completeLearn(learning, control)
    publishSignal()
  }

  /* ------------------------------------------------------------ devices come and go */

  const sendDevice = (type: string, deviceIdentity: string) => devices.handle(command(type, { deviceIdentity }))

  /** Devices that are here under another identity than before. */
  const renamed = ({ devices: present, claimed }: MidiDeviceState) =>
    portableMidiMatches({ ...stored, mappings: mappings.snapshot(), devices: { ...stored.devices, claimed } }, present)

  function followDevices(state: MidiDeviceState): void {
    const { devices: present, claimed } = state
    for (const match of renamed(state)) {
      mappings.migrateIdentity(match.previous, match.current)
      if (match.claimed && !claimed.includes(match.current)) sendDevice(TYPES.claim, match.current).catch(report)
    }
    for (const identity of claimed) if (!present.some((one) => one.identity === identity)) void gate.releaseDevice(identity)
    for (const { identity, legacyIdentity } of present)
      if (present.filter((one) => one.legacyIdentity === legacyIdentity).length === 1)
        mappings.migrateIdentity(legacyIdentity, identity)
  }

  function followDevice(event: MidiDeviceEvent): void {
    if (event.type === 'midi.message.received.v1') hear(event.message)
    else if (event.type === 'midi.device.connection.failed.v1') report(codedError(event.error.code, event.error.message))
    else {
      lights.forget()
      followDevices(event.state)
      settle()
    }
  }

  const endings = [
    player.subscribe(lights.schedule),
    sampler.subscribe(lights.schedule),
    audioGraph.subscribe((event) => {
      if (ownField(event, 'commandType') !== 'audio.level.set.v1') lights.schedule()
    }),
    devices.subscribe(followDevice),
  ]
  devices.start().then(
    () => publish(),
    (error: unknown) => {
      lastSignal = { error: errorMessage(error) }
      publish()
    },
  )

  async function dispose(): Promise<void> {
    if (disposed) return
    disposed = true
    if (frame !== undefined) cancelAnimationFrame(frame)
    for (const end of endings) end()
    lights.dispose()
    listeners.clear()
    statistics.dispose()
    for (const owner of [backend, continuous, gate, devices]) {
      try {
        await owner.dispose()
      } catch (error) {
        console.error('[LYR2 MIDI]', error)
      }
    }
  }

  const inActiveProfile = (deviceIdentity: string) => ({ deviceIdentity, profileId: mappings.activeProfile(deviceIdentity).id })

  return Object.freeze({
    snapshot,
    subscribe(listener: (notice: MidiNotice) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    catalog: collect,
    layoutTemplateIdentity: TEMPLATE,
    async claim(identity: string): Promise<void> {
      const isNew = !mappings.knows(identity)
      const template = mappings.knows(TEMPLATE) ? layoutOf(TEMPLATE) : undefined
      await sendDevice(TYPES.claim, identity)
      if (isNew && template) map(TYPES.layoutConfigure, { ...inActiveProfile(identity), pageSize: template.pageSize })
      lights.writeDevice(identity)
      settle()
    },
    async release(identity: string): Promise<void> {
      lights.darkenDevice(identity)
      void gate.releaseDevice(identity)
      // Claimed under its former identity still, it would be taken again at once.
      for (const { current, previous, claimed } of renamed(devices.snapshot()))
        if (claimed && current === identity) await sendDevice(TYPES.release, previous)
      await sendDevice(TYPES.release, identity)
      settle()
    },
    /** The next control that is moved on the device does it from then on. */
    learnTarget(identity: string, targetId: string): void {
      const target = findTarget(targetId, true)
      if (!target) return
      const { id: profileId, mappings: known } = mappings.activeProfile(identity)
      const before = Object.values(known).find(
        ({ action, payload }) => action === 'ui.target' && payload['targetId'] === targetId,
      )
      learn({
        deviceIdentity: identity,
        profileId,
        mappingId: before?.id ?? `target:${targetId}`,
        action: target.action ?? 'ui.target',
        payload: target.action === undefined ? { targetId } : {},
      })
    },
    learnPad(identity: string, position: number): void {
      const payload = { physicalIndex: Number(position) }
      learn({ ...inActiveProfile(identity), mappingId: `sampler-page:${position}`, action: 'sampler.page-pad', payload })
    },
    cancelLearn: (): void => learn(null),
    configureLayout(identity: string, pageSize: unknown): void {
      map(TYPES.layoutConfigure, { ...inActiveProfile(identity), pageSize: Number(pageSize) })
      settle()
    },
    selectPage(identity: string, pageIndex: number): void {
      map(TYPES.pageSelect, { ...inActiveProfile(identity), pageIndex })
      lights.writeDevice(identity)
      settle()
    },
    setFeedback(identity: string, mappingId: string, look: { readonly color?: unknown; readonly ledMode?: unknown }): void {
      mappings.setFeedback(identity, mappingId, look)
      lights.writeMapping(identity, mappingId)
      settle()
    },
    removeMapping(identity: string, mappingId: string): void {
      lights.writeMapping(identity, mappingId, { isDark: true })
      map(TYPES.mappingRemove, { ...inActiveProfile(identity), mappingId })
      settle()
    },
    async restoreProfile(document: unknown): Promise<void> {
      const next = readStored(document)
      for (const identity of devices.snapshot().claimed) {
        await gate.releaseDevice(identity)
        lights.darkenDevice(identity)
      }
      mappings.restoreProfile(next.mappings)
      // By what is stored, controllers are found that have another identity here.
      stored = { ...stored, ...next }
      await devices.restoreProfile(next.devices)
      lights.forget()
      settle()
    },
    diagnostics: () => ({ ...statistics.snapshot(), claimed: devices.snapshot().claimed }),
    subscribeDiagnostics: statistics.subscribe,
    dispose,
  })
}

export type MidiController = ReturnType<typeof createMidiController>
