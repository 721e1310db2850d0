import type { ClickerAction } from '#contracts/clicker/clicker-binding.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { ClickerDeviceOwner } from './clicker-device-owner.ts'

/** What the program shows, as far as a step of the clicker depends on it. */
export interface ClickerContext {
  readonly kind: 'studio' | 'browser'
  readonly browserSlot: number
}

export interface ClickerRequestsOptions {
  readonly owner: ClickerDeviceOwner
  /** False when the page in that slot can't be reached. */
  readonly stepBrowser?: (slot: number, direction: 1 | -1) => boolean
  /** False when the operator's page is gone. */
  readonly stepStudio: (direction: ClickerAction) => boolean
  /** Another program's slides have the focus. */
  readonly isPowerPointInFront?: () => boolean
}

/** Leads the clicker's steps to what is on the program, and answers the page that sets the clicker up. */
export function createClickerRequests(options: ClickerRequestsOptions) {
  const { owner, stepBrowser = () => false, stepStudio, isPowerPointInFront = () => false } = options
  let context: ClickerContext = { kind: 'studio', browserSlot: 0 }

  function apply(configuration: object) {
    const ok = { ok: true } as const
    try {
      return { next: ok, previous: ok, status: owner.configure(configuration) }
    } catch (error) {
      return { next: { ok: false, error: errorMessage(error) }, previous: ok, status: owner.snapshot() }
    }
  }

  return Object.freeze({
    async configure(request: unknown): Promise<object> {
      const type = ownField(request, 'type')
      if (type === 'devices' || type === 'status')
        return { devices: owner.devices(), permission: await owner.permission(false), status: owner.snapshot() }
      if (type === 'permission') {
        const permission = await owner.permission(ownField(request, 'request') === true)
        return { permission, status: owner.snapshot() }
      }
      if (type === 'configure' && isRecord(request)) return apply(request)
      // Bindings alone: none at all begins learning.
      const { device, enabled, bindings } = owner.snapshot()
      const given = isRecord(request) && Object.keys(request).length > 0 ? request : undefined
      return apply({ device, enabled, bindings: given ?? bindings, learning: given === undefined })
    },
    setContext(next: unknown): ClickerContext {
      const isBrowser = ownField(next, 'kind') === 'browser'
      context = isBrowser
        ? { kind: 'browser', browserSlot: Number(ownField(next, 'browserSlot')) || 0 }
        : { kind: 'studio', browserSlot: 0 }
      return context
    },
    step(direction: ClickerAction): boolean {
      if (isPowerPointInFront() && !owner.snapshot().powerpointOwned) return false
      if (context.kind === 'browser' && stepBrowser(context.browserSlot, direction === 'next' ? 1 : -1)) return true
      return stepStudio(direction)
    },
  })
}
