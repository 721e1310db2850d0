import { PICTURE_LIMITS, DEFAULT_PICTURE_SETTINGS, type PictureNumber } from '#contracts/material/picture-settings.ts'
import { element, setControlActive } from '../../toolkit/element.ts'
import { FIT_CHOICES } from '../fit-choices.ts'
import { pictureSettingsOf } from './material-records.ts'
import type { MaterialSection } from './settings-section.ts'

interface NumberRow {
  readonly label: string
  readonly unit?: string
  readonly presets?: readonly number[]
}

const ROWS: Readonly<Record<PictureNumber, NumberRow>> = {
  scale: { label: 'Масштаб', unit: '%', presets: [100, 125, 150, 200, 300, 400] },
  stretchX: { label: 'Растяжение X' },
  stretchY: { label: 'Растяжение Y' },
  offsetX: { label: 'Смещение X' },
  offsetY: { label: 'Смещение Y' },
  rotate: { label: 'Поворот', unit: '°', presets: [0, 90, 180, 270] },
  cropTop: { label: 'Обрезка сверху' },
  cropBottom: { label: 'Обрезка снизу' },
  cropLeft: { label: 'Обрезка слева' },
  cropRight: { label: 'Обрезка справа' },
}
const CROPS = ['cropTop', 'cropBottom', 'cropLeft', 'cropRight'] as const

const GROUPS = [
  ['offset', 'Смещение'],
  ['scale', 'Масштаб'],
  ['flip', 'Переворот'],
] as const

/** How the picture of a material lies in its frame. The panel hears these controls by their marks. */
export function createScreenSection(document: Document): MaterialSection & { readonly showGroup: (id: string) => void } {
  const presets: { readonly field: PictureNumber; readonly value: number; readonly button: HTMLElement }[] = []

  function numberLine(field: PictureNumber): HTMLElement {
    const { label } = ROWS[field]
    const isCrop = field.startsWith('crop')
    const [min, max] = PICTURE_LIMITS[field]
    const original = DEFAULT_PICTURE_SETTINGS[field]
    const id = `material-setting-${field}`
    const marks = { 'data-setting': field, min, max, step: 1 }
    const title = `${label}: вернуть ${original}`
    return element(
      document,
      'div',
      { class: 'setting-line' },
      element(document, 'label', { for: id }, label),
      element(document, 'input', { type: 'range', 'aria-label': label, ...marks }),
      element(
        document,
        'span',
        { class: isCrop ? 'number-with-unit' : null },
        element(document, 'input', { id, type: 'number', ...marks }),
        isCrop ? element(document, 'span', { 'aria-hidden': 'true' }, '%') : null,
      ),
      field === 'rotate'
        ? null
        : element(
            document,
            'button',
            { type: 'button', class: 'default-value', 'data-patch': `${field}:${original}`, title, 'aria-label': title },
            String(original),
          ),
    )
  }

  function presetLine(field: PictureNumber): HTMLElement {
    const { label, unit = '', presets: values = [] } = ROWS[field]
    const buttons = values.map((value) => {
      const button = element(
        document,
        'button',
        { type: 'button', class: 'segment', 'data-patch': `${field}:${value}` },
        `${value}${unit}`,
      )
      presets.push({ field, value, button })
      return button
    })
    const group = element(document, 'div', { class: 'preset-line fills-line', role: 'group', 'aria-label': label }, ...buttons)
    return element(document, 'div', { class: 'setting-line' }, element(document, 'span'), group)
  }

  const fit = element(
    document,
    'select',
    { 'data-setting': 'fit', 'aria-label': 'Режим показа' },
    ...FIT_CHOICES.map(([value, text]) => element(document, 'option', { value }, text)),
  )
  const lines: Readonly<Record<(typeof GROUPS)[number][0], readonly HTMLElement[]>> = {
    offset: [numberLine('offsetX'), numberLine('offsetY')],
    scale: [
      element(document, 'div', { class: 'setting-line' }, element(document, 'span', {}, 'Режим показа'), fit),
      numberLine('scale'),
      presetLine('scale'),
      numberLine('stretchX'),
      numberLine('stretchY'),
      element(
        document,
        'fieldset',
        {},
        element(document, 'legend', { class: 'field-note' }, 'Обрезка изображения'),
        ...CROPS.map(numberLine),
      ),
    ],
    flip: [numberLine('rotate'), presetLine('rotate')],
  }
  const groups = GROUPS.map(([id, title]) => ({
    id,
    button: element(document, 'button', { type: 'button', 'data-screen-settings-group': id }, title),
    group: element(document, 'div', { 'data-screen-settings-section': id, 'aria-label': title }, ...lines[id]),
  }))

  function showGroup(chosen: string): void {
    for (const { id, button, group } of groups) {
      setControlActive(button, id === chosen)
      group.hidden = id !== chosen
    }
  }
  showGroup('scale')

  return {
    page: [
      element(document, 'div', { class: 'segments', role: 'group' }, ...groups.map(({ button }) => button)),
      ...groups.map(({ group }) => group),
    ],
    showGroup,
    fill({ material }) {
      const settings = pictureSettingsOf(material)
      for (const { field, value, button } of presets) setControlActive(button, Number(settings[field]) === value)
    },
  }
}
