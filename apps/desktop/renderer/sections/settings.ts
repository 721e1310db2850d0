import { createConferenceSettingsController, type ConferenceInstallation } from '../audio/panes/conference-settings-controller.ts'
import {
  createExternalAudioSettingsController,
  type ExternalAudioSettingsController,
} from '../audio/panes/external-audio-settings-controller.ts'
import {
  createHardwareAudioInputController,
  type HardwareAudioInputController,
} from '../audio/panes/hardware-audio-input-controller.ts'
import { createIndependentAudioMatrixController } from '../audio/panes/independent-audio-matrix-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { createAppSettingsController, type AppSettingsController } from '../settings/app-settings-controller.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

declare module '../page-root.ts' {
  interface PageServices {
    appSettings: AppSettingsController
    audioInputs: HardwareAudioInputController
    /** A microphone, and the programs on this machine. */
    externalAudio: ExternalAudioSettingsController
  }
}

function buildPanel(root: PageRoot): void {
  const { document, bridge, idFactory } = root
  const { stream, streamSettings, record, recordSettings } = bridge
  const hasPictures = bridge.finalComposition.enabled
  const settings = createAppSettingsController({
    document,
    hasPermissions: async () => (await bridge.permissions.status()) !== null,
    audioGraph: root.need('audioGraph'),
    materialSolo: root.find('materialSolo'),
    idFactory,
    translate: root.need('interfaceLanguage').text,
    commercial: bridge.commercial,
    languageSettings: root.find('languageSettings'),
    stream: hasPictures ? { settings: streamSettings, command: stream.command, events: stream } : undefined,
    record: hasPictures
      ? { settings: recordSettings, command: record.command, events: record, recovery: root.need('recordRecovery') }
      : undefined,
    outputSettings: root.find('outputSettings'),
    outputEvents: bridge.output,
  })
  root.provide('appSettings', settings)
  if (hasPictures) root.provide('streamSettingsHost', settings)
  root.atShutdown('interface', 44, settings.dispose)
}

function buildConference(root: PageRoot): void {
  const { document, window, bridge } = root
  const controller = createConferenceSettingsController({
    document,
    window,
    graph: root.need('audioGraph'),
    runtime: root.need('audioRuntime'),
    setup: bridge.hardwareAudio.setup<ConferenceInstallation>,
  })
  root.atShutdown('conference-settings-ui', 1, controller.dispose)
}

function buildExternalAudio(root: PageRoot): void {
  const { document, window, bridge } = root
  const externalAudio = createExternalAudioSettingsController({
    document,
    window,
    bridge: bridge.processAudio,
    graph: root.need('audioCoordinator'),
    runtime: root.need('audioRuntime'),
    preferences: root.need('preferences'),
    onInputLost: root.window.lyrSound.onInputLost,
    onError: (error) => console.error('[LYR2 EXTERNAL AUDIO]', error),
  })
  root.provide('externalAudio', externalAudio)
  root.contribute('liveProfiles', 6, { name: 'externalAudio', restoreProfile: externalAudio.restoreProfile })
  root.atShutdown('external-audio', 1, externalAudio.dispose)
}

/** Sound devices with many channels. Their levels stand among those of all other sources, too. */
function buildInputs(root: PageRoot): void {
  const { document, window, bridge } = root
  const inputs = createHardwareAudioInputController({
    document,
    window,
    bridge: bridge.hardwareAudio,
    openDevice: root.need('soundReceivers').openDevice,
    graph: root.need('audioCoordinator'),
    runtime: root.need('audioRuntime'),
    preferences: root.need('preferences'),
    isMicrophoneOn: root.need('externalAudio').isMicrophoneOn,
    translate: root.need('interfaceLanguage').text,
  })
  root.provide('audioInputs', inputs)
  root.need('appSettings').attachAudioInputs(inputs)
  root.contribute('liveProfiles', 5, { name: 'audioInputs', restoreProfile: inputs.restoreProfile })
  root.atShutdown('hardware-audio-inputs', 1, inputs.dispose)
}

function buildMatrix(root: PageRoot): void {
  const controller = createIndependentAudioMatrixController({
    document: root.document,
    graph: root.need('audioGraph'),
    runtime: root.need('audioRuntime'),
  })
  root.atShutdown('interface', 43, controller.dispose)
}

function attachSources(root: PageRoot): void {
  const externalAudio = root.need('externalAudio')
  const inputs = root.need('audioInputs')
  // Each pane says by itself what is wrong with its devices.
  const refresh = async () => {
    await Promise.allSettled([externalAudio.refresh(), inputs.refresh()])
  }
  root.need('appSettings').attachExternalAudio({ refresh })
}

/** Devices may ask for rights or be slow to answer: the operator can work before they are there. */
function startDevices(root: PageRoot): void {
  if (root.need('closing').requested) return
  const { document } = root
  const starts = { Микрофон: root.need('externalAudio').start, 'Аудиовходы пульта': root.need('audioInputs').start }
  for (const [name, start] of Object.entries(starts))
    start().catch((error: unknown) => {
      const text = userFacingError(error)
      const message = text.startsWith(name) ? text : `${name}: ${text}`
      reportRuntimeError(document, { source: 'audioGraph', message, isReadable: true })
    })
}

export const settingsSection: PageSection = {
  name: 'settings',
  steps: {
    41: buildPanel,
    42: buildExternalAudio,
    43: buildConference,
    44: buildInputs,
    45: buildMatrix,
    46: attachSources,
    87: startDevices,
  },
}
