import type { PresentationFitMode } from '#contracts/presentation/presentation-surface.ts'

/** How a picture may fill its frame, as the operator reads it. */
export const FIT_CHOICES = Object.freeze([
  ['contain', 'Вписать'],
  ['cover', 'Заполнить'],
  ['stretch', 'Растянуть'],
] as const satisfies readonly (readonly [PresentationFitMode, string])[])
