/*
 * Turns the device list into the microphones that can be chosen and the name of the one in use.
 * The list is filtered first, then split into the default entry and the others; both the choices
 * and the used name are built from these and pass through the same label rules.
 */
import { isStudioConferenceDevice } from './output-devices.ts'

export interface InputDevice {
  readonly deviceId: string
  readonly groupId: string
  readonly label: string
}

export interface MicrophoneChoice {
  readonly id: string
  readonly label: string
  readonly isMissing?: true
}

/** What browsers and systems call microphones, in the operator's words. One rule after another. */
const READABLE: readonly (readonly [RegExp, string])[] = [
  [/^Default$/, 'Системный микрофон'],
  [/^(?:Default|По умолчанию)\s*[-—:]\s*/i, ''],
  [/^(.+)(MacBook.*) Microphone$/i, 'Встроенный микрофон $1$2'],
  [/^MacBook (.+) Microphone$/i, 'Встроенный микрофон MacBook $1'],
  [/^iPhone Microphone$/i, 'Микрофон iPhone'],
  [/^Built-in Microphone$/i, 'Встроенный микрофон'],
  [/\s*\(Built-in\)$/i, ''],
  [/^Микрофон (?=MacBook)/i, 'Встроенный микрофон '],
]

/**
 * Each rule works on the result of the one before, so order matters: "Default - MacBook Pro
 * Microphone" first loses its prefix, and only then matches the rule that starts with MacBook.
 */
export const readableMicrophone = (label: string): string =>
  READABLE.reduce((text, [pattern, words]) => text.replace(pattern, words), label)

/** The microphones to choose from, and the name of the one in use. What the studio itself sends to video calls is none. */
export function microphoneChoices(devices: readonly InputDevice[], chosen: string, usedLabel = '') {
  const inputs = devices.filter((device) => device.deviceId !== 'communications' && !isStudioConferenceDevice(device))
  const usual = inputs.find(({ deviceId }) => deviceId === 'default')
  const others = inputs.filter(({ deviceId }) => deviceId !== 'default')
  // For the default choice, a device of the same group gives the real name. An empty group id must
  // not be compared, since it would match any other device without one; the default entry itself
  // is used then.
  const used =
    chosen === 'default'
      ? (usual?.groupId && others.find(({ groupId }) => groupId === usual.groupId)) || usual
      : others.find(({ deviceId }) => deviceId === chosen)
  const choices: MicrophoneChoice[] = [
    { id: 'default', label: 'Системный микрофон — автоматически' },
    ...others.map(({ deviceId, label }, index) => ({
      id: deviceId,
      label: readableMicrophone(label) || `Аудиовход ${index + 1} — название недоступно без разрешения`,
    })),
  ]
  // A chosen id that is not listed is appended, so the selection survives unplugging.
  if (!choices.some(({ id }) => id === chosen))
    choices.push({ id: chosen, label: 'Выбранный микрофон не подключён', isMissing: true })
  return { choices, used: readableMicrophone(usedLabel || used?.label || '') || 'Устройство ещё не определено' }
}
