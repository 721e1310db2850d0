import { isText } from '#contracts/core/shape.ts'
import { findPageFile } from '../frames/find-page-file.ts'
import { processFamily } from '../processes/process-table.ts'
import { raisePageSound } from '../processes/thread-priority.ts'
import type { Channels } from '../shell.ts'
import { SOUND_FILE_CHANNEL } from './sound-messages.ts'

/** Tells pages where their files for sound lie, so that they can tell whoever sends it. */
export function answerSoundFiles(channels: Pick<Channels, 'handle'>): void {
  channels.handle(SOUND_FILE_CHANNEL, async ({ page }, mark) => {
    const path = isText(mark) ? await findPageFile(page.storageFolder(), mark) : undefined
    if (path === undefined) throw new Error('The sound file of the page is missing.')
    // The page asks as soon as its worker for sound runs.
    raisePageSound(processFamily())
    return path
  })
}
