import { isRoadNews, SONG_DELAY, SONG_LATER } from '#contracts/audio/sound-road.ts'
import type { PageSound } from '#platform/sound/page-sound.ts'
import type { EarlyDevice, EarlyRoad, EarlySound, TellEarly } from './early-roads.ts'
import { loadProcessor } from './graph-modules.ts'
import { createPageRoads } from './page-roads.ts'
import { openSongWay, type SongWay, STORE } from './song-way.ts'

export interface EarlySongsOptions {
  readonly mixer: AudioContext
  readonly openSound: () => Promise<PageSound>
  /** To the process that plays songs, until that ends. */
  readonly openPort: () => Promise<MessagePort>
}

/** Milliseconds until the process that plays songs is looked for again: one that has ended, or one that nobody could start. */
const AGAIN = 1000
const MUCH_LATER = 10_000
/** No timer and no message is later than that. */
const MARGIN = 30
/** A mixer that stands still while a song is paused brings its last moment so much later. A song that goes on waits for nothing. */
const LAST_MOMENT = 1000

/** Where there is none, a song is heard the live way. */
const NO_ROAD: EarlyRoad = { follow() {}, set() {}, setAudible() {}, close() {} }

/**
 * A song is heard later by its road than by the live way. So it takes the road only from a pause on, and one that plays when the road
 * comes back stays where it is. Without an element it changes over at any time. `taken`: the roads that the song takes; what joins it
 * on its way goes along, or each moment would be heard twice.
 */
function followInPauses(
  road: EarlyRoad,
  tell: TellEarly,
  taken: Set<EarlyRoad>,
  element: HTMLMediaElement | undefined,
  signal: AbortSignal,
): void {
  let plays = false
  let isNew = true

  function take(on: boolean): void {
    if (on) taken.add(road)
    else taken.delete(road)
    tell(on, true)
  }
  road.follow((on) => {
    plays = on
    take(on && (!element || element.paused || (isNew && taken.size > 0)))
    if (on) isNew = false
  })
  element?.addEventListener('pause', () => take(plays), { signal })
  // What was in store before the pause is not to be heard now.
  element?.addEventListener('playing', () => take(taken.has(road)), { signal })
}

/** Has the sound of files that the page plays by itself played on devices by the process that plays films there. */
export function createEarlySongs({ mixer, openSound, openPort }: EarlySongsOptions) {
  let sound: PageSound | undefined
  let port: MessagePort | undefined
  let devices: readonly EarlyDevice[] = []
  /** Ready for the next song: its devices play by the time it begins. */
  let spare: SongWay | undefined
  const roads = createPageRoads((order) => port?.postMessage(order))

  async function connect(): Promise<void> {
    try {
      port = await openPort()
      port.onmessage = ({ data }: MessageEvent<unknown>) => {
        if (isRoadNews(data)) roads.hear(data)
      }
      port.addEventListener('close', () => {
        port = undefined
        roads.lose()
        setTimeout(() => void connect(), AGAIN)
      })
      roads.openAgain()
      prepareSpare()
    } catch {
      setTimeout(() => void connect(), MUCH_LATER)
    }
  }
  Promise.all([openSound(), loadProcessor(mixer, 'song')]).then(
    ([opened]) => {
      sound = opened
      void connect()
    },
    () => undefined,
  )

  const openWay = () => sound && openSongWay(mixer, sound, roads)

  function prepareSpare(): void {
    if (!port || devices.length === 0) return
    spare ??= openWay()
    spare?.prepare(devices)
  }

  function enterWay(song: AudioNode): SongWay | undefined {
    const way = spare ?? openWay()
    spare = undefined
    // What the song itself needs goes first.
    setTimeout(prepareSpare, STORE)
    way?.enter(song)
    return way
  }

  return {
    /** Those on which songs may be played from now on. */
    setDevices(next: readonly EarlyDevice[]): void {
      devices = next
      prepareSpare()
    },
    /** `song`: as it is before all gains. `element`: what plays it, if anything but the graph does. */
    open(song: AudioNode, element?: HTMLMediaElement): EarlySound {
      let way: SongWay | undefined
      let users = 0
      const taken = new Set<EarlyRoad>()

      return {
        later: SONG_LATER / 1000,
        openRoad(device) {
          const own = (way ??= enterWay(song))
          if (!own) return NO_ROAD
          ++users
          const road = own.roadTo(device)
          const listening = new AbortController()

          return {
            ...road,
            follow: (tell) => followInPauses(road, tell, taken, element, listening.signal),
            // After a pause nothing of what was in store is heard, but the song from its first moment on.
            setAudible: (on) => road.setAudible(on, on ? SONG_DELAY + (element?.paused ? LAST_MOMENT : -MARGIN) : 0),
            close() {
              listening.abort()
              taken.delete(road)
              road.follow(() => undefined)
              setTimeout(road.close, STORE)
              if (--users > 0) return
              own.close()
              way = undefined
            },
          }
        },
      }
    },
  }
}

export type EarlySongs = ReturnType<typeof createEarlySongs>
