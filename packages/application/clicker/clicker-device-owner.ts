import {
  CLICKER_ACTIONS,
  clickerSignature,
  normalizeClickerBinding,
  USAGE_PAGE,
  type ClickerAction,
  type ClickerBinding,
  type ClickerBindings,
  type ClickerModifiers,
} from '#contracts/clicker/clicker-binding.ts'
import type {
  ClickerDevice,
  ClickerInput,
  ClickerInputEvent,
  ClickerOwnerEvent,
  ClickerState,
  ClickerStatus,
} from '#contracts/clicker/clicker-device.ts'
import { codedError, errorMessage, failureOf, type Failure } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isOneOf, isRecord, isWholeNumberFrom, ownField } from '#contracts/core/shape.ts'

export interface ClickerDeviceOwnerOptions {
  readonly input: ClickerInput
  readonly onAction: (action: ClickerAction) => unknown
  readonly onEvent: (event: ClickerOwnerEvent) => unknown
}

const COMPUTERS_OWN_VENDOR = 0x05ac
const TRANSPORTS: readonly unknown[] = ['USB', 'Bluetooth', 'Bluetooth Low Energy']
const DEFAULTS: Readonly<Record<ClickerAction, object>> = { next: { code: 'PageDown' }, previous: { code: 'PageUp' } }
const isPressable = isWholeNumberFrom(1, 65_534)
const isPage = isOneOf(Object.values(USAGE_PAGE))
const MODIFIERS: readonly (readonly [name: keyof ClickerModifiers, left: number])[] = [
  ['ctrlKey', 224],
  ['shiftKey', 225],
  ['altKey', 226],
  ['metaKey', 227],
]

const isModifier = ({ usagePage, usage }: { readonly usagePage: number; readonly usage: number }) =>
  usagePage === USAGE_PAGE.keyboard && usage >= 224 && usage <= 231

function readBindings(value: unknown): ClickerBindings {
  const read = (action: ClickerAction) => normalizeClickerBinding(ownField(value, action) ?? DEFAULTS[action])
  const bindings = { next: read('next'), previous: read('previous') }
  if (clickerSignature(bindings.next) === clickerSignature(bindings.previous))
    throw codedError('CLICKER_BINDINGS_DUPLICATE', 'Назначения должны отличаться.')
  return bindings
}

/** Taking the operator's own keyboard would leave him without one. */
function readDevice(value: unknown): ClickerDevice | null {
  if (value === null || value === undefined) return null
  const { id, vendorId, productId, transport, builtIn } = isRecord(value) ? value : {}
  if (builtIn !== false || vendorId === COMPUTERS_OWN_VENDOR || !TRANSPORTS.includes(transport) || !id || !vendorId || !productId)
    throw codedError('CLICKER_DEVICE_UNSAFE', 'Выберите внешний приёмник кликера. Клавиатура компьютера не захватывается.')
  return deepCopy(value) as ClickerDevice
}

/** Why nothing is captured, and what went wrong where something did. */
interface Rest {
  readonly state: Exclude<ClickerState, 'held' | 'waiting'>
  readonly error: Failure | null
}

/** A receiver that only the studio hears. One that isn't plugged in is waited for. */
const captureOf = (deviceId: string) => ({
  deviceId,
  connectedCount: 0,
  down: new Set<string>(),
  modifiers: new Set<number>(),
})
type Capture = ReturnType<typeof captureOf>

