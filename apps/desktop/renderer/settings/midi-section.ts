import { isColour } from '#contracts/core/colour.ts'
import { isFilledText, textOf } from '#contracts/core/shape.ts'
import {
  controlSignature,
  DEFAULT_PAGE_SIZE,
  LOGICAL_PADS,
  padPages,
  type MidiMapping,
  type MidiPadLayout,
  type MidiProfile,
} from '#contracts/midi/midi-mapping.ts'
import { midiLedKind } from '../midi/apc-lights.ts'
import type { MidiController, MidiSnapshot } from '../midi/midi-controller.ts'
import { midiDeviceName } from '../midi/midi-device-name.ts'
import { pagePad } from '../midi/midi-pad-gate.ts'
import type { MidiTarget } from '../midi/midi-targets.ts'
import { element } from '../toolkit/element.ts'
import { searchableText } from '../toolkit/searchable-text.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createLightPalette } from './light-palette.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

type Attributes = Parameters<typeof element>[2]
type Child = Node | string | null

const PAGE_SIZES = [8, 16, 24, 32, 40, 48, 56, 64]
const WAITING = 'Ожидание сигнала'
const DEFAULT_LAYOUT: MidiPadLayout = { pageSize: DEFAULT_PAGE_SIZE, activePage: 0, logicalSlots: LOGICAL_PADS }
const PAD_WORDS = ['Пэды Сэмплера', 'Сэмплер', 'Страницы']
const COMMON_COLOUR = '#7652d6'
const MODES = [
  ['off', 'Выключена'],
  ['on', 'Горит'],
  ['blink', 'Мигает'],
] as const

const assigned = ({ control: { type, number } }: MidiMapping) => (type === 'cc' ? `Регулятор ${number}` : `Клавиша ${number}`)
const padMapping = (position: number) => `sampler-page:${position}`
const zoneOf = ({ pageSize }: MidiPadLayout, page: number) =>
  `${page * pageSize + 1}–${Math.min(LOGICAL_PADS, (page + 1) * pageSize)}`

export interface MidiSectionOptions {
  readonly document: Document
  readonly place: SectionPlace
  /** Into the language of the interface. */
  readonly translate: (text: string) => string
}

