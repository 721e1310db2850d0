import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import type { OutputName, RoadNews, RoadOrder } from '#contracts/audio/sound-road.ts'
import type { ProcessSounds } from '#ports/audio/process-audio.ts'

export type RoadSounds = Required<Pick<ProcessSounds, 'openRoad' | 'roadPlays' | 'setRoadGain' | 'closeRoad' | 'setPictureDelay'>>

export const hasRoads = (sounds: ProcessSounds): sounds is ProcessSounds & RoadSounds => sounds.openRoad !== undefined

const LOOK_MS = 100
/** Until a road is tried again that did not open, or has ended. */
const AGAIN_MS = 1000

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Keeps the roads of a film, or of a page's songs, to the devices on which the page wants to hear them. */
export function createSoundRoads(sounds: RoadSounds, sourceId: string, say: (news: RoadNews) => void) {
  const open = new Set<string>()

  /** As long as it goes well. */
  async function play(road: string, { title, twin }: OutputName, source: string | SoundPlace): Promise<void> {
    await sounds.openRoad(road, source, title, twin)
    if (!open.has(road)) return
    say({ type: 'road', road, plays: true })
    while (open.has(road) && sounds.roadPlays(road)) await pause(LOOK_MS)
    if (open.has(road)) say({ type: 'road', road, plays: false })
  }

  async function keep({ road, output, place }: Extract<RoadOrder, { type: 'road-open' }>): Promise<void> {
    while (open.has(road)) {
      try {
        await play(road, output, place ?? sourceId)
      } catch (error) {
        // What other programs play is never there early.
        if (errorCode(error) === 'SOUND_HAS_NO_TIMES') return
      }
      if (open.has(road)) await pause(AGAIN_MS)
    }
  }

  function close(road: string): void {
    if (open.delete(road)) sounds.closeRoad(road)
  }

  return {
    take(order: RoadOrder): void {
      if (order.type === 'picture-delay') sounds.setPictureDelay(order.milliseconds)
      else if (order.type === 'road-close') close(order.road)
      else if (order.type === 'road-gain') {
        if (open.has(order.road)) sounds.setRoadGain(order.road, order.gain, order.milliseconds, order.after)
      } else if (!open.has(order.road)) {
        open.add(order.road)
        void keep(order)
      }
    },
    closeAll: (): void => [...open].forEach(close),
  }
}

export type SoundRoads = ReturnType<typeof createSoundRoads>