/** Takes the speaker's clicker from everybody else, and makes steps of two of its buttons. */
export function createClickerDeviceOwner({ input, onAction, onEvent }: ClickerDeviceOwnerOptions) {
  let wanted = { device: null as ClickerDevice | null, enabled: false, learning: false, bindings: readBindings({}) }
  let capture: Capture | undefined
  let rest: Rest = { state: 'disabled', error: null }
  /** Whether another program's slide show has the focus, and whether the studio drives that window itself. */
  let focus = { powerpoint: false, windowId: 0, isOurs: false }
  const counters = { presses: 0, blockedPresses: 0, actions: 0 }

  const snapshot = (): ClickerStatus => ({
    version: 2,
    ...deepCopy(wanted),
    held: capture !== undefined,
    ...(capture ? { state: capture.connectedCount > 0 ? 'held' : 'waiting', error: null } : rest),
    connectedCount: capture?.connectedCount ?? 0,
    powerpointOwned: focus.isOurs,
    ...counters,
  })

  function tell(event: ClickerOwnerEvent): void {
    try {
      onEvent(event)
    } catch {
      // Whoever listens badly must not cost the speaker his clicker.
    }
  }
  const tellStatus = () => tell({ type: 'status', status: snapshot() })

  function letGo(state: Rest['state'], error: Rest['error'] = null): void {
    const wasCaptured = capture !== undefined
    capture = undefined
    rest = { state, error }
    if (wasCaptured) input.stop()
    tellStatus()
  }

  /* ------------------------------------------------------------ presses */

  function press({ deviceId, modifiers }: Capture, button: { readonly usagePage: number; readonly usage: number }): void {
    const { learning, bindings } = wanted
    counters.presses++
    const held = MODIFIERS.map(([name, left]) => [name, modifiers.has(left) || modifiers.has(left + 4)])
    const control: ClickerBinding = normalizeClickerBinding({ ...button, ...Object.fromEntries(held) })
    const signature = clickerSignature(control)
    const assigned = CLICKER_ACTIONS.find((action) => clickerSignature(bindings[action]) === signature) ?? null
    if (!learning && !assigned) counters.blockedPresses++
    const { presses, blockedPresses } = counters
    tell({ type: 'input', deviceId, control, learning, assigned, presses, blockedPresses })
    if (learning || !assigned) return
    counters.actions++
    try {
      onAction(assigned)
    } catch (failure) {
      tell({ type: 'error', code: 'CLICKER_ACTION_FAILED', message: errorMessage(failure) })
    }
  }

  function hear(own: Capture, { usagePage, usage, value }: Extract<ClickerInputEvent, { type: 'input' }>): void {
    if (!isPage(usagePage) || !isPressable(usage)) return
    const button = { usagePage, usage }
    const key = `${usagePage}:${usage}`
    if (isModifier(button)) {
      if (value === 0) own.modifiers.delete(usage)
      else own.modifiers.add(usage)
    } else if (value === 0) own.down.delete(key)
    else if (!own.down.has(key)) {
      own.down.add(key)
      press(own, button)
    }
  }

  function follow(own: Capture, event: ClickerInputEvent): void {
    if (event.type === 'input') return hear(own, event)
    if (event.type === 'error') {
      const { code = 'CLICKER_DEVICE_LOST', message = 'Захват кликера прерван.' } = event
      return letGo('error', { code, message })
    }
    own.connectedCount = Math.max(0, event.connectedCount)
    if (own.connectedCount === 0) {
      own.down.clear()
      own.modifiers.clear()
    }
    tellStatus()
  }

  /* ------------------------------------------------------------ taking and letting go */

  function take(device: ClickerDevice): void {
    if (capture) input.stop()
    capture = undefined
    const own = captureOf(device.id)
    try {
      const { active, connectedCount } = input.start(device, (event) => {
        if (own === capture && event.deviceId === own.deviceId) follow(own, event)
      })
      if (!active) throw codedError('CLICKER_CAPTURE_NOT_CONFIRMED', 'Система не подтвердила захват кликера.')
      own.connectedCount = connectedCount
    } catch (failure) {
      input.stop()
      letGo('error', failureOf(failure, 'CLICKER_CAPTURE_FAILED'))
      throw failure
    }
    capture = own
    tellStatus()
  }

  function reconcile(): void {
    const { device, enabled } = wanted
    if (rest.state === 'closed') tellStatus()
    else if (focus.powerpoint && !focus.isOurs) letGo('powerpoint')
    else if (!enabled) letGo('disabled')
    else if (!device) letGo('unselected')
    else if (capture?.deviceId === device.id) tellStatus()
    else take(device)
  }

  return Object.freeze({
    configure(configuration: unknown): ClickerStatus {
      if (rest.state === 'closed') throw codedError('CLICKER_DISPOSED', 'Работа с кликером завершена.')
      wanted = {
        bindings: readBindings(ownField(configuration, 'bindings')),
        device: readDevice(ownField(configuration, 'device')),
        enabled: ownField(configuration, 'enabled') === true,
        learning: ownField(configuration, 'learning') === true,
      }
      reconcile()
      return snapshot()
    },
    snapshot,
    devices: (): readonly ClickerDevice[] => input.devices(),
    permission: (request: boolean) => input.permission(request, wanted.device),
    setFocus({ powerpoint, windowId = 0 }: { readonly powerpoint: boolean; readonly windowId?: number }): ClickerStatus {
      focus = { powerpoint, windowId, isOurs: focus.isOurs && powerpoint && windowId === focus.windowId }
      try {
        reconcile()
      } catch {
        // The status says it.
      }
      return snapshot()
    },
    /** The studio drives this window itself: its slides are the program, and the clicker stays with the studio. */
    claimPowerPointWindow(windowId: number): boolean {
      if (!focus.powerpoint || windowId !== focus.windowId) return false
      focus = { ...focus, isOurs: windowId !== 0 }
      try {
        reconcile()
      } catch {
        return false
      }
      return capture !== undefined
    },
    dispose(): void {
      if (rest.state !== 'closed') letGo('closed')
    },
  })
}

export type ClickerDeviceOwner = ReturnType<typeof createClickerDeviceOwner>
