import { isVisualOverlay, OVERLAY_FITS, type OverlayDefinition, type OverlayKind } from '#contracts/overlay/overlay-definition.ts'

export type OverlayField = keyof OverlayDefinition

interface RangeControl {
  readonly type: 'range'
  readonly field: OverlayField
  readonly label: string
  readonly min: number
  readonly max: number
  readonly step: number
}

interface ChoiceControl {
  readonly type: 'choice'
  readonly field: OverlayField
  readonly label: string
  /** What is stored, and what it is called. */
  readonly options: readonly (readonly [value: string, label: string])[]
}

interface PlainControl {
  readonly type: 'line' | 'lines' | 'colour'
  readonly field: OverlayField
  readonly label: string
}

interface ButtonControl {
  readonly type: 'buttons'
  readonly label: string
  readonly buttons: readonly {
    readonly label: string
    readonly title?: string
    readonly field: OverlayField
    /** Sets this value; without one it turns the field on and off. */
    readonly value?: number
  }[]
}

interface ActionControl {
  readonly type: 'action'
  /** Chooses another file, or a live source. */
  readonly action: 'pick' | 'source'
  readonly label: string
}

interface Heading {
  readonly type: 'heading'
  readonly label: string
}

export type OverlayControl = RangeControl | ChoiceControl | PlainControl | ButtonControl | ActionControl | Heading

export const OVERLAY_SETTINGS_TABS = Object.freeze([
  ['offset', 'Смещение'],
  ['scale', 'Масштаб'],
  ['flip', 'Переворот'],
  ['effects', 'Эффекты'],
] as const)

export type OverlaySettingsTab = (typeof OVERLAY_SETTINGS_TABS)[number][0]

const range = (field: OverlayField, label: string, min: number, max: number, step = 1): RangeControl => ({
  type: 'range',
  field,
  label,
  min,
  max,
  step,
})

const choice = (field: OverlayField, label: string, options: ChoiceControl['options']): ChoiceControl => ({
  type: 'choice',
  field,
  label,
  options,
})

const OFFSET = [range('x', 'Положение X', 0, 100), range('y', 'Положение Y', 0, 100)]

const FIT_NAMES = { contain: 'Вписать', cover: 'Заполнить с обрезкой', fill: 'Растянуть' } as const

const PICTURE_SIZE = [
  range('scale', 'Масштаб, %', 0.1, 300, 0.1),
  range('width', 'Ширина слоя', 1, 100, 0.1),
  range('height', 'Высота слоя', 1, 100, 0.1),
  choice(
    'imageFit',
    'Заполнение',
    OVERLAY_FITS.map((fit) => [fit, FIT_NAMES[fit]]),
  ),
]

const TEXT_SIZE = [
  range('scale', 'Масштаб, %', 10, 300),
  range('width', 'Ширина слоя', 5, 100),
  range('height', 'Высота слоя', 5, 100),
]

const EDGES: readonly OverlayControl[] = [
  range('borderRadius', 'Скругление', 0, 50),
  { type: 'heading', label: 'Обрезка, %' },
  range('cropTop', 'Сверху', 0, 100),
  range('cropBottom', 'Снизу', 0, 100),
  range('cropLeft', 'Слева', 0, 100),
  range('cropRight', 'Справа', 0, 100),
]

const FLIP: readonly OverlayControl[] = [
  { type: 'heading', label: 'Поворот' },
  range('rotate', 'Угол, °', 0, 360),
  {
    type: 'buttons',
    label: '',
    buttons: [0, 90, 180, 270].map((value) => ({ label: `${value}°`, field: 'rotate', value })),
  },
  { type: 'heading', label: 'Зеркальное отражение' },
  {
    type: 'buttons',
    label: '',
    buttons: [
      { label: 'По горизонтали', title: 'Поменять левую и правую стороны местами', field: 'flipX' },
      { label: 'По вертикали', title: 'Поменять верхнюю и нижнюю стороны местами', field: 'flipY' },
    ],
  },
]

