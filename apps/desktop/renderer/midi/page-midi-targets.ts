import { interfaceSourceAttribute, interfaceSourceText } from '../../localization/page-source-texts.ts'
import { MIDI_MATERIAL_FIELDS, MIDI_OVERLAY_FIELDS } from './midi-setting-fields.ts'
import { MIDI_TARGETS, type MidiTarget } from './midi-targets.ts'

/** What tells a control without an id from the others, the surest first. */
const MARKS = [
  'data-studio-command',
  'data-player-command',
  'data-music-command',
  'data-audio-route',
  'data-audio-route-bus',
  'data-audio-route-enabled',
  'data-material-audio-route',
  'data-output-setting',
  'data-output-patch',
  'data-app-settings-tab',
  'data-settings-tab',
  'data-screen-settings-group',
  'data-settings-reset',
  'data-settings-close',
  'data-patch',
  'data-material-overlay-slot',
  'data-overlay-full-frame',
  'data-overlay-lock',
  'data-overlay-remove',
  'data-overlay-duplicate',
  'data-overlay-image-pick',
  'data-overlay-slot',
  'data-overlay-gallery-slot',
  'data-material-page-id',
  'data-material-page',
  'data-page-id',
  'data-stream-workspace-tab',
  'data-stream-command',
]

const AREAS = [
  ['#streamWorkspacePanel', 'Трансляция'],
  ['[data-app-settings-page="audio"]', 'Звук'],
  ['.material-settings-panel-v2', 'Настройки материала'],
  ['#overlayWorkspacePane', 'Оверлеи'],
  ['#playerWorkspacePane', 'Плеер'],
  ['#samplerWorkspacePane', 'Сэмплер'],
  ['.lyr-preview-panel', 'Предпросмотр'],
  ['.lyr-program-panel', 'Основной экран'],
  ['.lyr-effects', 'Переходы'],
  ['.materials-workspace-pane', 'Материалы'],
] as const

/** Pads are given by their place; a menu that gives controls can't be given itself. */
const UNREACHABLE = '[data-app-settings-page="midi"], #midiLearnMenu, .sampler-pad, .sampler-pad-v2'

/** Words of earlier versions that may still stand in a label. */
const WORDS: readonly (readonly [word: RegExp, russian: string])[] = [
  [/\bTAKE\b/g, 'Переход'],
  [/\bPREVIEW\b/g, 'Предпросмотр'],
  [/\bLIVE\b/g, 'Трансляция'],
  [/Preview/g, 'Предпросмотр'],
  [/Program/g, 'Основной экран'],
  [/Player/g, 'Плеер'],
  [/Sampler/g, 'Сэмплер'],
  [/Settings/g, 'Настройки'],
]

export const CONTROLS = 'button, [role="button"], input[type="range"], input[type="checkbox"]'

/** What the operator has named. */
const OWN_NAME = '[translate="no"], [data-custom-page-name]'

const builtIn = new Map(MIDI_TARGETS.map((target) => [target.id, target]))
const withSelector = MIDI_TARGETS.filter(({ selector }) => selector !== undefined)

function labelOf(element: Element): string {
  const label = (element as Partial<HTMLInputElement>).labels?.[0] ?? element.closest('label') ?? element
  const source =
    interfaceSourceAttribute(element, 'aria-label') || interfaceSourceAttribute(element, 'title') || interfaceSourceText(label)
  const text = source.trim().replace(/\s+/g, ' ')
  const named = [element.closest(OWN_NAME), ...element.querySelectorAll(OWN_NAME)]
  // In quotation marks nobody takes it for a text of the interface.
  if (named.some((own) => own?.textContent && text.includes(own.textContent.trim()))) return `«${text}»`
  return WORDS.reduce((label, [word, russian]) => label.replace(word, russian), text)
}

const quoted = (value: string) => `"${value.replace(/["\\]/g, '\\$&').replace(/\n/g, '\\a ')}"`

/** By what the element is found again, if anything on the page leads to it alone. */
function selectorOf(element: Element, document: Document): string | undefined {
  const { escape } = document.defaultView?.CSS ?? CSS
  if (element.id) return `#${escape(element.id)}`
  const around = element.parentElement?.closest('[id]:not([id=""])')
  const place = around ? `#${escape(around.id)} ` : ''
  return MARKS.filter((mark) => element.hasAttribute(mark))
    .map((mark) => `${place}[${mark}=${quoted(element.getAttribute(mark) ?? '')}]`)
    .find((selector) => document.querySelector(selector) === element)
}

function settingOf(element: Element): MidiTarget | undefined {
  const { setting = '', overlayField = '' } = (element as HTMLElement).dataset
  const isOneOf = (fields: readonly (readonly [string, string])[], field: string) => fields.some(([own]) => own === field)
  if (isOneOf(MIDI_MATERIAL_FIELDS, setting) && element.closest('.material-settings-panel-v2'))
    return builtIn.get(`material.screen.${setting}`)
  if (isOneOf(MIDI_OVERLAY_FIELDS, overlayField) && element.closest('#overlayWorkspacePane'))
    return builtIn.get(`overlay.setting.${overlayField}`)
  return undefined
}

/** What a controller would press or set with this element; null when it is nothing for controllers. */
export function describeMidiTarget(element: Element | null | undefined, document: Document): MidiTarget | null {
  if (!element || element.closest(UNREACHABLE)) return null
  const { studioCommand = '', musicCommand = '' } = (element as HTMLElement).dataset
  const known = settingOf(element) ?? builtIn.get(studioCommand) ?? builtIn.get(musicCommand)
  if (known) return known
  // An editor's own button is there only while its slot is open. The list of commands has one that stays, and comes first.
  const lasting = studioCommand && document.querySelector(`[data-studio-command=${quoted(studioCommand)}]`)
  if (lasting && lasting !== element) return describeMidiTarget(lasting, document)
  const match = withSelector.find(({ selector = '' }) => element.matches(selector)) ?? null
  const label = labelOf(element)
  const selector = /[А-Яа-яЁё\d]/.test(label) ? selectorOf(element, document) : undefined
  if (selector === undefined) return match
  return {
    id: element.id ? `ui.${element.id}` : `ui.selector.${encodeURIComponent(selector)}`,
    commandId: match?.id,
    category: AREAS.find(([area]) => element.closest(area))?.[1] ?? 'Vozora',
    label,
    selector,
    mode: element.matches('input[type="range"]') ? 'range' : 'click',
  }
}

/** Everything that a controller can be given now. */
export function collectMidiTargets(document: Document): readonly MidiTarget[] {
  const targets = new Map(builtIn)
  for (const element of document.querySelectorAll(CONTROLS)) {
    const target = describeMidiTarget(element, document)
    if (target && !targets.has(target.id)) targets.set(target.id, target)
  }
  return Object.freeze([...targets.values()])
}
