import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { isStudioConferenceDevice, type AudioOutputDevice } from '#domain/audio/output-devices.ts'
import type { AudioGraphController } from '../audio-graph-controller.ts'
import type { AudioOutputStatus } from '../graph/kept-output.ts'
import { SYSTEM_DEVICE } from '../output-device-choices.ts'

type Devices = readonly AudioOutputDevice[]

/** The studio's own virtual devices, which programs for video calls can take for a microphone. */
const conferenceInputs = (devices: Devices) =>
  devices.filter((device) => device.id !== SYSTEM_DEVICE && isStudioConferenceDevice(device))

/** The device that sending would go to: the chosen one, or the only one there is. */
function usableDevice(available: Devices, deviceId: string): AudioOutputDevice | undefined {
  return available.find(({ id }) => id === deviceId) ?? (available.length === 1 ? available[0] : undefined)
}

/** How sending to a video call stands. */
export function conferenceView({ routes }: Pick<AudioGraphState, 'routes'>, devices: Devices, output?: AudioOutputStatus) {
  const { enabled, deviceId } = routes.conference
  const available = conferenceInputs(devices)
  const selected = available.find(({ id }) => id === deviceId)
  const failed = output?.requestedDeviceId === deviceId && ['error', 'unavailable'].includes(output.status)
  const canEnable = usableDevice(available, deviceId) !== undefined

  function status(): string {
    if (failed) return 'Отправка недоступна — проверьте виртуальный вход'
    if (available.length === 0) return 'Виртуальный вход не обнаружен'
    if (enabled) return selected ? 'Отправка включена' : 'Выбранный вход недоступен'
    return canEnable ? 'Готов к включению' : 'Выберите вход для отправки'
  }
  return { available, selected, enabled, canEnable, active: enabled && selected !== undefined && !failed, status: status() }
}

export type ConferenceGraph = Pick<AudioGraphController, 'snapshot' | 'selectOutputDevice' | 'setDestinationEnabled'>

/** Begins or ends sending to the video call. Where only one device could be meant it is chosen on the way. */
export async function setConferenceSending(graph: ConferenceGraph, on: boolean, devices: Devices): Promise<void> {
  if (on) {
    const { deviceId } = graph.snapshot().routes.conference
    const device = usableDevice(conferenceInputs(devices), deviceId)
    if (!device) throw new Error('Выберите доступный вход «ЛИР Darave».')
    if (device.id !== deviceId) await graph.selectOutputDevice(device.id, 'conference')
  }
  await graph.setDestinationEnabled('conference', on)
}
