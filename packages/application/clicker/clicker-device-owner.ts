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

/** Takes the speaker's clicker from everybody else, and makes steps of two of its buttons. */
export function createClickerDeviceOwner({ input, onAction, onEvent }: ClickerDeviceOwnerOptions) {
  let device: ClickerDevice | null = null
  let enabled = false
  let learning = false
  let bindings = readBindings({})
  let state: ClickerState = 'disabled'
  let error: Failure | null = null
  let heldId: string | undefined
  let connectedCount = 0
  let generation = 0
  let closed = false
  /** What of another program's slide show has the focus, and which window of it the studio drives. */
  let focus = { powerpoint: false, windowId: 0 }
  let claimedWindow = 0
  const down = new Set<string>()
  const modifiers = new Set<number>()
  const counters = { presses: 0, blockedPresses: 0, actions: 0 }

  const ownsFocus = () => focus.powerpoint && claimedWindow !== 0 && claimedWindow === focus.windowId

  const snapshot = (): ClickerStatus => ({
    version: 2,
    device: deepCopy(device),
    enabled,
    learning,
    bindings: deepCopy(bindings),
    held: heldId !== undefined,
    state,
    connectedCount,
    powerpointOwned: ownsFocus(),
    ...counters,
    error,
  })

  function tell(event: ClickerOwnerEvent): void {
    try {
      onEvent(event)
    } catch {
      // Whoever listens badly must not cost the speaker his clicker.
    }
  }
  const tellStatus = () => tell({ type: 'status', status: snapshot() })

  function letAllGo(): void {
    down.clear()
    modifiers.clear()
  }

  function stop(): void {
    generation++
    const wasHeld = heldId !== undefined
    heldId = undefined
    connectedCount = 0
    letAllGo()
    if (wasHeld) input.stop()
  }

  /* ------------------------------------------------------------ presses */

  function press(button: { readonly usagePage: number; readonly usage: number }): void {
    counters.presses++
    const held = MODIFIERS.map(([name, left]) => [name, modifiers.has(left) || modifiers.has(left + 4)])
    const control: ClickerBinding = normalizeClickerBinding({ ...button, ...Object.fromEntries(held) })
    const signature = clickerSignature(control)
    const assigned = CLICKER_ACTIONS.find((action) => clickerSignature(bindings[action]) === signature) ?? null
    if (!learning && !assigned) counters.blockedPresses++
    const { presses, blockedPresses } = counters
    tell({ type: 'input', deviceId: heldId ?? '', control, learning, assigned, presses, blockedPresses })
    if (learning || !assigned) return
    counters.actions++
    try {
      onAction(assigned)
    } catch (failure) {
      tell({ type: 'error', code: 'CLICKER_ACTION_FAILED', message: errorMessage(failure) })
    }
  }

  function hear({ usagePage, usage, value }: Extract<ClickerInputEvent, { type: 'input' }>): void {
    if (!isPage(usagePage) || !isPressable(usage)) return
    const button = { usagePage, usage }
    const key = `${usagePage}:${usage}`
    if (isModifier(button)) {
      if (value === 0) modifiers.delete(usage)
      else modifiers.add(usage)
    } else if (value === 0) down.delete(key)
    else if (!down.has(key)) {
      down.add(key)
      press(button)
    }
  }

  function follow(event: ClickerInputEvent): void {
    if (event.type === 'input') return hear(event)
    if (event.type === 'device') {
      connectedCount = Math.max(0, event.connectedCount)
      state = connectedCount > 0 ? 'held' : 'waiting'
      if (connectedCount === 0) letAllGo()
    } else {
      error = { code: event.code ?? 'CLICKER_DEVICE_LOST', message: event.message ?? 'Захват кликера прерван.' }
      state = 'error'
      stop()
    }
    tellStatus()
  }

  /* ------------------------------------------------------------ taking and letting go */

  function start(chosen: ClickerDevice): void {
    stop()
    const own = generation
    try {
      const started = input.start(chosen, (event) => {
        if (!closed && own === generation && event.deviceId === heldId) follow(event)
      })
      if (!started.active) throw codedError('CLICKER_CAPTURE_NOT_CONFIRMED', 'Система не подтвердила захват кликера.')
      heldId = chosen.id
      connectedCount = started.connectedCount
      state = connectedCount > 0 ? 'held' : 'waiting'
      error = null
      tellStatus()
    } catch (failure) {
      heldId = chosen.id
      stop()
      state = 'error'
      error = failureOf(failure, 'CLICKER_CAPTURE_FAILED')
      tellStatus()
      throw failure
    }
  }

  function reconcile(): void {
    const isOthers = focus.powerpoint && !ownsFocus()
    if (!closed && enabled && device && !isOthers) {
      if (heldId === device.id) tellStatus()
      else start(device)
      return
    }
    stop()
    state = closed ? 'closed' : isOthers ? 'powerpoint' : enabled ? 'unselected' : 'disabled'
    error = null
    tellStatus()
  }

  return Object.freeze({
    configure(configuration: unknown): ClickerStatus {
      if (closed) throw codedError('CLICKER_DISPOSED', 'Работа с кликером завершена.')
      const nextBindings = readBindings(ownField(configuration, 'bindings'))
      device = readDevice(ownField(configuration, 'device'))
      bindings = nextBindings
      enabled = ownField(configuration, 'enabled') === true
      learning = ownField(configuration, 'learning') === true
      reconcile()
      return snapshot()
    },
    snapshot,
    devices: (): readonly ClickerDevice[] => input.devices(),
    permission: (request: boolean) => input.permission(request, device),
    setFocus({ powerpoint, windowId = 0 }: { readonly powerpoint: boolean; readonly windowId?: number }): ClickerStatus {
      if (!powerpoint || windowId !== focus.windowId) claimedWindow = 0
      focus = { powerpoint, windowId }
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
      claimedWindow = windowId
      try {
        reconcile()
      } catch {
        return false
      }
      return heldId !== undefined
    },
    dispose(): void {
      if (closed) return
      closed = true
      reconcile()
    },
  })
}

export type ClickerDeviceOwner = ReturnType<typeof createClickerDeviceOwner>
