import { element, setControlTitle, type ElementAttributes } from '../toolkit/element.ts'

/** The signs at a card's foot that not every material has. */
export type FooterControl = 'sound' | 'mixer' | 'loop'

export interface FooterControlState {
  readonly available: boolean
  /** Left out where a control cannot be switched. */
  readonly active?: boolean
  /** In place of the usual words. */
  readonly title?: string
  /** By these attributes others find what the control does; null takes one away. */
  readonly marks?: ElementAttributes
}

const TITLES: Readonly<Record<FooterControl, { readonly available: string; readonly unavailable: string }>> = {
  sound: {
    available: 'Включить / заглушить звук материала',
    unavailable: 'Звук недоступен для этого материала',
  },
  mixer: { available: 'Уровень звука материала', unavailable: 'Уровень недоступен для этого материала' },
  loop: { available: 'Цикл материала', unavailable: 'Цикл материала' },
}

export const FOOTER_CONTROLS = Object.keys(TITLES) as readonly FooterControl[]

export function drawFooterControl(
  button: HTMLButtonElement,
  control: FooterControl,
  { available, active, title, marks = {} }: FooterControlState,
): void {
  button.disabled = !available
  button.classList.toggle('is-unavailable', !available)
  button.classList.toggle('active', active === true)
  if (active === undefined) button.removeAttribute('aria-pressed')
  else button.setAttribute('aria-pressed', String(active))
  setControlTitle(button, title ?? TITLES[control][available ? 'available' : 'unavailable'])
  for (const [name, value] of Object.entries(marks)) {
    if (value === null || value === undefined) button.removeAttribute(name)
    else button.setAttribute(name, String(value))
  }
}

/** The four signs at the foot of every card. A control that a material lacks stays in its place, switched off. */
export function createMaterialFooter(
  document: Document,
  material: { readonly id: string },
  available: { readonly [Control in FooterControl]?: boolean } = {},
): HTMLElement {
  const settings = element(document, 'button', {
    type: 'button',
    'data-material-control': 'settings',
    'data-material-settings': material.id,
  })
  setControlTitle(settings, 'Настройки файла')
  const controls = FOOTER_CONTROLS.map((control) => {
    const button = element(document, 'button', { type: 'button', 'data-material-control': control })
    drawFooterControl(button, control, { available: available[control] === true })
    return button
  })
  return element(document, 'div', { class: 'media-footer', 'data-material-control': 'true' }, settings, ...controls)
}
