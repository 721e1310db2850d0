import type { PageSection } from '../page-root.ts'
import { bundlesSection } from './bundles.ts'
import { capturesSection } from './captures.ts'
import { chromeSection } from './chrome.ts'
import { clickerSection } from './clicker.ts'
import { commercialSection } from './commercial.ts'
import { compositionsSection } from './compositions.ts'
import { directionsSection } from './directions.ts'
import { documentsSection } from './documents.ts'
import { encoderSection } from './encoder.ts'
import { healthSection } from './health.ts'
import { imagesSection } from './images.ts'
import { interfaceLanguageSection } from './interface-language.ts'
import { lifecycleSection } from './lifecycle.ts'
import { outputsSection } from './outputs.ts'
import { mixerSection } from './mixer.ts'
import { midiSection } from './midi.ts'
import { overlaysSection } from './overlays.ts'
import { permissionsSection } from './permissions.ts'
import { materialSettingsSection } from './material-settings.ts'
import { materialsSection } from './materials.ts'
import { playerSection } from './player.ts'
import { preferencesSection } from './preferences.ts'
import { processAudioSection } from './process-audio.ts'
import { projectSection } from './project.ts'
import { presentationsSection } from './presentations.ts'
import { queueSection } from './queue.ts'
import { recordingsSection } from './recordings.ts'
import { samplerSection } from './sampler.ts'
import { scenesSection } from './scenes.ts'
import { settingsSection } from './settings.ts'
import { streamsSection } from './streams.ts'
import { videosSection } from './videos.ts'

/** Every domain's share of the page. A new domain is a new file and a line here. */
export const PAGE_SECTIONS: readonly PageSection[] = [
  chromeSection,
  preferencesSection,
  projectSection,
  directionsSection,
  materialsSection,
  materialSettingsSection,
  imagesSection,
  documentsSection,
  presentationsSection,
  videosSection,
  scenesSection,
  queueSection,
  capturesSection,
  compositionsSection,
  bundlesSection,
  lifecycleSection,
  outputsSection,
  mixerSection,
  processAudioSection,
  encoderSection,
  permissionsSection,
  overlaysSection,
  playerSection,
  samplerSection,
  streamsSection,
  recordingsSection,
  settingsSection,
  healthSection,
  midiSection,
  clickerSection,
  commercialSection,
  interfaceLanguageSection,
]
