import type { Failure } from '../core/coded-error.ts'
import type { ClickerAction, ClickerBinding, ClickerBindings, ClickerButton } from './clicker-binding.ts'

/** A receiver that could be taken. */
export interface ClickerDevice {
  readonly id: string
  readonly name: string
  readonly vendorId: number
  readonly productId: number
  readonly transport: string
  /** Belongs to the computer itself. */
  readonly builtIn: boolean
}

export type ClickerState = 'disabled' | 'unselected' | 'waiting' | 'held' | 'error' | 'powerpoint' | 'closed'
export type ClickerPermission = 'granted' | 'denied' | 'unsupported'

export interface ClickerStatus {
  readonly version: 2
  readonly device: ClickerDevice | null
  readonly enabled: boolean
  /** Presses are told and do nothing. */
  readonly learning: boolean
  readonly bindings: ClickerBindings
  readonly held: boolean
  readonly state: ClickerState
  readonly connectedCount: number
  /** A slide program is in front, and the studio drives the window that has the focus. */
  readonly powerpointOwned: boolean
  readonly presses: number
  readonly blockedPresses: number
  readonly actions: number
  readonly error: Failure | null
}

/** From whatever reads the receiver. */
export type ClickerInputEvent =
  | { readonly type: 'device'; readonly deviceId: string; readonly connectedCount: number }
  | ({ readonly type: 'input'; readonly deviceId: string; readonly value: number } & ClickerButton)
  | { readonly type: 'error'; readonly deviceId: string; readonly code?: string; readonly message?: string }

/** Takes receivers, so that their presses reach nobody else. */
export interface ClickerInput {
  devices(): readonly ClickerDevice[]
  /** With `request` the system is asked for it. */
  permission(request: boolean, device?: ClickerDevice | null): Promise<ClickerPermission>
  /** Also takes receivers of the same kind that are plugged in later. Fails when they can't be taken. */
  start(
    device: ClickerDevice,
    listener: (event: ClickerInputEvent) => void,
  ): { readonly active: boolean; readonly connectedCount: number }
  stop(): void
}

export type ClickerOwnerEvent =
  | { readonly type: 'status'; readonly status: ClickerStatus }
  | {
      readonly type: 'input'
      readonly deviceId: string
      readonly control: ClickerBinding
      readonly learning: boolean
      readonly assigned: ClickerAction | null
      readonly presses: number
      readonly blockedPresses: number
    }
  | { readonly type: 'error'; readonly code: string; readonly message: string }
