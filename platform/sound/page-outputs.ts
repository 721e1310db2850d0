import type { PageLink } from '../page/page-link.ts'
import { PICTURE_DELAY_CHANNEL, SOUND_OUTPUTS_CHANNEL, type SoundOutputsNews } from './sound-messages.ts'

export interface PageOutputs {
  /** The sound server is gone, with all that played on it; or it is back, and what is to be heard must begin anew. */
  onServer(listener: (state: 'lost' | 'returned') => void): () => void
  /**
   * Milliseconds from the moment when a film's picture is due to its light on the audience's display. Nothing as long as none has
   * been seen there.
   */
  pictureDelay(): number | undefined
}

const LOOK_MS = 250
const MOST_LOOKS = 40

/** Outputs are back in the browser's list a moment after the sound server. */
async function untilListed(): Promise<void> {
  for (let look = 0; look < MOST_LOOKS; ++look) {
    const devices = await navigator.mediaDevices.enumerateDevices()
    if (devices.some(({ kind }) => kind === 'audiooutput')) return
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
  }
}

/** Brings the news of the sound outputs to the page, in the browser's own way where it has one. */
export function followPageOutputs(link: PageLink): PageOutputs {
  const listeners = new Set<(state: 'lost' | 'returned') => void>()

  async function follow(news: SoundOutputsNews): Promise<void> {
    if (news === 'returned') await untilListed()
    if (news !== 'changed') for (const listener of [...listeners]) listener(news)
    if (news !== 'lost') navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  }
  link.on(SOUND_OUTPUTS_CHANNEL, (news) => void follow(news as SoundOutputsNews))
  let pictureDelay: number | undefined
  link.on(PICTURE_DELAY_CHANNEL, (delay) => (pictureDelay = Number(delay)))

  return {
    onServer(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    pictureDelay: () => pictureDelay,
  }
}
