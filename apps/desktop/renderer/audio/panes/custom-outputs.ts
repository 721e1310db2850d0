import { CUSTOM_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import { isStudioMadeName } from '../../../localization/studio-made-name.ts'
import { element } from '../../toolkit/element.ts'
import { offerChoices, settingRow } from '../../toolkit/setting-row.ts'

export type ConfigureOutput = (id: AudioDestinationId, configuration: object) => void

const MOST_CHANNELS = 128

function deviceChoices(devices: readonly AudioOutputDevice[], chosen: string) {
  const isMissing = chosen !== '' && !devices.some(({ id }) => id === chosen)
  return [
    { value: '', text: 'Не назначено' },
    ...(isMissing ? [{ value: chosen, text: 'Устройство не подключено' }] : []),
    ...devices.map(({ id, label = id }) => ({ value: id, text: label, isOwnName: true })),
  ]
}

/** One output that the operator sets up himself. What he has typed stays until he applies it. */
function createOutputEntry(document: Document, id: AudioDestinationId, number: number, configure: ConfigureOutput) {
  const usualName = `Аудиовыход ${number}`
  const title = element(document, 'summary')
  const name = element(document, 'input', { type: 'text' })
  const device = element(document, 'select')
  const first = element(document, 'input', { type: 'number', min: 1, max: MOST_CHANNELS })
  const second = element(document, 'input', { type: 'number', min: 0, max: MOST_CHANNELS })
  const apply = element(document, 'button', { type: 'button' }, 'Применить')
  const root = element(
    document,
    'details',
    { 'data-custom-output': id },
    title,
    settingRow(document, 'Название', name),
    settingRow(document, 'Устройство', device),
    settingRow(document, 'Первый канал', first),
    settingRow(document, 'Второй канал (0 — моно)', second),
    apply,
  )
  let isEdited = false
  let isEnabled = false
  root.addEventListener('input', () => (isEdited = true))
  apply.addEventListener('click', () => {
    isEdited = false
    const channels = [first, second].map((field) => Number(field.value)).filter((channel, index) => index === 0 || channel !== 0)
    configure(id, {
      name: name.value,
      deviceId: device.value,
      channels,
      enabled: device.value !== '' && isEnabled,
    })
  })

  return {
    root,
    show({ name: given, deviceId, channels = [1, 2], enabled }: AudioDestination, devices: readonly AudioOutputDevice[]): void {
      const shown = given || usualName
      title.translate = isStudioMadeName(shown)
      title.textContent = shown
      isEnabled = enabled
      offerChoices(device, deviceChoices(devices, deviceId), isEdited ? device.value : deviceId)
      if (isEdited) return
      name.value = given || usualName
      first.value = String(channels[0] ?? 1)
      second.value = String(channels[1] ?? 0)
    },
  }
}

/** The outputs beside the hall and the headphones: devices of their own, with the channels they are to play on. */
export function createCustomOutputs(document: Document, area: HTMLElement | null, configure: ConfigureOutput) {
  const entries = CUSTOM_AUDIO_DESTINATIONS.map((id, index) => ({
    id,
    ...createOutputEntry(document, id, index + 1, configure),
  }))
  area?.classList.add('settings-group')
  area?.replaceChildren(element(document, 'h3', {}, 'Пользовательские аудиовыходы'), ...entries.map(({ root }) => root))
  let isFirst = true

  return {
    show({ routes }: Pick<AudioGraphState, 'routes'>, devices: readonly AudioOutputDevice[]): void {
      for (const { id, root, show } of entries) {
        show(routes[id], devices)
        // Later the operator decides what stands open, and he may have opened one already.
        if (isFirst && routes[id].deviceId !== '') root.open = true
      }
      isFirst = false
    },
  }
}
