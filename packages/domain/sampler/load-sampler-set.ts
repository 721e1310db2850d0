import { isFilledText, isOneOf, isRecord, ownField } from '#contracts/core/shape.ts'
import {
  DEFAULT_PAD_COLOR,
  SAMPLER_MODES,
  type SamplerBank,
  type SamplerSet,
  type SamplerSlot,
} from '#contracts/sampler/sampler-set.ts'
import { padColor } from './pad-slots.ts'

const seconds = (value: unknown) => (typeof value === 'number' && value > 0 && value < Infinity ? value : 0)

function slotFrom(id: string, stored: unknown): SamplerSlot | undefined {
  const location = ownField(stored, 'location')
  if (!isRecord(stored) || !isFilledText(location)) return undefined
  const { name, status, color, start, end, duration } = stored
  return {
    id,
    name: typeof name === 'string' ? name : '',
    location,
    status: status === 'missing' ? 'missing' : 'ready',
    color: padColor(color) ?? DEFAULT_PAD_COLOR,
    start: seconds(start),
    end: seconds(end),
    duration: seconds(duration),
  }
}

function bankFrom(stored: unknown, index: number): SamplerBank {
  const [id, name, slots] = ['id', 'name', 'slots'].map((field) => ownField(stored, field))
  const entries = Object.entries(isRecord(slots) ? slots : {}).flatMap(([key, slot]) => {
    const usable = slotFrom(key, slot)
    return usable ? [[key, usable] as const] : []
  })
  return {
    id: isFilledText(id) ? id : `bank-${index + 1}`,
    name: isFilledText(name) ? name : `Банк ${index + 1}`,
    slots: Object.fromEntries(entries),
  }
}

/** Takes over what can be used of a stored set. */
export function loadSamplerSet(stored: unknown, slotCount: number): SamplerSet {
  const storedBanks = ownField(stored, 'banks')
  const list: readonly unknown[] = Array.isArray(storedBanks) && storedBanks.length > 0 ? storedBanks : [{}]
  const all = list.map(bankFrom)
  const banks = all.filter(({ id }, index) => all.findIndex((bank) => bank.id === id) === index)
  const [activeBankId, mode, volume] = ['activeBankId', 'mode', 'volume'].map((field) => ownField(stored, field))
  return {
    revision: 0,
    activeBankId: banks.find(({ id }) => id === activeBankId)?.id ?? banks[0]?.id ?? '',
    mode: isOneOf(SAMPLER_MODES)(mode) ? mode : 'toggle',
    volume: typeof volume === 'number' && Number.isFinite(volume) ? Math.min(100, Math.max(0, volume)) : 100,
    slotCount,
    banks,
  }
}
