import { MIDI_COLOR_OPTIONS } from '../midi/apc-lights.ts'
import { element } from '../toolkit/element.ts'

/** The light behind one key. */
export interface KeyLight {
  readonly identity: string
  readonly mappingId: string
  readonly color: string
}

const TITLE = 'Цвет подсветки'
const GAP = 5
const MARGIN = 8

/** Offers the colours of a key's light under the button that shows it. */
export function createLightPalette(document: Document, onChoose: (light: KeyLight) => unknown) {
  const palette = element(document, 'div', {
    popover: 'auto',
    role: 'group',
    class: 'midi-palette',
    'aria-label': TITLE,
  })
  document.body.append(palette)
  let opened: { readonly button: HTMLElement; readonly light: KeyLight } | undefined
  /** The press that closes the palette comes before the click on its button. */
  let closedFrom: { readonly button: HTMLElement; readonly at: number } | undefined

  function close(): void {
    if (palette.matches(':popover-open')) palette.hidePopover()
  }

  function place(button: HTMLElement): void {
    const { left, top, bottom } = button.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height } = palette
    const { clientWidth, clientHeight } = document.documentElement
    const wanted = bottom + GAP + height <= clientHeight ? bottom + GAP : top - height - GAP
    palette.style.inset = 'auto'
    palette.style.left = `${Math.max(MARGIN, Math.min(left, clientWidth - width - MARGIN))}px`
    palette.style.top = `${Math.max(MARGIN, Math.min(wanted, clientHeight - height - MARGIN))}px`
  }

  palette.addEventListener('toggle', ({ newState }) => {
    if (newState !== 'closed' || !opened) return
    opened.button.setAttribute('aria-expanded', 'false')
    closedFrom = { button: opened.button, at: performance.now() }
    opened = undefined
  })
  palette.addEventListener('click', ({ target }) => {
    const color = target instanceof HTMLElement ? target.dataset['midiColorChoice'] : undefined
    const light = opened?.light
    if (!color || !light) return
    close()
    onChoose({ ...light, color })
  })

  return Object.freeze({
    close,
    toggle(button: HTMLElement, light: KeyLight | undefined): void {
      const wasOpen = opened?.button === button || (closedFrom?.button === button && performance.now() - closedFrom.at < 300)
      closedFrom = undefined
      close()
      if (wasOpen || !light) return
      const colours = MIDI_COLOR_OPTIONS.map(([color, name]) => {
        const pressed = String(color === light.color)
        const attributes = {
          type: 'button',
          'data-midi-color-choice': color,
          title: name,
          'aria-label': name,
          'aria-pressed': pressed,
        }
        const choice = element(document, 'button', attributes)
        choice.style.setProperty('--midi-colour', color)
        return choice
      })
      palette.replaceChildren(element(document, 'strong', {}, TITLE), ...colours)
      button.setAttribute('aria-expanded', 'true')
      palette.showPopover()
      opened = { button, light }
      place(button)
    },
    dispose: () => palette.remove(),
  })
}
