import type { PageSound } from '#platform/sound/page-sound.ts'
import type { EarlyDevice, EarlyRoad } from './early-roads.ts'
import type { PageRoads } from './page-roads.ts'

/** Milliseconds in which everything in store has been heard. */
export const STORE = 300

/** The way of one song: a lane on which its sound leaves the page, and roads from there to devices. Nothing when all lanes are taken. */
export function openSongWay(mixer: AudioContext, sound: PageSound, roads: PageRoads) {
  const lane = sound.openLeavingLane()
  if (!lane) return undefined
  const { memory } = sound
  const { place } = lane
  /** Open already, for whoever asks next. */
  const ahead = new Map<EarlyDevice, EarlyRoad>()
  let leave = () => {}

  function closeAhead(device: EarlyDevice): void {
    ahead.get(device)?.close()
    ahead.delete(device)
  }

  return {
    /** Each time another one: what is linked to the song has gains of its own. */
    roadTo(device: EarlyDevice): EarlyRoad {
      const road = ahead.get(device) ?? roads.openRoad(device, place)
      ahead.delete(device)
      return road
    },
    /** Opens what will be needed, and closes what will not. */
    prepare(devices: readonly EarlyDevice[]): void {
      for (const device of ahead.keys()) if (!devices.includes(device)) closeAhead(device)
      for (const device of devices) if (!ahead.has(device)) ahead.set(device, roads.openRoad(device, place))
    },
    enter(song: AudioNode): void {
      lane.begin()
      const entrance = new AudioWorkletNode(mixer, 'lyr-song', {
        channelCount: 2,
        channelCountMode: 'explicit',
        outputChannelCount: [1],
        processorOptions: { memory, place },
      })
      // Without a way to the output the mixer would not ask it for anything.
      song.connect(entrance).connect(mixer.destination)
      leave = () => {
        song.disconnect(entrance)
        setTimeout(() => entrance.disconnect(), STORE)
      }
    },
    /** What is in store is still heard. */
    close(): void {
      leave()
      setTimeout(() => {
        for (const device of ahead.keys()) closeAhead(device)
        lane.close()
      }, STORE)
    },
  }
}

export type SongWay = NonNullable<ReturnType<typeof openSongWay>>
