import { accept, areDistinct, isNumberFrom, isRecord, isText, optional, ownField, shape } from '../core/shape.ts'
import { isIdentifier, isList, refuse } from './identified-list.ts'

const damagedBank = refuse('Банк сэмплера повреждён.')
const readBank = shape({
  id: accept(isIdentifier, damagedBank),
  name: accept(isText, damagedBank),
  slots: accept(isRecord, damagedBank),
})

const readVolume = optional(accept(isNumberFrom(0, 100), refuse('Некорректная громкость сэмплера.')))

/** A pad is named by its MIDI note. */
const isPadKey = (key: string) => /^\d+$/.test(key) && Number(key) <= 127

/** Gives back the very set of banks it was given, when the sampler can restore it. */
export function validateSamplerSet<Set>(set: Set): Set {
  const banks = ownField(set, 'banks')
  const isSet = isRecord(set) && isList(banks) && banks.length >= 1 && banks.length <= 1024
  if (!isSet || !areDistinct(banks.map((bank) => ownField(bank, 'id')))) throw new Error('Набор сэмплера повреждён.')
  for (const bank of banks) {
    for (const [key, pad] of Object.entries(readBank(bank).slots))
      if (!isPadKey(key) || !isIdentifier(ownField(pad, 'location'))) throw new Error('Назначение пэда повреждено.')
  }
  readVolume(ownField(set, 'volume'))
  return set
}