const EFFECTS: readonly OverlayControl[] = [
  choice('effect', 'Эффект', [
    ['none', 'Без эффекта'],
    ['fade', 'Проявление и затухание'],
    ['slide-horizontal', 'Движение слева направо'],
    ['slide-vertical', 'Движение снизу вверх'],
    ['float', 'Плавное покачивание'],
    ['wander', 'Хаотичное движение'],
  ]),
  choice('effectIteration', 'Повтор эффекта', [
    ['loop', 'Постоянно'],
    ['once', 'Один раз'],
  ]),
  choice('effectDirection', 'Направление', [
    ['normal', 'Прямое'],
    ['reverse', 'Обратное'],
    ['alternate', 'Туда и обратно'],
  ]),
  range('effectDuration', 'Длительность эффекта, сек.', 0.5, 30, 0.1),
  range('transitionDuration', 'Появление и скрытие, сек.', 0, 3, 0.1),
  range('opacity', 'Прозрачность', 0, 100),
]

const FONTS = ['Arial', 'Helvetica', 'Georgia', 'Times New Roman', 'Courier New']

const line = (field: OverlayField, label: string): PlainControl => ({ type: 'line', field, label })
const colour = (field: OverlayField, label: string): PlainControl => ({ type: 'colour', field, label })
const action = (name: ActionControl['action'], label = ''): ActionControl => ({ type: 'action', action: name, label })

const TEXT_BOX: readonly OverlayControl[] = [
  choice('textAlign', 'Выравнивание', [
    ['left', 'Слева'],
    ['center', 'По центру'],
    ['right', 'Справа'],
  ]),
  colour('background', 'Цвет фона'),
  range('backgroundOpacity', 'Фон, %', 0, 100),
]

const TEXT_LOOK: readonly OverlayControl[] = [
  choice('fontFamily', 'Шрифт', [['-apple-system', 'Системный'], ...FONTS.map((font) => [font, font] as const)]),
  colour('color', 'Цвет текста'),
  {
    type: 'buttons',
    label: '',
    buttons: [
      { label: 'Ж', title: 'Полужирный', field: 'fontWeight' },
      { label: 'К', title: 'Курсив', field: 'italic' },
      { label: 'Ч', title: 'Подчёркнутый', field: 'underline' },
    ],
  },
  range('fontSize', 'Размер текста', 12, 160),
  range('lineHeight', 'Высота строки', 70, 220),
]

const CLIP: readonly OverlayControl[] = [
  choice('loop', 'Повтор ролика', [
    ['false', 'Один раз'],
    ['true', 'Повторять'],
  ]),
  choice('exclusiveGroup', 'Совместное включение', [
    ['video-stoppers', 'Только один ролик'],
    ['', 'Независимо от других роликов'],
  ]),
]

const SOURCE = action('source')

const ALWAYS: Readonly<Record<OverlayKind, readonly OverlayControl[]>> = {
  text: [...TEXT_BOX, SOURCE, ...TEXT_LOOK],
  'lower-third': [...TEXT_BOX, SOURCE, ...TEXT_LOOK],
  image: [action('pick', 'Заменить изображение'), SOURCE],
  video: [action('pick', 'Заменить видео'), SOURCE, ...CLIP],
  capture: [SOURCE],
}

const TEXT: OverlayControl = { type: 'lines', field: 'text', label: 'Основной текст' }

/** What it says comes before how it looks: whoever adds a title is about to type a name. */
const WORDS: Readonly<Partial<Record<OverlayKind, readonly OverlayControl[]>>> = {
  text: [TEXT],
  'lower-third': [TEXT, line('subtitle', 'Подпись')],
}

/** What the editor offers for an overlay of this kind: first, on each tab, and always. */
export function overlayControls(kind: OverlayKind): {
  readonly words: readonly OverlayControl[]
  readonly tabs: Readonly<Record<OverlaySettingsTab, readonly OverlayControl[]>>
  readonly always: readonly OverlayControl[]
} {
  const isPicture = isVisualOverlay({ kind })
  return {
    words: WORDS[kind] ?? [],
    tabs: { offset: OFFSET, scale: [...(isPicture ? PICTURE_SIZE : TEXT_SIZE), ...EDGES], flip: FLIP, effects: EFFECTS },
    always: [line('name', 'Название'), ...ALWAYS[kind]],
  }
}
