import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import { MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import { currentOutputText, outputDeviceChoices, SYSTEM_DEVICE } from '../audio/output-device-choices.ts'
import { element } from '../toolkit/element.ts'
import { offerChoices, settingNote, settingRow } from '../toolkit/setting-row.ts'
import type { OutputSettingsBlock } from './output-settings-block.ts'

const NONE = { value: '', text: 'Не назначен' }

/** On which device the output's sound is played. */
export function createOutputSoundBlock(
  document: Document,
  listDevices: () => Promise<readonly AudioOutputDevice[]>,
  choose: (directionId: DirectionId, deviceId: string) => Promise<unknown>,
): OutputSettingsBlock & { readonly refresh: () => Promise<void> } {
  const select = element(document, 'select', { 'data-output-setting': 'audioDeviceId' })
  const current = settingNote(document)
  current.setAttribute('role', 'status')
  const note = 'Звук видео на основном экране проходит через единую шину материалов. Предпросмотр остаётся беззвучным.'
  const root = settingRow(document, 'Аудиовыход', select, current, settingNote(document, note))
  let devices: readonly AudioOutputDevice[] = []
  let directionId: DirectionId = MAIN_DIRECTION_ID
  let deviceId = SYSTEM_DEVICE
  let reads = 0

  function draw(): void {
    const choices = outputDeviceChoices(devices, deviceId)
    offerChoices(select, directionId === MAIN_DIRECTION_ID ? choices : [NONE, ...choices], deviceId)
    current.textContent = currentOutputText(devices, deviceId, 'Устройство отключено. Выберите другой выход.')
  }

  select.addEventListener('change', () => void choose(directionId, select.value).finally(draw))

  return {
    root,
    show(output) {
      directionId = output.directionId
      deviceId = output.settings.audioDeviceId
      draw()
    },
    async refresh() {
      const own = (reads += 1)
      const found = await listDevices().catch(() => [])
      if (own !== reads) return
      devices = found
      draw()
    },
  }
}
