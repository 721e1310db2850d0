import { isVisualOverlay } from '#contracts/overlay/overlay-definition.ts'
import { overlayFrameScale } from '#contracts/overlay/overlay-frame-scale.ts'
import { isStudioMadeOverlayName } from '../../localization/studio-made-name.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import {
  overlayControls,
  OVERLAY_SETTINGS_TABS,
  type OverlayControl,
  type OverlayField,
  type OverlaySettingsTab,
} from './overlay-controls.ts'
import type { OverlayEditorSlot } from './overlay-editor-model.ts'
import { createOverlayStage } from './overlay-stage.ts'

/** What a click on the editor's panel asks for, by the mark of the button. */
export type OverlayEditorAction =
  'full-frame' | 'lock' | 'duplicate' | 'remove' | 'pick' | 'source' | 'show' | 'hide' | 'restart' | 'toggle'

export interface OverlayEditorViewOptions {
  readonly document: Document
  readonly panel: HTMLElement
  /** First part of the ids of the studio's own commands. */
  readonly commandNamespace: string
  /** Whether live sources can be chosen. */
  readonly hasSources: boolean
}

type Input = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

const oneDecimal = (value: number): string => String(Math.round(value * 10) / 10)
const TYPED = 'input[type="text"], input[type="number"], textarea'

/** How a control shows the value of its field. */
function controlText(overlay: OverlayEditorSlot, field: OverlayField): string {
  const isPicture = isVisualOverlay(overlay)
  if (field === 'scale' && isPicture) return oneDecimal(overlayFrameScale(overlay))
  if (field === 'width' || field === 'height') return oneDecimal(overlay[field])
  if (field === 'exclusiveGroup') return overlay.exclusiveGroup === '' ? '' : 'video-stoppers'
  // Stands for words that were taken away; new ones shall not begin with it.
  if (field === 'text' && overlay.text === ' ') return ''
  return String(overlay[field])
}

function isOn(overlay: OverlayEditorSlot, field: OverlayField, value: string | undefined): boolean {
  if (value !== undefined) return overlay[field] === Number(value)
  return overlay[field] === true || overlay[field] === 'bold'
}

