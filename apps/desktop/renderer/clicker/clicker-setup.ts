/*
 * Keeps the chosen clicker device, its on/off switch and its button bindings in web storage.
 * Loading never fails on absent or malformed data: each part falls back to a default by itself.
 * Saving writes a full versioned record and a second one with the bindings alone, which loading
 * consults when the full record is unusable.
 */
import type { ClickerAction, ClickerBinding } from '#contracts/clicker/clicker-binding.ts'
import type { ClickerDevice } from '#contracts/clicker/clicker-device.ts'
import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'

export type PageBindings = Readonly<Record<ClickerAction, Partial<ClickerBinding>>>

export interface ClickerSetup {
  readonly device: ClickerDevice | null
  readonly enabled: boolean
  readonly bindings: PageBindings
}

const KEY = 'lyr2.clicker.device.v2'
/** Earlier versions kept nothing but the buttons. */
const BINDINGS_KEY = 'lyr2.clicker.bindings.v1'
const DEFAULTS: PageBindings = { next: { code: 'PageDown' }, previous: { code: 'PageUp' } }

function read(storage: Storage, key: string): unknown {
  try {
    // An absent key is parsed as "null", so absent and broken records both come out as null.
    return JSON.parse(storage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

function bindingsOf(value: unknown): PageBindings | undefined {
  // Both actions need a filled code; one missing code rejects the pair.
  const has = (action: ClickerAction) => isFilledText(ownField(ownField(value, action), 'code'))
  return has('next') && has('previous') ? (value as PageBindings) : undefined
}

export function loadClickerSetup(storage: Storage): ClickerSetup {
  const saved = read(storage, KEY)
  if (ownField(saved, 'version') !== 2)
    return { device: null, enabled: true, bindings: bindingsOf(read(storage, BINDINGS_KEY)) ?? DEFAULTS }
  const device = ownField(saved, 'device')
  return {
    device: isRecord(device) ? (device as unknown as ClickerDevice) : null,
    enabled: ownField(saved, 'enabled') !== false,
    bindings: bindingsOf(ownField(saved, 'bindings')) ?? DEFAULTS,
  }
}

export function saveClickerSetup(storage: Storage, { device, enabled, bindings }: ClickerSetup): void {
  storage.setItem(KEY, JSON.stringify({ version: 2, device, enabled, bindings }))
  storage.setItem(BINDINGS_KEY, JSON.stringify(bindings))
}
