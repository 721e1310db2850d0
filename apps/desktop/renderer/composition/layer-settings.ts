import {
  COMPOSITION_LAYER_GAIN_DB,
  COMPOSITION_WINDOW_SCALE,
  type CompositionLayout,
} from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { layerGainDb, type EditableLayer, type LayerChange } from '#domain/composition/layer-edits.ts'
import {
  COMPOSITION_WINDOW_FORMATS,
  hasCompositionWindowFormat,
  type CompositionWindowFormat,
} from '#domain/composition/layer-geometry.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { element, setControlActive, setControlTitle, type ElementAttributes } from '../toolkit/element.ts'
import { hasLayerSound } from './composition-draft.ts'

/** What a layer can show. */
export interface MaterialChoice {
  readonly value: string
  readonly name: string
}

export interface LayerSettingsActions {
  readonly changeLayer: (layerId: string, change: LayerChange) => void
  readonly chooseMaterial: (layerId: string, value: string) => void
  readonly chooseFormat: (layerId: string, format: CompositionWindowFormat) => void
  readonly copySettings: (layerId: string) => void
  readonly pasteSettings: (layerId: string, withGain: boolean) => void
  readonly removeLayer: (layerId: string) => void
  readonly collapse: (layerId: string) => void
}

export interface ShownSettings {
  readonly layer: EditableLayer
  readonly material: Material | undefined
  readonly materials: readonly MaterialChoice[]
  /** Cameras, screens and windows that are connected but no materials yet. */
  readonly sources: readonly MaterialChoice[]
  readonly isBusy: boolean
  /** Nothing may be chosen while a source joins the materials or a composition is being removed. */
  readonly isLocked: boolean
  readonly clipboard: 'empty' | 'without gain' | 'with gain'
}

type Side = keyof CompositionLayout['crop']
type Value = Exclude<keyof CompositionLayout, 'crop'>

interface Field {
  readonly name: Value | Side
  readonly label: string
  /** What a screen reader says, where the caption above is needed to understand the label. */
  readonly spoken?: string
  readonly min: number
  readonly max: number
}

const place = (name: Value, label: string, min: number): Field => ({
  name,
  label,
  spoken: `Положение и размер · ${label}, %`,
  min,
  max: 100,
})
const crop = (name: Side, label: string): Field => ({ name, label, spoken: `Обрезка · ${label}, %`, min: 0, max: 99.9 })
const pan = (name: Value, label: string): Field => ({ name, label, spoken: `Сдвиг кадра · ${label}, %`, min: -100, max: 100 })

const POSITION = [place('x', 'Слева', 0), place('y', 'Сверху', 0)]
const SIZE = [place('width', 'Ширина', 1), place('height', 'Высота', 1)]
const ROTATION: Field = { name: 'rotationDeg', label: 'Поворот, °', min: -180, max: 180 }
const CROP = [crop('top', 'Сверху'), crop('right', 'Справа'), crop('bottom', 'Снизу'), crop('left', 'Слева')]
const PAN = [pan('panX', 'По горизонтали'), pan('panY', 'По вертикали')]

const scaleOf = (isWindow: boolean): Field => ({
  name: 'scale',
  label: 'Масштаб кадра, %',
  spoken: isWindow ? 'Масштаб кадра в слое, %' : 'Масштаб кадра, %',
  min: COMPOSITION_WINDOW_SCALE.min,
  max: COMPOSITION_WINDOW_SCALE.max,
})

const isSide = (name: Field['name']): name is Side => Object.hasOwn({ top: 0, right: 0, bottom: 0, left: 0 }, name)
const valueOf = (layout: CompositionLayout, name: Field['name']): number => (isSide(name) ? layout.crop[name] : layout[name]) ?? 0

function gainText(gainDb: number): string {
  if (gainDb <= COMPOSITION_LAYER_GAIN_DB.min) return '−∞ дБ'
  return `${gainDb > 0 ? '+' : ''}${gainDb} дБ`
}

