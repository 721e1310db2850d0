import { placeMenu } from '../toolkit/context-menu.ts'
import { element } from '../toolkit/element.ts'
import type { MidiController } from './midi-controller.ts'
import { midiDeviceName } from './midi-device-name.ts'
import type { MidiTarget } from './midi-targets.ts'
import { CONTROLS, describeMidiTarget } from './page-midi-targets.ts'

export interface MidiContextMenuOptions {
  readonly document: Document
  readonly midi: Pick<MidiController, 'snapshot' | 'catalog' | 'subscribe' | 'learnTarget' | 'removeMapping' | 'cancelLearn'>
  /** The controller that the operator looked at last in the settings. */
  readonly getPreferredDevice: () => string | undefined
  /** Opens the settings where controllers are set up. */
  readonly openSettings: () => unknown
}

const LEARN = 'Назначить МИДИ'

/** Lets the operator give almost any control of the desk to a controller, by a right click. */
export function createMidiContextMenuController({ document, midi, getPreferredDevice, openSettings }: MidiContextMenuOptions) {
  const ending = new AbortController()
  const { signal } = ending
  const button = (text: string, press: () => void, attributes = {}) => {
    const item = element(document, 'button', { type: 'button', role: 'menuitem', ...attributes }, text)
    item.addEventListener('click', press)
    return item
  }
  const device = element(document, 'select', { 'aria-label': 'МИДИ-контроллер' })
  const learn = button(LEARN, () => give((identity, { id }) => midi.learnTarget(identity, id)))
  const remove = button(
    'Удалить назначение МИДИ',
    () => give((identity, { id }) => midi.removeMapping(identity, `target:${id}`)),
    {
      class: 'danger',
    },
  )
  const settings = button('Настройки МИДИ', () => {
    hide()
    openSettings()
  })
  const attributes = { id: 'midiLearnMenu', role: 'menu', popover: 'manual', 'aria-label': LEARN }
  const menu = element(document, 'div', attributes, device, learn, remove, settings)

  const prompt = element(document, 'p', {})
  const banner = element(
    document,
    'div',
    { id: 'midiLearnOverlay', role: 'status', hidden: true, 'data-native-occlusion': true },
    element(document, 'strong', {}, 'Назначение МИДИ'),
    prompt,
    button('Отмена', midi.cancelLearn, { role: 'button' }),
  )
  document.body.append(menu, banner)
  let target: MidiTarget | null = null

  const isOpen = () => menu.matches(':popover-open')
  function hide(): void {
    if (isOpen()) menu.hidePopover()
  }

  function give(act: (identity: string, target: MidiTarget) => void): void {
    if (target && device.value) act(device.value, target)
    hide()
  }

  function refresh(): void {
    const { learning, mappings } = midi.snapshot()
    banner.hidden = !learning
    if (learning) {
      const id = learning.payload['targetId'] ?? learning.action
      const label = midi.catalog().find((one) => one.id === id)?.label ?? 'Клавиша сэмплера'
      prompt.textContent = `${label}: нажмите клавишу или поверните регулятор`
    }
    const set = mappings.profiles[device.value]
    remove.hidden = !target || !set?.profiles[set.activeProfileId]?.mappings[`target:${target.id}`]
  }

  function listDevices(): void {
    const { devices, claimed } = midi.snapshot().devices
    const own = devices.filter(({ identity }) => claimed.includes(identity))
    const options = own.map((one) =>
      element(document, 'option', { value: one.identity, translate: 'no' }, midiDeviceName(one, devices)),
    )
    device.replaceChildren(...options)
    const preferred = getPreferredDevice()
    if (own.some(({ identity }) => identity === preferred)) device.value = preferred ?? ''
    device.hidden = own.length < 2
    learn.disabled = own.length === 0
    learn.textContent = own.length === 0 ? 'Подключите устройство в настройках' : LEARN
  }

  function open(event: MouseEvent): void {
    hide()
    // Cards and tabs have menus of their own.
    const pressed = event.defaultPrevented || !(event.target instanceof Element) ? null : event.target.closest(CONTROLS)
    const described = describeMidiTarget(pressed, document)
    if (!described) return
    event.preventDefault()
    target = described
    listDevices()
    refresh()
    menu.showPopover()
    placeMenu(menu, event)
    ;[device, learn, settings].find((one) => !one.hidden && !one.disabled)?.focus()
  }

  const unsubscribe = midi.subscribe(({ change }) => change === 'structure' && refresh())
  device.addEventListener('change', refresh)
  document.addEventListener('contextmenu', open, { signal })
  document.addEventListener('click', ({ target: clicked }) => !menu.contains(clicked as Node) && hide(), { signal })
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return
      hide()
      if (!midi.snapshot().learning) return
      // Only the learning is given up: the panel that it was begun in stays.
      event.preventDefault()
      event.stopPropagation()
      midi.cancelLearn()
    },
    // Panels keep their keys to themselves.
    { signal, capture: true },
  )

  return Object.freeze({
    dispose(): void {
      ending.abort()
      unsubscribe()
      menu.remove()
      banner.remove()
    },
  })
}
