import { hasComponent } from '#native/load-component.ts'
import { loadSoundOutputs } from '#native/sound-outputs/index.ts'
import { endProcessesOf, processFamily } from '../processes/process-table.ts'
import { raiseProcess } from '../processes/thread-priority.ts'
import { SOUND_OUTPUTS_CHANNEL, type SoundOutputsNews } from './sound-messages.ts'

/** The browser's own process for sound devices. It never finds a sound server again that was gone; a new one does. */
const AUDIO_SERVICE = '--utility-sub-type=audio.mojom.AudioService'

/**
 * Keeps the pages' sound on the outputs it was sent to, lets it go first however busy the machine is, and tells pages of outputs
 * that come and go: browsers hear of some kinds only.
 */
export function followSoundOutputs(tell: (channel: string, news: SoundOutputsNews) => void): void {
  if (!hasComponent('lyr_sound_outputs')) return
  loadSoundOutputs().follow((news, process) => {
    if (news === 'plays') {
      raiseProcess(process)
      return
    }
    if (news === 'returned') endProcessesOf(processFamily(), AUDIO_SERVICE)
    tell(SOUND_OUTPUTS_CHANNEL, news)
  })
}
