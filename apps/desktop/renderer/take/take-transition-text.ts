import type { TakeTransition } from '#contracts/scene/take-transition.ts'

export const TAKE_TRANSITION_LABELS: Readonly<Record<TakeTransition['type'], string>> = Object.freeze({
  cut: 'Без перехода',
  dissolve: 'Растворение',
  'fade-black': 'С затемнения',
  'wipe-left': 'Сдвиг влево',
  'wipe-right': 'Сдвиг вправо',
  'wipe-up': 'Сдвиг вверх',
  'wipe-down': 'Сдвиг вниз',
  iris: 'Диафрагма',
  blinds: 'Жалюзи',
  zoom: 'Масштабирование',
})

export const formatTakeTransitionDuration = (milliseconds: number): string =>
  `${String(milliseconds / 1000).replace('.', ',')} сек.`