/** All that can be set on one layer. It lives as long as the layer, so that a number half typed is never lost. */
export function createLayerSettings(
  document: Document,
  { id, role }: Pick<EditableLayer, 'id' | 'role'>,
  actions: LayerSettingsActions,
) {
  const isWindow = role === 'window'
  let shown: ShownSettings | undefined
  let choices = ''

  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    attributes: ElementAttributes = {},
    ...children: (Node | string | null)[]
  ) => element(document, tag, attributes, ...children)

  function button(label: string, act: () => void, attributes: ElementAttributes = {}): HTMLButtonElement {
    const created = make('button', { type: 'button', ...attributes }, label)
    created.addEventListener('click', act)
    return created
  }

  /* ------------------------------------------------------------ numbers */

  /** Each field with the value it last showed: what is being typed is written over only when the value itself has moved. */
  const fields = new Map<Field['name'], { readonly input: HTMLInputElement; value: number | undefined }>()

  function changeField(name: Field['name'], input: HTMLInputElement): void {
    const field = fields.get(name)
    input.setAttribute('aria-invalid', String(!input.validity.valid))
    if (!field || !shown || !input.validity.valid) return
    field.value = input.valueAsNumber
    const layout = isSide(name) ? { crop: { ...shown.layer.layout.crop, [name]: field.value } } : { [name]: field.value }
    actions.changeLayer(id, { layout })
  }

  function numberField({ name, label, spoken = label, min, max }: Field): HTMLElement {
    const attributes = { type: 'number', step: 'any', required: true, min, max, 'aria-label': spoken }
    const input = make('input', attributes)
    fields.set(name, { input, value: undefined })
    input.addEventListener('input', () => changeField(name, input))
    return make('label', { class: 'number-cell' }, make('span', {}, label), input)
  }

  function paintFields({ layout }: EditableLayer): void {
    for (const [name, field] of fields) {
      const value = valueOf(layout, name)
      if (value === field.value) continue
      field.value = value
      field.input.value = String(value)
      field.input.removeAttribute('aria-invalid')
    }
  }

  const caption = (text: string) => make('p', { class: 'field-label' }, text)
  const numbers = (all: readonly Field[]) => make('div', { class: 'number-grid' }, ...all.map(numberField))

  /* ------------------------------------------------------------ material and sound */

  const material = make('select', { 'aria-label': 'Материал слоя', class: 'fills-line' })
  material.addEventListener('change', () => actions.chooseMaterial(id, material.value))

  const loop = make('input', { type: 'checkbox', role: 'switch' })
  loop.addEventListener('change', () => actions.changeLayer(id, { loop: loop.checked }))
  const loopLine = make('label', { class: 'setting-line' }, make('span', {}, 'Зациклить материал'), loop)

  const { min, max } = COMPOSITION_LAYER_GAIN_DB
  const gain = make('input', { type: 'range', min, max, step: 0.5, 'aria-label': 'Громкость слоя' })
  const gainValue = make('output')
  gain.addEventListener('input', () => actions.changeLayer(id, { gainDb: gain.valueAsNumber }))
  const gainLine = make('label', { class: 'setting-line' }, make('span', {}, 'Громкость слоя'), gain, gainValue)

  const option = ({ value, name }: MaterialChoice) =>
    make('option', { value, translate: name && !isStudioMadeName(name) ? 'no' : null }, name || 'Источник')

  function paintMaterial({ layer, materials, sources, isLocked }: ShownSettings): void {
    const { materialId } = layer
    const isMissing = materialId !== null && !materials.some(({ value }) => value === materialId)
    const wanted = JSON.stringify([materials, sources, isMissing && materialId])
    if (wanted !== choices) {
      choices = wanted
      const missing = isMissing ? [make('option', { value: materialId, disabled: true }, 'Материал недоступен')] : []
      const connected = sources.length > 0 ? [make('optgroup', { label: 'Подключённые источники' }, ...sources.map(option))] : []
      const none = make('option', { value: '' }, isWindow ? 'Выберите материал' : 'Убрать слой')
      material.replaceChildren(none, ...materials.map(option), ...missing, ...connected)
    }
    material.value = materialId ?? ''
    material.disabled = isLocked
  }

  function paintSound({ layer, material: present, isBusy }: ShownSettings): void {
    const gainDb = layerGainDb(layer, present?.kind ?? '')
    gainLine.hidden = !hasLayerSound(present)
    gain.value = String(gainDb)
    gainValue.textContent = gainText(gainDb)
    gain.setAttribute('aria-valuetext', gainText(gainDb))
    loopLine.hidden = present?.kind !== 'video' && present?.kind !== 'audio'
    loop.checked = layer.loop ?? present?.settings['loop'] === true
    loop.disabled = isBusy
  }

  /* ------------------------------------------------------------ settings as a whole */

  const copy = button('Скопировать настройки слоя', () => actions.copySettings(id))
  const withGain = make('input', { type: 'checkbox' })
  const withGainLine = make('label', { class: 'tick-line' }, withGain, make('span', {}, 'Вставить с громкостью'))
  const paste = button('Вставить настройки слоя', () => {
    const isWithGain = withGain.checked && !withGainLine.hidden
    withGain.checked = false
    actions.pasteSettings(id, isWithGain)
  })

  function paintClipboard({ clipboard, material: present, isBusy }: ShownSettings): void {
    copy.disabled = isBusy
    paste.disabled = isBusy || clipboard === 'empty'
    withGainLine.hidden = clipboard !== 'with gain' || !hasLayerSound(present)
    withGain.disabled = isBusy
  }

  const formats = Object.entries(COMPOSITION_WINDOW_FORMATS).map(([key, { label }]) => {
    const format = key as CompositionWindowFormat
    return { format, control: button(label, () => actions.chooseFormat(id, format)) }
  })

  const remove = button('×', () => actions.removeLayer(id), { class: 'icon-button' })
  setControlTitle(remove, 'Удалить слой')
  const root = make(
    'div',
    { id: `composition-layer-${id}`, class: 'layer-settings', role: 'group', 'aria-label': 'Слой', hidden: true },
    make(
      'div',
      { class: 'layer-material' },
      isWindow ? null : make('span', { class: 'field-label' }, 'Материал слоя'),
      material,
      isWindow ? remove : null,
    ),
    loopLine,
    gainLine,
    make('div', { class: 'preset-line' }, copy, paste, withGainLine),
    caption('Положение, %'),
    numbers(POSITION),
    make(
      'div',
      { class: 'preset-line', role: 'group', 'aria-label': 'Размер и пропорции слоя' },
      ...formats.map(({ control }) => control),
    ),
    caption('Размер слоя, %'),
    numbers([...SIZE, scaleOf(isWindow), ROTATION]),
    caption('Обрезка, %'),
    numbers(CROP),
    caption('Положение кадра внутри слоя, %'),
    numbers(PAN),
    button('Свернуть', () => actions.collapse(id), { class: 'flat-button' }),
  )

  return {
    root,
    paint(next: ShownSettings): void {
      shown = next
      paintMaterial(next)
      paintSound(next)
      paintClipboard(next)
      this.place(next.layer)
    },
    /** Only what a drag on the diagram changes. */
    place(layer: EditableLayer): void {
      if (shown) shown = { ...shown, layer }
      paintFields(layer)
      for (const { format, control } of formats) setControlActive(control, hasCompositionWindowFormat(layer.layout, format))
    },
    focusMaterial(): void {
      material.scrollIntoView({ block: 'center' })
      material.focus({ preventScroll: true })
    },
    forgetWithGain: () => (withGain.checked = false),
    /** The first number that can't be stored as it stands. Settings that were never opened hold none at all. */
    invalidField: () => (shown ? [...fields.values()].find(({ input }) => !input.validity.valid)?.input : undefined),
  }
}

export type LayerSettings = ReturnType<typeof createLayerSettings>
