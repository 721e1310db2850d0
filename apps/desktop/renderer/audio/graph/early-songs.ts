import { isRoadNews, type RoadOrder, SONG_DELAY } from '#contracts/audio/sound-road.ts'
import type { PageSound } from '#platform/sound/page-sound.ts'
import { createFilmRoads } from '../film-roads.ts'
import type { EarlyEnd, EarlyRoad, EarlySound } from './early-roads.ts'
import { loadProcessor } from './graph-modules.ts'

export interface EarlySongsOptions {
  readonly mixer: AudioContext
  readonly openSound: () => Promise<PageSound>
  /** To the process that plays songs, until that ends. */
  readonly openPort: () => Promise<MessagePort>
}

/** Milliseconds in which everything in store has been heard. */
const STORE = 300
/** Until the process that plays songs is looked for again: one that has ended, or one that nobody could start. */
const AGAIN = 1000
const MUCH_LATER = 10_000
/** No timer and no message is later than that, and nobody lets a song go on so soon after its pause. */
const MARGIN = 30

interface WayRoad {
  readonly road: EarlyRoad
  plays: boolean
  follow: () => void
}

/** Has the sound of files that the page plays by itself played on devices by the process that plays films there. */
export function createEarlySongs({ mixer, openSound, openPort }: EarlySongsOptions) {
  let sound: PageSound | undefined
  let port: MessagePort | undefined
  let ends: readonly EarlyEnd[] = []
  /** Ready for the next song: its devices play by the time it begins. */
  let spare: ReturnType<typeof openWay>
  const roads = createFilmRoads((order: RoadOrder) => port?.postMessage(order))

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
      prepare()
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

  /** For one song to all devices. */
  function openWay() {
    const lane = sound?.openLeavingLane()
    if (!sound || !lane) return undefined
    const { place } = lane
    const { memory } = sound
    let leave = () => {}
    const opened = new Map<EarlyEnd, WayRoad>()

    function roadTo(end: EarlyEnd): WayRoad {
      const known = opened.get(end)
      if (known) return known
      const tell = (plays: boolean) => {
        one.plays = plays
        one.follow()
      }
      const one: WayRoad = { road: roads.openRoad(end, tell, place), plays: false, follow() {} }
      opened.set(end, one)
      return one
    }
    function closeRoad(end: EarlyEnd): void {
      opened.get(end)?.road.close()
      opened.delete(end)
    }
    return {
      enter(output: AudioNode): void {
        lane.begin()
        const entrance = new AudioWorkletNode(mixer, 'lyr-song', {
          channelCount: 2,
          channelCountMode: 'explicit',
          outputChannelCount: [1],
          processorOptions: { memory, place },
        })
        // Without a way to the output the mixer would not ask it for anything.
        output.connect(entrance).connect(mixer.destination)
        leave = () => {
          output.disconnect(entrance)
          setTimeout(() => entrance.disconnect(), STORE)
        }
      },
      roadTo,
      closeRoad,
      prepare(): void {
        for (const end of opened.keys()) if (!ends.includes(end)) closeRoad(end)
        ends.forEach(roadTo)
      },
      /** What is in store is still heard. */
      close(): void {
        leave()
        setTimeout(() => {
          for (const end of opened.keys()) closeRoad(end)
          lane.close()
        }, STORE)
      },
    }
  }

  function prepare(): void {
    if (!port || ends.length === 0) return
    spare ??= openWay()
    spare?.prepare()
  }

  return {
    /** The devices on which songs may be played from now on. */
    setEnds(next: readonly EarlyEnd[]): void {
      ends = next
      prepare()
    },
    /** `output`: the song as it is before all gains. `element`: what plays it, if anything but the graph does. */
    open(output: AudioNode, element?: HTMLMediaElement): EarlySound {
      let way: ReturnType<typeof openWay>
      let users = 0

      function enter() {
        const taken = spare ?? openWay()
        spare = undefined
        // What the song itself needs goes first.
        setTimeout(prepare, STORE)
        taken?.enter(output)
        return taken
      }
      return {
        openRoad(end, tell) {
          const own = (way ??= enter())
          // Then it is heard the live way.
          if (!own) return { set() {}, place() {}, open() {}, close() {} }
          ++users
          const to = own.roadTo(end)
          const listening = new AbortController()
          const { signal } = listening
          // Here it is heard later than by the other way, so a change waits for a pause.
          let isOurs = false
          const take = () => tell(to.plays && isOurs, true)
          const pause = () => {
            isOurs = true
            take()
          }
          to.follow = () => {
            isOurs = !element || element.paused
            take()
          }
          element?.addEventListener('pause', pause, { signal })
          element?.addEventListener('playing', take, { signal })
          if (to.plays) queueMicrotask(() => signal.aborted || to.follow())

          return {
            ...to.road,
            // After a pause nothing of what was in store is heard, but the song from its first moment on.
            open: (on) => to.road.open(on, on ? SONG_DELAY + (element?.paused ? MARGIN : -MARGIN) : 0),
            close() {
              listening.abort()
              to.follow = () => undefined
              if (--users > 0) {
                setTimeout(own.closeRoad, STORE, end)
                return
              }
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
