import { inputGainDb } from '#domain/audio/hardware-audio-inputs.ts'
import { microphoneChoices, type InputDevice } from '#domain/audio/microphone-devices.ts'
import { element } from '../../toolkit/element.ts'
import { offerChoices, settingNote, settingRow, showTrouble } from '../../toolkit/setting-row.ts'
import { gainText } from './hardware-input-card.ts'
import type { MicrophoneSettings } from './microphone-input.ts'

export interface MicrophonePaneActions {
  readonly choose: (microphone: Pick<MicrophoneSettings, 'enabled' | 'deviceId'>) => void
  readonly setGain: (gainDb: number) => void
}

export interface ShownMicrophone {
  readonly settings: MicrophoneSettings
  readonly devices: readonly InputDevice[]
  readonly isConnected: boolean
  /** Wanted, but its device has gone. */
  readonly isGone: boolean
  readonly label: string
  /** Why it could not be had, or nothing. */
  readonly trouble: string
}

/** The one microphone that needs no sound desk. */
export function createMicrophonePane(document: Document, place: HTMLElement | null, actions: MicrophonePaneActions) {
  const enabled = element(document, 'input', { type: 'checkbox', role: 'switch' })
  const device = element(document, 'select')
  const gain = element(document, 'input', { type: 'range', min: -12, max: 12, step: 1, 'aria-label': 'Усиление микрофона' })
  const gainValue = element(document, 'output')
  const line = settingNote(document)
  const choose = () => actions.choose({ enabled: enabled.checked, deviceId: device.value })
  enabled.addEventListener('change', choose)
  device.addEventListener('change', choose)
  gain.addEventListener('input', () => actions.setGain(Number(gain.value)))
  place?.classList.add('settings-group')
  place?.replaceChildren(
    element(document, 'h3', {}, 'Микрофон'),
    element(document, 'label', { class: 'switch-line' }, enabled, 'Включить микрофон'),
    settingRow(document, 'Микрофон', device, line),
    element(
      document,
      'div',
      { class: 'setting with-value' },
      element(document, 'span', {}, 'Усиление микрофона'),
      gain,
      gainValue,
    ),
  )

  return ({ settings, devices, isConnected, isGone, label, trouble }: ShownMicrophone): void => {
    const { choices, used } = microphoneChoices(devices, settings.deviceId, label)
    offerChoices(
      device,
      choices.map(({ id, label: text, isMissing = false }) => ({
        value: id,
        text,
        disabled: isMissing,
        isOwnName: id !== 'default' && !isMissing,
      })),
      settings.deviceId,
    )
    enabled.checked = isConnected || isGone
    const problem = trouble || (isGone ? 'Микрофон отключён.' : '')
    showTrouble(line, problem)
    if (!problem) line.textContent = `${isConnected ? 'Микрофон включён' : 'Микрофон выключен'} · Сейчас: ${used}`
    const gainDb = inputGainDb(settings.gainDb)
    gain.value = String(gainDb)
    gainValue.textContent = gainText(gainDb)
  }
}
