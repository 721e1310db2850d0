import type { MidiSignal } from '#contracts/midi/midi-device.ts'
import { controlSignature, type MidiMapping, type MidiPadLayout } from '#contracts/midi/midi-mapping.ts'

export interface PadSampler {
  getSettingsSnapshot(): { readonly mode: string; readonly activeBankId: string }
  triggerPad(slotId: string, bankId: string): Promise<unknown>
  stopPad(slotId: string, bankId: string): Promise<unknown>
}

export interface MidiPadGateOptions {
  readonly sampler: PadSampler
  readonly getLayout: (deviceIdentity: string) => MidiPadLayout
}

interface HeldPad {
  readonly slotId: string
  readonly bankId: string
  readonly started: Promise<unknown>
}

const PAD_ACTIONS: readonly string[] = ['sampler.trigger', 'sampler.release', 'sampler.page-pad']

/** The pad behind a place on the active page, as the sampler numbers them. */
export const pagePad = ({ activePage, pageSize }: MidiPadLayout, physicalIndex: unknown): number =>
  activePage * pageSize + Number(physicalIndex) + 1

/** Plays the sampler from the keys of controllers. A pad that is held plays exactly as long as its key is down. */
export function createMidiPadGate({ sampler, getLayout }: MidiPadGateOptions) {
  const held = new Map<string, HeldPad>()
  let disposed = false

  const keyOf = (identity: string, control: MidiSignal) => `${identity}:${controlSignature(control)}`

  function letGo(key: string): Promise<unknown> | null {
    const pad = held.get(key)
    if (!pad) return null
    held.delete(key)
    const { slotId, bankId, started } = pad
    // A pad that is still starting must not outlive its key, unless that is down again by then.
    return started.then(() => {
      const again = held.get(key)
      return again?.slotId === slotId && again.bankId === bankId ? undefined : sampler.stopPad(slotId, bankId)
    })
  }

  async function letGoAll(prefix: string): Promise<void> {
    const keys = [...held.keys()].filter((key) => key.startsWith(prefix))
    await Promise.allSettled(keys.map(async (key) => letGo(key)))
  }

  async function hold(key: string, slotId: string, bankId: string): Promise<void> {
    if (held.has(key)) return
    const pad = { slotId, bankId, started: Promise.resolve().then(() => sampler.triggerPad(slotId, bankId)) }
    held.set(key, pad)
    try {
      await pad.started
    } catch (error) {
      if (held.get(key) === pad) held.delete(key)
      throw error
    }
  }

  const canHandle = ({ action }: Pick<MidiMapping, 'action'>): boolean => PAD_ACTIONS.includes(action)

  return Object.freeze({
    canHandle,
    async handle(identity: string, mapping: Pick<MidiMapping, 'action' | 'payload'>, control: MidiSignal): Promise<boolean> {
      if (disposed || !canHandle(mapping)) return false
      const key = keyOf(identity, control)
      if (!control.active) {
        await letGo(key)
        return true
      }
      const { action, payload } = mapping
      const { mode, activeBankId } = sampler.getSettingsSnapshot()
      const layout = getLayout(identity)
      const isPagePad = action === 'sampler.page-pad'
      const slot = isPagePad ? pagePad(layout, payload['physicalIndex']) : payload['slotId']
      if (isPagePad && Number(slot) > layout.logicalSlots) return true
      if (mode === 'hold' || action === 'sampler.release') await hold(key, String(slot), activeBankId)
      else await sampler.triggerPad(String(slot), activeBankId)
      return true
    },
    /** Null when the key holds no pad. */
    releaseControl: (identity: string, control: MidiSignal): Promise<unknown> | null => letGo(keyOf(identity, control)),
    releaseDevice: (identity: string): Promise<void> => letGoAll(`${identity}:`),
    async dispose(): Promise<void> {
      disposed = true
      await letGoAll('')
    },
  })
}
