import { element, setControlActive } from '../toolkit/element.ts'
import type { OutputSettingsBlock } from './output-settings-block.ts'
import { PLAIN_GEOMETRY, type OutputGeometryField, type OutputSettings } from './output-settings.ts'

interface Field {
  readonly label: string
  readonly min: number
  readonly max: number
  readonly unit: string
  readonly presets?: readonly number[]
}

const SIZE = { min: 1, max: 500, unit: '%' } as const
const SHIFT = { min: -1200, max: 1200, unit: '%' } as const
const FIELDS: Readonly<Record<OutputGeometryField, Field>> = {
  scale: { label: 'Масштаб', ...SIZE, presets: [100, 125, 150, 200, 300, 400] },
  stretchX: { label: 'Растяжение по горизонтали', ...SIZE },
  stretchY: { label: 'Растяжение по вертикали', ...SIZE },
  offsetX: { label: 'Смещение по горизонтали', ...SHIFT },
  offsetY: { label: 'Смещение по вертикали', ...SHIFT },
  rotate: { label: 'Поворот', min: 0, max: 360, unit: '°', presets: [0, 90, 180, 270] },
}

/** A drag leaves fractions that nobody wants to read. */
const valueText = (value: number) => String(Math.round(value * 100) / 100)

/** Size, place and turn of the picture: each by slider, by number, and back to where it was at first. */
export function createOutputGeometryBlock(
  document: Document,
  patch: (change: Partial<OutputSettings>) => void,
): OutputSettingsBlock {
  const root = element(document, 'div', { class: 'output-geometry' })
  const rows = Object.entries(FIELDS).map(([name, field]) => createRow(name as OutputGeometryField, field))
  root.append(...rows.flatMap(({ elements }) => elements))

  function createRow(name: OutputGeometryField, { label, min, max, unit, presets = [] }: Field) {
    const change = (value: number) => patch({ [name]: value })
    const marks = { 'data-output-setting': name, min, max, step: 1 }
    const range = element(document, 'input', { type: 'range', 'aria-label': label, ...marks })
    const entry = element(document, 'input', { type: 'number', 'aria-label': label, ...marks })
    const original = PLAIN_GEOMETRY[name]
    const mark = (value: number) => ({ type: 'button', 'data-output-patch': `${name}:${value}` })
    const title = `${label}: вернуть ${original}`
    const reset = element(
      document,
      'button',
      { ...mark(original), class: 'default-value', title, 'aria-label': title },
      String(original),
    )
    const buttons = presets.map((value) => ({
      value,
      button: element(document, 'button', { ...mark(value), class: 'segment' }, `${value}${unit}`),
    }))
    for (const { value, button } of [{ value: original, button: reset }, ...buttons])
      button.addEventListener('click', () => change(value))

    let shown = ''
    for (const input of [range, entry]) {
      // Emptied to type another number: the audience must not see the picture shrink to nothing.
      const read = () => {
        if (input.value !== '') change(Number(input.value))
      }
      input.addEventListener('input', read)
      input.addEventListener('change', () => {
        if (input.value !== shown) read()
        write(entry)
      })
    }
    function write(input: HTMLInputElement): void {
      if (input.value !== shown) input.value = shown
    }

    const line = element(document, 'div', { class: 'setting-line' }, element(document, 'span', {}, label), range, entry, reset)
    const choices =
      buttons.length > 0 &&
      element(
        document,
        'div',
        { class: 'setting-line' },
        element(document, 'span'),
        element(
          document,
          'div',
          { class: 'preset-line fills-line', role: 'group', 'aria-label': label },
          ...buttons.map(({ button }) => button),
        ),
      )
    return {
      elements: choices ? [line, choices] : [line],
      show(settings: OutputSettings): void {
        shown = valueText(settings[name])
        write(range)
        // Who types a number is not interrupted.
        if (document.activeElement !== entry) write(entry)
        for (const { value, button } of buttons) setControlActive(button, value === settings[name])
      },
    }
  }

  return {
    root,
    show({ settings }) {
      for (const { show } of rows) show(settings)
    },
  }
}
