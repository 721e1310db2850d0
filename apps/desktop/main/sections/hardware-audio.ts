import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { allowLocalConferenceInstaller, createConferenceDeviceInstaller } from '#adapters/audio/conference-device-installer.ts'
import {
  createHardwareAudioInputManager,
  type HardwareAudioInputManager,
} from '#application/audio/hardware-audio-input-manager.ts'
import { HARDWARE_AUDIO_CHANNELS as CHANNEL } from '#contracts/audio/hardware-audio-protocol.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Sound devices with many channels. */
    hardwareAudio: HardwareAudioInputManager
  }
}

const DENIED = 'AUDIO_INPUT_SENDER_DENIED'
const unavailable = () => Promise.reject(new Error('Многоканальный вход на этой платформе пока недоступен.'))

/** The virtual microphone of video calls. The sound server takes it over at once. */
function conferenceInstaller({ shell }: Root): () => Promise<unknown> {
  const { application, soundDevices } = shell
  if (!soundDevices) return unavailable
  const description: unknown = JSON.parse(readFileSync(join(application.folder('application'), 'package.json'), 'utf8'))
  return createConferenceDeviceInstaller({
    root: application.folder('resources'),
    development: allowLocalConferenceInstaller({
      packaged: application.packaged,
      distributionChannel: ownField(description, 'distributionChannel'),
    }),
    restartRequired: false,
    open: async (path) => soundDevices.install(path).then(() => '', errorMessage),
  })
}

function buildHardwareAudio(root: Root): void {
  const { shell } = root
  const channels = root.need('operatorChannels')
  const script = fileURLToPath(new URL('./hardware-audio-worker.js', import.meta.url))
  const manager = shell.capabilities.hardwareAudioInputs
    ? createHardwareAudioInputManager({
        spawnWorker: () => shell.processes.fork(script, { displayName: 'ЛИР Darave — аудиовходы' }),
        createMessageChannel: shell.createMessageChannel,
        getRenderer() {
          const window = root.find('operatorWindow')
          return window?.isDestroyed() ? undefined : window?.page
        },
        onError: (error) => console.error('[LYR2 AUDIO INPUT]', error),
      })
    : undefined
  if (manager) root.provide('hardwareAudio', manager)
  const registrations = [
    channels.handle(CHANNEL.setup, DENIED, conferenceInstaller(root)),
    channels.handle(CHANNEL.list, DENIED, manager?.list ?? (async () => [])),
    channels.handle(CHANNEL.start, DENIED, manager?.start ?? unavailable),
    channels.handle(CHANNEL.connect, DENIED, manager?.connect ?? unavailable),
    channels.handle(CHANNEL.stop, DENIED, manager?.stop ?? unavailable),
  ]
  root.atShutdown('hardware-audio', 1, async () => {
    for (const end of registrations) end()
    await manager?.dispose()
  })
}

export const hardwareAudioSection: MainSection = { name: 'hardware audio', steps: { 66: buildHardwareAudio } }