/** The panel of the chosen slot: its stage at the left, its settings at the right. */
export function createOverlayEditorView({ document, panel, commandNamespace, hasSources }: OverlayEditorViewOptions) {
  const stage = createOverlayStage(document)
  let built = ''
  let tab: OverlaySettingsTab = 'scale'

  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    attributes: Parameters<typeof element>[2] = {},
    ...children: (Node | string | null)[]
  ) => element(document, tag, attributes, ...children)

  const button = (action: OverlayEditorAction, label: string, attributes: Parameters<typeof element>[2] = {}) =>
    make('button', { type: 'button', 'data-overlay-action': action, ...attributes }, label)

  /* ------------------------------------------------------------ building */

  function buildControl(control: OverlayControl): Node {
    const { label } = control
    const row = (...children: Node[]) => make('label', { class: 'setting-line' }, make('span', {}, label), ...children)
    switch (control.type) {
      case 'heading':
        return make('h4', { class: 'field-label overlay-heading' }, label)
      case 'range': {
        const { field, min, max, step } = control
        const range = { 'data-overlay-field': field, 'data-wheel-native': 'local', min, max, step, 'aria-label': label }
        return row(make('input', { type: 'range', ...range }), make('input', { type: 'number', ...range }))
      }
      case 'choice': {
        const options = control.options.map(([value, text]) => make('option', { value }, text))
        return row(make('select', { 'data-overlay-field': control.field }, ...options))
      }
      case 'line':
        return row(make('input', { type: 'text', 'data-overlay-field': control.field }))
      case 'colour':
        return row(make('input', { type: 'color', 'data-overlay-field': control.field }))
      case 'lines': {
        const about = `${label}, до 50 строк`
        return row(make('textarea', { rows: 5, 'data-overlay-field': control.field, 'aria-label': about, class: 'fills-line' }))
      }
      case 'buttons': {
        const buttons = control.buttons.map(({ label: text, title, field, value }) => {
          const marks = { 'data-overlay-field': field, 'data-overlay-value': value, title }
          return make('button', { type: 'button', ...marks }, text)
        })
        return make(
          'div',
          { class: 'setting-line' },
          make('span', {}, label),
          make('div', { class: 'fills-line preset-line' }, ...buttons),
        )
      }
      case 'action': {
        const mark = control.action === 'pick' && { 'data-overlay-image-pick': true }
        const choose = button(control.action, label, { class: 'fills-line', ...mark })
        return make('div', { class: 'setting-line' }, make('span'), choose)
      }
    }
  }

  function buildHead({ kind }: OverlayEditorSlot): Node {
    const sign = { class: 'icon-button' }
    return make(
      'header',
      { class: 'section-title' },
      make('span', { 'data-overlay-title': true }),
      isVisualOverlay({ kind }) ? button('full-frame', 'На весь кадр', { 'data-overlay-full-frame': true }) : null,
      button('lock', '🔓', { ...sign, 'data-overlay-lock': true }),
      button('duplicate', '⧉', {
        ...sign,
        'data-overlay-duplicate': true,
        title: 'Дублировать слой',
        'aria-label': 'Дублировать слой',
      }),
      button('remove', '×', { ...sign, 'data-overlay-remove': true, title: 'Удалить слой', 'aria-label': 'Удалить слой' }),
    )
  }

  function buildCommands({ slot }: OverlayEditorSlot): Node {
    const command = (name: string) => ({ 'data-studio-command': `${commandNamespace}.${name}.${slot}` })
    return make(
      'div',
      { class: 'preset-line' },
      button('show', 'Показать', command('show')),
      button('hide', 'Скрыть', command('hide')),
      button('restart', 'Перезапустить эффект', command('restart')),
    )
  }

  function buildTabs(tabs: ReturnType<typeof overlayControls>['tabs']): Node[] {
    const buttons = OVERLAY_SETTINGS_TABS.map(([key, label]) =>
      make('button', { type: 'button', class: 'tab', role: 'tab', 'data-overlay-tab': key }, label),
    )
    const panels = OVERLAY_SETTINGS_TABS.map(([key, label]) =>
      make('div', { role: 'tabpanel', 'aria-label': label, 'data-overlay-tab-panel': key }, ...tabs[key].map(buildControl)),
    )
    return [make('div', { role: 'tablist', class: 'overlay-tabs', 'aria-label': 'Настройки изображения' }, ...buttons), ...panels]
  }

  function build(overlay: OverlayEditorSlot): void {
    const { words, tabs, always } = overlayControls(overlay.kind)
    const toggle = button('toggle', '')
    passKeysOnClick(toggle, panel.closest<HTMLElement>('.workspace-panel') ?? undefined)
    panel.replaceChildren(
      make('div', { class: 'overlay-stage-column' }, buildHead(overlay), stage.frame, toggle),
      make(
        'div',
        { class: 'overlay-control-column' },
        ...words.map(buildControl),
        ...buildTabs(tabs),
        ...always.map(buildControl),
        buildCommands(overlay),
      ),
    )
    paintTabs()
  }

  function buildEmpty(slot: number): void {
    panel.replaceChildren(
      make(
        'div',
        { class: 'overlay-stage-column' },
        make('header', { class: 'section-title' }, make('span', {}, `Слот ${slot}`)),
        make('p', { class: 'field-label' }, 'Выберите тип оверлея или назначьте материал.'),
        hasSources ? button('source', 'Выбрать источник') : null,
      ),
    )
  }

  /* ------------------------------------------------------------ painting */

  function paintTabs(): void {
    for (const one of panel.querySelectorAll<HTMLElement>('[data-overlay-tab]')) {
      const isChosen = one.dataset['overlayTab'] === tab
      one.setAttribute('aria-selected', String(isChosen))
      one.tabIndex = isChosen ? 0 : -1
    }
    for (const one of panel.querySelectorAll<HTMLElement>('[data-overlay-tab-panel]'))
      one.hidden = one.dataset['overlayTabPanel'] !== tab
  }

  function paintControls(overlay: OverlayEditorSlot): void {
    for (const control of panel.querySelectorAll<HTMLElement>('[data-overlay-field]')) {
      const field = control.dataset['overlayField'] as OverlayField
      if (control instanceof HTMLButtonElement) {
        setControlActive(control, isOn(overlay, field, control.dataset['overlayValue']))
        continue
      }
      // Whoever types knows better what the field is going to say.
      if (control.matches(TYPED) && control === document.activeElement) continue
      const input = control as Input
      const text = controlText(overlay, field)
      if (input.value !== text) input.value = text
    }
  }

  function paintActions({ locked, visible, sourceAvailable, kind, slot, name }: OverlayEditorSlot): void {
    const find = (action: OverlayEditorAction) => panel.querySelector<HTMLButtonElement>(`[data-overlay-action="${action}"]`)
    const title = panel.querySelector('[data-overlay-title]')
    title?.replaceChildren(`Слот ${slot} · `, make('span', { translate: isStudioMadeOverlayName(name) ? null : 'no' }, name))
    const lock = find('lock')
    if (lock) {
      lock.textContent = locked ? '🔒' : '🔓'
      setControlActive(lock, locked)
      setControlTitle(lock, locked ? 'Разблокировать положение' : 'Заблокировать положение')
    }
    const isGone = sourceAvailable === false
    const [show, toggle, source] = [find('show'), find('toggle'), find('source')]
    if (show) show.disabled = isGone
    if (toggle) {
      toggle.textContent = visible ? 'Убрать из эфира' : 'Показать в эфире'
      toggle.disabled = isGone && !visible
      toggle.classList.toggle('off-air-button', visible)
      toggle.setAttribute('aria-pressed', String(visible))
    }
    if (source?.parentElement) {
      source.textContent = kind === 'capture' ? 'Заменить источник' : 'Выбрать источник'
      source.parentElement.hidden = !hasSources || visible
    }
  }

  return Object.freeze({
    stage,

    /** Shows a slot with all that the operator is changing on it. The controls stay while the overlay stays of its kind. */
    paint(slot: number, overlay: OverlayEditorSlot | null): void {
      const wanted = `${slot} ${overlay?.kind ?? ''}`
      if (wanted !== built) {
        built = wanted
        if (overlay) build(overlay)
        else buildEmpty(slot)
      }
      if (!overlay) return
      stage.paint(overlay)
      paintControls(overlay)
      paintActions(overlay)
    },

    chooseTab(next: OverlaySettingsTab): void {
      tab = next
      paintTabs()
      panel.querySelector('.overlay-control-column')?.scrollTo({ top: 0 })
    },

    dispose(): void {
      stage.dispose()
      panel.replaceChildren()
    },
  })
}

export type OverlayEditorView = ReturnType<typeof createOverlayEditorView>
