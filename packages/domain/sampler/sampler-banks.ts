import { codedError, type CodedError } from '#contracts/core/coded-error.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import type { SamplerBank, SamplerSet, SamplerSlot } from '#contracts/sampler/sampler-set.ts'

/** Where a pad is, whether anything is on it or not. */
export interface Pad {
  readonly bankId: string
  readonly slotId: string
}

/** Tells the pad from those of every other bank, too. */
export const trackOf = ({ bankId, slotId }: Pad): string => `${bankId}:${slotId}`

export const emptySlot = (): CodedError => codedError('SAMPLER_SLOT_EMPTY', 'Пэд не назначен.')

export const padsOf = ({ id, slots }: SamplerBank): readonly Pad[] => Object.keys(slots).map((slotId) => ({ bankId: id, slotId }))

export function bankNamed({ banks }: SamplerSet, bankId: string): SamplerBank {
  const bank = banks.find(({ id }) => id === bankId)
  if (!bank) throw codedError('SAMPLER_BANK_NOT_FOUND', 'Банк не найден.')
  return bank
}

export const findSlot = (set: SamplerSet, { bankId, slotId }: Pad): SamplerSlot | undefined =>
  ownEntry(bankNamed(set, bankId).slots, slotId)

export function slotOf(set: SamplerSet, pad: Pad): SamplerSlot {
  const slot = findSlot(set, pad)
  if (!slot) throw emptySlot()
  return slot
}

export function withBank(set: SamplerSet, bankId: string, change: Partial<SamplerBank>): SamplerSet {
  const changed = bankNamed(set, bankId)
  return { ...set, banks: set.banks.map((bank) => (bank === changed ? { ...bank, ...change } : bank)) }
}

/** With nothing on the pad when no slot is given. */
export function withSlot(set: SamplerSet, { bankId, slotId }: Pad, slot: SamplerSlot | undefined): SamplerSet {
  const { [slotId]: _, ...others } = bankNamed(set, bankId).slots
  return withBank(set, bankId, { slots: slot ? { ...others, [slotId]: slot } : others })
}

/** The new bank is the one that the operator looks at from now on. */
export const withNewBank = (set: SamplerSet, bank: SamplerBank): SamplerSet => ({
  ...set,
  banks: [...set.banks, bank],
  activeBankId: bank.id,
})

export function withBanksInOrder(set: SamplerSet, bankIds: readonly string[]): SamplerSet {
  const banks = bankIds.flatMap((id) => set.banks.find((bank) => bank.id === id) ?? [])
  if (new Set(banks).size !== set.banks.length || bankIds.length !== set.banks.length)
    throw codedError('SAMPLER_BANK_ORDER_INVALID', 'Состав банков не совпадает.')
  return { ...set, banks }
}
