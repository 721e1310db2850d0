import type { MainSection } from '../root.ts'
import { audioMaterialsSection } from './audio-materials.ts'
import { browsersSection } from './browsers.ts'
import { bundlesSection } from './bundles.ts'
import { capturesSection } from './captures.ts'
import { clickerSection } from './clicker.ts'
import { commercialSection } from './commercial.ts'
import { decksSection } from './decks.ts'
import { documentsSection } from './documents.ts'
import { encodersSection } from './encoders.ts'
import { framesSection } from './frames.ts'
import { hardwareAudioSection } from './hardware-audio.ts'
import { healthSection } from './health.ts'
import { imagesSection } from './images.ts'
import { interfaceLanguageSection } from './interface-language.ts'
import { liveShowsSection } from './live-shows.ts'
import { materialSettingsSection } from './material-settings.ts'
import { mediaAddressesSection } from './media-addresses.ts'
import { outputsSection } from './outputs.ts'
import { overlaysSection } from './overlays.ts'
import { playerFilesSection } from './player-files.ts'
import { permissionsSection } from './permissions.ts'
import { presentationsSection } from './presentations.ts'
import { processAudioSection } from './process-audio.ts'
import { programViewsSection } from './program-views.ts'
import { programSection } from './program.ts'
import { projectShellSection } from './project-shell.ts'
import { projectSection } from './project.ts'
import { recordingsSection } from './recordings.ts'
import { scenesSection } from './scenes.ts'
import { shortagesSection } from './shortages.ts'
import { stillsSection } from './stills.ts'
import { streamSceneSection } from './stream-scene.ts'
import { streamsSection } from './streams.ts'
import { videosSection } from './videos.ts'
import { windowSection } from './window.ts'

/** Every domain's share of the plan. A new domain is a new file and a line here. */
export const SECTIONS: readonly MainSection[] = [
  projectSection,
  projectShellSection,
  permissionsSection,
  scenesSection,
  outputsSection,
  programSection,
  stillsSection,
  programViewsSection,
  materialSettingsSection,
  overlaysSection,
  processAudioSection,
  hardwareAudioSection,
  videosSection,
  audioMaterialsSection,
  playerFilesSection,
  imagesSection,
  documentsSection,
  presentationsSection,
  decksSection,
  liveShowsSection,
  capturesSection,
  browsersSection,
  framesSection,
  mediaAddressesSection,
  streamSceneSection,
  streamsSection,
  recordingsSection,
  encodersSection,
  bundlesSection,
  windowSection,
  healthSection,
  clickerSection,
  commercialSection,
  interfaceLanguageSection,
  shortagesSection,
]
