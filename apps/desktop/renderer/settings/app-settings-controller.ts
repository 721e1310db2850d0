import type { OutputSettingsController } from '../output/output-settings-controller.ts'
import { createAudioSection, type AudioSectionOptions } from './audio-section.ts'
import { createCommercialSections, type CommercialPort } from './commercial-sections.ts'
import { createEventsSection, type ShownJournal } from './events-section.ts'
import { createGeneralSection, type LanguageSettings } from './general-section.ts'
import { createMidiSection } from './midi-section.ts'
import { createPlayerSection } from './player-section.ts'
import { createRecordSection, type RecordSettingsPort } from './record-section.ts'
import { createSamplerSection } from './sampler-section.ts'
import { createScreensSection } from './screens-section.ts'
import { createSettingsPanel, type SettingsPanelOptions } from './settings-panel.ts'
import { createStreamSection, type StreamSettingsPort } from './stream-section.ts'

export interface AppSettingsOptions extends SettingsPanelOptions, Pick<AudioSectionOptions, 'materialSolo' | 'outputEvents'> {
  /** Without them the interface has one language. */
  readonly languageSettings?: LanguageSettings | undefined
  readonly audioGraph: AudioSectionOptions['graph']
  readonly idFactory: () => string
  /** Into the language of the interface. */
  readonly translate: (text: string) => string
  /** Updates and support. */
  readonly commercial: CommercialPort
  /** What needs pictures that leave the operator's window is missing where none can. */
  readonly stream: StreamSettingsPort | undefined
  readonly record: RecordSettingsPort | undefined
  readonly outputSettings: Pick<OutputSettingsController, 'mount' | 'restoreMount'> | undefined
}

/** All settings of the studio in one panel. Whoever is built later than the panel is attached when he is there. */
export function createAppSettingsController(options: AppSettingsOptions) {
  const { document, languageSettings, audioGraph, stream, record, outputSettings } = options
  const panel = createSettingsPanel(options)
  const audio = createAudioSection({ ...options, graph: audioGraph, place: panel.placeOf('audio') })

  const events = createEventsSection(document, panel.placeOf('events'))
  let journal: ShownJournal | undefined
  const { updates, support } = createCommercialSections({
    document,
    commercial: options.commercial,
    places: { updates: panel.placeOf('updates'), support: panel.placeOf('support') },
    readJournal: () => journal?.snapshot() ?? [],
  })
  const midi = createMidiSection({ document, translate: options.translate, place: panel.placeOf('midi') })
  const player = createPlayerSection(document, panel.placeOf('player'))
  const sampler = createSamplerSection(document, panel.placeOf('sampler'))

  panel.add('general', createGeneralSection(document, languageSettings))
  panel.add('audio', audio.section)
  const recording = record && createRecordSection({ document, record, place: panel.placeOf('record') })
  const stopRecording = async () => recording?.stop()
  if (stream) panel.add('stream', createStreamSection({ ...options, stream, stopRecording, place: panel.placeOf('stream') }))
  if (recording) panel.add('record', recording.section)
  panel.add('midi', midi.section)
  panel.add('sampler', sampler.section)
  panel.add('player', player.section)
  panel.add('updates', updates)
  panel.add('support', support)
  panel.add('events', events.section)
  if (outputSettings) panel.add('screens', createScreensSection(document, outputSettings))

  const { open, close, activate, getActiveSection, mountStream, restoreMount, dispose } = panel
  const { attachAudioInputs, attachExternalAudio } = audio
  return Object.freeze({
    open,
    close,
    activate,
    getActiveSection,
    mountStream,
    restoreMount,
    attachAudioInputs,
    attachExternalAudio,
    attachDiagnostics(next: ShownJournal): void {
      journal = next
      events.attach(next)
    },
    attachMidi: midi.attach,
    getSelectedMidiIdentity: midi.selectedIdentity,
    attachPlayer: player.attachPlayer,
    attachSampler: sampler.attachSampler,
    dispose,
  })
}

export type AppSettingsController = ReturnType<typeof createAppSettingsController>
