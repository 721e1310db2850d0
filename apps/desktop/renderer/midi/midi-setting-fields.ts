/** The settings of a material that a controller may drive, each with its name in the list of targets. */
export const MIDI_MATERIAL_FIELDS = Object.freeze([
  ['scale', 'Масштаб'],
  ['stretchX', 'Растяжение по горизонтали'],
  ['stretchY', 'Растяжение по вертикали'],
  ['offsetX', 'Смещение по горизонтали'],
  ['offsetY', 'Смещение по вертикали'],
  ['rotate', 'Поворот'],
  ['cropTop', 'Обрезка сверху'],
  ['cropRight', 'Обрезка справа'],
  ['cropBottom', 'Обрезка снизу'],
  ['cropLeft', 'Обрезка слева'],
] as const)

/** The same for the overlay that is open in the editor. */
export const MIDI_OVERLAY_FIELDS = Object.freeze([
  ['x', 'Положение по горизонтали'],
  ['y', 'Положение по вертикали'],
  ['scale', 'Масштаб'],
  ['width', 'Ширина'],
  ['height', 'Высота'],
  ['opacity', 'Прозрачность'],
  ['fontSize', 'Размер текста'],
  ['lineHeight', 'Высота строки'],
  ['backgroundOpacity', 'Прозрачность фона'],
  ['borderRadius', 'Скругление'],
  ['effectDuration', 'Длительность эффекта'],
  ['transitionDuration', 'Появление и скрытие'],
] as const)