/** Controllers, and what their keys and faders do. It shows what the controller's owner has, and keeps only what was chosen. */
export function createMidiSection({ document, place, translate }: MidiSectionOptions) {
  let midi: MidiController | undefined
  let unsubscribe = () => {}
  let selected = ''
  let search = ''

  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, attributes: Attributes = {}, ...children: Child[]) =>
    element(document, tag, attributes, ...children)
  const button = (text: string, attributes: Attributes) => make('button', { type: 'button', ...attributes }, text)
  const note = (text: string) => make('p', { class: 'field-note' }, text)

  const signalLine = make('output', { 'data-midi-signal': true, role: 'status' }, WAITING)
  const deviceList = make('div', { 'data-midi-devices': true, class: 'midi-devices' })
  const searchLabel = 'Найти команду'
  const searchField = make('input', {
    type: 'search',
    'data-midi-search': true,
    placeholder: searchLabel,
    'aria-label': searchLabel,
  })
  const assignments = make('div', { 'data-midi-pad-mappings': true, class: 'midi-assignments' })
  const palette = createLightPalette(document, ({ identity, mappingId, color }) =>
    act(() => midi?.setFeedback(identity, mappingId, { color, ledMode: 'on' })),
  )

  /* ------------------------------------------------------------ what is shown */

  const profileOf = ({ mappings }: MidiSnapshot, identity: string): MidiProfile | undefined => {
    const set = mappings.profiles[identity]
    return set?.profiles[set.activeProfileId]
  }

  /** Controllers that are here, then those that only a saved profile tells of. */
  function identitiesOf({ devices, mappings }: MidiSnapshot, template: string): readonly string[] {
    const saved = Object.keys(mappings.profiles).filter((identity) => identity !== template)
    return [...new Set([...devices.devices.map(({ identity }) => identity), ...saved])]
  }

  function choose(snapshot: MidiSnapshot, template: string, identities: readonly string[]): void {
    if (selected === template || identities.includes(selected)) return
    const { devices, claimed } = snapshot.devices
    const own = devices.find(({ identity }) => claimed.includes(identity))?.identity
    const saved = Object.keys(snapshot.mappings.profiles).find((identity) => identity !== template)
    selected = own ?? claimed[0] ?? saved ?? devices[0]?.identity ?? template
  }

  function drawDevice(identity: string, { devices }: MidiSnapshot): HTMLElement {
    const device = devices.devices.find((one) => one.identity === identity)
    const isClaimed = devices.claimed.includes(identity)
    const state = isClaimed ? 'Подключён к Студии' : 'Доступен, Vozora не перехватывает'
    const claim = { 'data-midi-device': identity, 'data-midi-claimed': String(isClaimed) }
    const classes = ['midi-device', isClaimed && 'claimed', identity === selected && 'selected'].filter(Boolean).join(' ')
    return make(
      'div',
      { class: classes, 'data-midi-profile': identity, 'data-midi-identity': identity },
      button(device ? midiDeviceName(device, devices.devices) : 'Сохранённый МИДИ-контроллер', {
        class: 'midi-device-name',
        translate: device && 'no',
        'aria-pressed': String(identity === selected),
      }),
      device
        ? button(isClaimed ? 'Отключить от Студии' : 'Подключить к Студии', claim)
        : button('Нет подключения', { disabled: true }),
      make(
        'small',
        {},
        ...(device
          ? [device.manufacturer || 'Производитель не указан', ' · ', state]
          : ['Сохранённая раскладка · контроллер отключён']),
      ),
    )
  }

  /* ------------------------------------------------------------ assignments */

  function drawLight(mapping: MidiMapping): readonly (HTMLElement | null)[] {
    const kind = midiLedKind(mapping.control)
    const own = { 'data-midi-identity': selected }
    const label = 'Выбрать цвет подсветки'
    const colour = button('', {
      ...own,
      class: 'midi-colour',
      'data-midi-color-toggle': mapping.id,
      title: label,
      'aria-label': label,
      'aria-expanded': 'false',
    })
    colour.style.setProperty('--midi-colour', isColour(mapping.color) ? mapping.color : COMMON_COLOUR)
    const title = 'Режим подсветки'
    const mode = make(
      'select',
      { ...own, 'data-midi-led-mode': mapping.id, title, 'aria-label': title },
      ...MODES.map(([value, text]) => make('option', { value, selected: (mapping.ledMode || 'on') === value }, text)),
    )
    return [kind === 'rgb' ? colour : null, kind === 'single' ? mode : null]
  }

  const removal = (mapping: MidiMapping, label: string) =>
    button('×', { 'data-midi-remove': mapping.id, 'data-midi-identity': selected, 'aria-label': label, title: label })

  function mappingOf(target: MidiTarget, mappings: MidiProfile['mappings']): MidiMapping | undefined {
    const ids = [target.id, target.commandId].filter(isFilledText)
    const isMeant = ({ action, payload }: MidiMapping) => action === 'ui.target' && ids.includes(textOf(payload['targetId']))
    return mappings[`target:${target.id}`] ?? Object.values(mappings).find(isMeant)
  }

  function drawCommand(target: MidiTarget, mappings: MidiProfile['mappings'], canLearn: boolean): HTMLElement {
    const mapping = mappingOf(target, mappings)
    const learn = { 'data-midi-learn-target': target.id, 'data-midi-identity': selected, disabled: !canLearn }
    return make(
      'li',
      { class: mapping ? 'assigned' : null },
      make('span', {}, target.label),
      make('span', { class: 'midi-control' }, mapping ? assigned(mapping) : 'Не назначено'),
      button(canLearn ? 'Назначить' : 'Подключите устройство', learn),
      ...(mapping ? [...drawLight(mapping), removal(mapping, `Удалить назначение ${target.label}`)] : []),
    )
  }

  const group = (title: string, ...children: Child[]) =>
    make('section', { class: 'midi-group' }, make('h3', {}, title), ...children)

  /** In the language of the interface as well as in the studio's own. */
  const isFound = (key: string, ...texts: string[]) =>
    [texts, texts.map(translate)].some((words) => searchableText(words.join(' ')).includes(key))

  function drawCommands(mappings: MidiProfile['mappings'], key: string, canLearn: boolean): readonly HTMLElement[] {
    const groups = new Map<string, HTMLElement[]>()
    for (const target of midi?.catalog() ?? []) {
      if (!isFound(key, target.category, target.label)) continue
      const rows = groups.get(target.category) ?? []
      groups.set(target.category, rows)
      rows.push(drawCommand(target, mappings, canLearn))
    }
    if (groups.size === 0) return [note('Команды не найдены.')]
    return [...groups].map(([category, rows]) => group(category, make('ul', { class: 'midi-rows' }, ...rows)))
  }

  function drawHardware(name: string, snapshot: MidiSnapshot, mappings: MidiProfile['mappings']): HTMLElement {
    const controls = snapshot.observedControls[selected] ?? []
    const text =
      controls.length > 0
        ? 'Нажатые клавиши и регуляторы контроллера'
        : 'Нажмите клавиши или переместите регуляторы — Zazodo покажет их здесь'
    const rows = controls.map((control) => {
      const mapping = Object.values(mappings).find((one) => controlSignature(one.control) === control.key)
      return make(
        'li',
        { class: mapping ? 'assigned' : null },
        make('span', {}, control.type === 'cc' ? `Регулятор CC ${control.number}` : `Клавиша ${control.number}`),
        make('span', {}, `Канал ${control.channel + 1}`),
        make('span', { translate: mapping && 'no' }, mapping?.id ?? 'Свободно'),
      )
    })
    return group(`Физические элементы — ${name}`, note(text), make('ul', { class: 'midi-rows midi-controls' }, ...rows))
  }

  function drawPad(position: number, layout: MidiPadLayout, mappings: MidiProfile['mappings'], canLearn: boolean): HTMLElement {
    const mapping = mappings[padMapping(position)]
    const learn = { 'data-midi-learn-pad': position, 'data-midi-identity': selected, disabled: !canLearn }
    const free = canLearn ? 'Назначить' : '—'
    const number = make('b', {}, String(pagePad(layout, position)))
    return make(
      'div',
      { class: ['midi-pad', mapping && 'assigned', !canLearn && 'unavailable'].filter(Boolean).join(' ') },
      make('button', { type: 'button', ...learn }, number, make('small', {}, mapping ? assigned(mapping) : free)),
      ...(mapping ? [...drawLight(mapping), removal(mapping, `Удалить физическое назначение позиции ${position + 1}`)] : []),
    )
  }

  function drawPads(layout: MidiPadLayout, mappings: MidiProfile['mappings'], canLearn: boolean): HTMLElement {
    const { pageSize, activePage } = layout
    const own = { 'data-midi-identity': selected }
    const size = make(
      'select',
      { ...own, 'data-midi-page-size': true, 'aria-label': 'Физических пэдов' },
      ...PAGE_SIZES.map((value) => make('option', { value, selected: value === pageSize }, String(value))),
    )
    if (!PAGE_SIZES.includes(pageSize)) size.selectedIndex = -1
    const tabs = Array.from({ length: padPages(layout) }, (_, page) =>
      button(zoneOf(layout, page), {
        ...own,
        'data-midi-page': page,
        class: page === activePage ? 'active' : null,
        'aria-pressed': String(page === activePage),
      }),
    )
    const count = Math.min(pageSize, LOGICAL_PADS - activePage * pageSize)
    const pads = Array.from({ length: count }, (_, position) => drawPad(position, layout, mappings, canLearn))
    const grid = make('div', { class: 'midi-pads' }, ...pads)
    grid.style.setProperty('--columns', String(Math.min(8, pageSize)))
    return group(
      'Пэды Сэмплера',
      make('label', { class: 'midi-page-size' }, 'Физических пэдов', size),
      note(`Активная зона: ${zoneOf(layout, activePage)}`),
      make('div', { class: 'midi-pages', role: 'group', 'aria-label': 'Страницы' }, ...tabs),
      grid,
    )
  }

  /* ------------------------------------------------------------ drawing */

  function drawSignal({ learning, lastSignal, mappings, devices: { devices } }: MidiSnapshot): void {
    let text = WAITING
    if (learning?.action === 'sampler.page-pad') {
      const layout = mappings.profiles[learning.deviceIdentity]?.profiles[learning.profileId]?.layout ?? DEFAULT_LAYOUT
      text = `Нажмите элемент контроллера для пэда ${pagePad(layout, learning.payload['physicalIndex'])}`
    } else if (learning) {
      const { action, payload } = learning
      const target = midi?.catalog().find((one) => one.id === payload['targetId'] || one.action === action)
      text = target ? `Нажмите элемент контроллера для команды «${target.label}»` : 'Нажмите элемент контроллера'
    } else if (lastSignal && 'error' in lastSignal) text = userFacingError(lastSignal.error)
    else if (lastSignal) {
      const { deviceIdentity, deviceName, control } = lastSignal
      const device = devices.find(({ identity }) => identity === deviceIdentity)
      text = `${device ? midiDeviceName(device, devices) : deviceName}: ${control.type.toUpperCase()} ${control.number}`
    }
    if (signalLine.value !== text) signalLine.value = text
  }

  function render(): void {
    if (!midi) {
      deviceList.replaceChildren(note('МИДИ ещё не подключено.'))
      assignments.replaceChildren()
      return
    }
    const snapshot = midi.snapshot()
    const template = midi.layoutTemplateIdentity
    const identities = identitiesOf(snapshot, template)
    choose(snapshot, template, identities)
    const emptyText =
      'Контроллер не подключён. Выберите количество физических пэдов ниже — эта раскладка применится при первом подключении.'
    const cards = identities.map((identity) => drawDevice(identity, snapshot))
    const { mappings = {}, layout = DEFAULT_LAYOUT } = profileOf(snapshot, selected) ?? {}
    const { devices, claimed } = snapshot.devices
    const learning = claimed.includes(selected) ? devices.find(({ identity }) => identity === selected) : undefined
    const key = searchableText(search.trim())
    const isPadsWanted = PAD_WORDS.some((words) => isFound(key, words))

    keepFocus(() => {
      deviceList.replaceChildren(...(cards.length > 0 ? cards : [note(emptyText)]))
      assignments.replaceChildren(
        ...(learning ? [drawHardware(midiDeviceName(learning, devices), snapshot, mappings)] : []),
        ...drawCommands(mappings, key, learning !== undefined),
        ...(isPadsWanted ? [drawPads(layout, mappings, learning !== undefined)] : []),
      )
    })
    drawSignal(snapshot)
  }

  /** Everything is drawn anew; whoever works by keyboard goes on where he was. */
  function keepFocus(draw: () => void): void {
    const focused = document.activeElement
    // Whether a controller is claimed changes with the press of that very button.
    const isMark = ({ name }: Attr) => name.startsWith('data-midi-') && name !== 'data-midi-claimed'
    const marks = [...(focused?.attributes ?? [])].filter(isMark)
    const isOurs = deviceList.contains(focused) || assignments.contains(focused)
    const top = assignments.scrollTop
    draw()
    assignments.scrollTop = top
    if (!isOurs || marks.length === 0) return
    const selector = marks.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join('')
    assignments.parentElement?.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })
  }

  /* ------------------------------------------------------------ what the operator does */

  async function act(action: () => unknown): Promise<void> {
    await place.run(action)
    render()
  }

  const identityOf = ({ dataset }: HTMLElement) => dataset['midiIdentity'] ?? selected
  const onClick =
    (mark: string, run: (owner: MidiController, identity: string, value: string) => unknown) => (marked: HTMLElement) =>
      void act(() => midi && run(midi, identityOf(marked), marked.dataset[mark] ?? ''))

  const section: SettingsSection = {
    page: [
      make(
        'header',
        { class: 'midi-head' },
        make('h3', {}, 'МИДИ-устройства'),
        note('Только подключённые к Студии устройства перехватывают команды'),
        signalLine,
      ),
      deviceList,
      make('div', { class: 'midi-search' }, make('h3', {}, 'Назначения МИДИ'), searchField),
      assignments,
    ],
    clicks: {
      'data-midi-color-toggle'(marked) {
        const [identity, mappingId] = [identityOf(marked), marked.dataset['midiColorToggle'] ?? '']
        const mapping = midi && profileOf(midi.snapshot(), identity)?.mappings[mappingId]
        palette.toggle(marked, mapping && { identity, mappingId, color: mapping.color })
      },
      'data-midi-device'(marked) {
        const { midiDevice: identity = '', midiClaimed } = marked.dataset
        selected = identity
        void act(() => (midiClaimed === 'true' ? midi?.release(identity) : midi?.claim(identity)))
      },
      'data-midi-profile'(marked) {
        selected = marked.dataset['midiProfile'] ?? ''
        render()
      },
      'data-midi-learn-target': onClick('midiLearnTarget', (owner, identity, target) => owner.learnTarget(identity, target)),
      'data-midi-learn-pad': onClick('midiLearnPad', (owner, identity, pad) => owner.learnPad(identity, Number(pad))),
      'data-midi-page': onClick('midiPage', (owner, identity, page) => owner.selectPage(identity, Number(page))),
      'data-midi-remove': onClick('midiRemove', (owner, identity, id) => owner.removeMapping(identity, id)),
    },
    changes: {
      'data-midi-page-size'(control, isCommitted) {
        if (isCommitted) void act(() => midi?.configureLayout(identityOf(control), control.value))
      },
      'data-midi-led-mode'(control, isCommitted) {
        const { midiLedMode = '' } = control.dataset
        if (isCommitted) void act(() => midi?.setFeedback(identityOf(control), midiLedMode, { ledMode: control.value }))
      },
      'data-midi-search'(control, isCommitted) {
        // It is committed by the press on one of the buttons that were found, which would be drawn anew under it.
        if (isCommitted) return
        search = control.value
        render()
      },
    },
    activate: render,
    deactivate: palette.close,
    dispose() {
      unsubscribe()
      palette.dispose()
    },
  }

  return {
    section,
    selectedIdentity: (): string => selected,
    attach(owner: MidiController): void {
      midi = owner
      unsubscribe = owner.subscribe((notice) => {
        if (notice.change !== 'signal') return place.isActive() ? render() : undefined
        return place.isShown() ? drawSignal(notice) : undefined
      })
      if (place.isActive()) render()
    },
  }
}

export type MidiSection = ReturnType<typeof createMidiSection>
