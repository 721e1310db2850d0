import { AUDIO_GAIN_DB, type AudioSend } from '#contracts/audio/audio-destination.ts'
import { element, setControlTitle } from '../../toolkit/element.ts'

export interface SendCellNames {
  readonly row: string
  readonly column: string
}

const named = (button: HTMLButtonElement, title: string) => {
  setControlTitle(button, title)
  return button
}

/** Sends what the controls say when it is its turn, and tells when that is done. */
export type SendChange = (read: () => AudioSend, done: () => void) => void

/** Whether and how loud one kind of sound reaches one destination. */
export function createSendCell(document: Document, sourceId: string, send: SendChange) {
  const enabled = element(document, 'input', { type: 'checkbox', role: 'switch', 'data-send-source': sourceId })
  const gain = element(document, 'input', { type: 'number', ...AUDIO_GAIN_DB, step: 1 })
  const quieter = named(element(document, 'button', { type: 'button', class: 'icon-button' }, '−'), 'Уменьшить уровень на 1 дБ')
  const louder = named(element(document, 'button', { type: 'button', class: 'icon-button' }, '+'), 'Увеличить уровень на 1 дБ')
  const root = element(document, 'td', {}, element(document, 'div', {}, enabled, quieter, gain, 'дБ', louder))
  /** Changes that are on their way: what the controls say is newer than what the mixer has. */
  let waiting = 0

  const read = (): AudioSend => ({ enabled: enabled.checked, gainDb: Number(gain.value) })

  function change(): void {
    waiting += 1
    send(read, () => (waiting -= 1))
  }

  function step(decibels: number): void {
    const { min, max } = AUDIO_GAIN_DB
    gain.value = String(Math.min(max, Math.max(min, Number(gain.value) + decibels)))
    change()
  }
  enabled.addEventListener('change', change)
  gain.addEventListener('change', change)
  quieter.addEventListener('click', () => step(-1))
  louder.addEventListener('click', () => step(1))

  return {
    root,
    name({ row, column }: SendCellNames): void {
      enabled.setAttribute('aria-label', `${row} → ${column}`)
      gain.setAttribute('aria-label', `Уровень ${row}, ${column}, дБ`)
    },
    /** `isForced`: also over what the operator is typing. */
    show(value: AudioSend, isForced: boolean): void {
      if (waiting > 0) return
      enabled.checked = value.enabled
      if (isForced || document.activeElement !== gain) gain.value = String(value.gainDb)
    },
  }
}
