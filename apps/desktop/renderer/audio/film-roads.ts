import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import type { OutputName, RoadNews, RoadOrder } from '#contracts/audio/sound-road.ts'
import type { EarlyEnd, EarlyRoad, TellEarly } from './graph/early-roads.ts'

interface Road {
  readonly output: OutputName
  readonly place?: SoundPlace | undefined
  readonly tell: TellEarly
}

/** Milliseconds. */
const FADE = 15
const LOOK = 1000
/** So little nobody sees. */
const LEAST_CHANGE = 1

/**
 * The ways of a film, or of the page's songs, to the devices. They are played there by another process, which keeps much in store
 * and writes anew what lies there when the sound or its level changes.
 */
export function createFilmRoads(say: (order: RoadOrder) => void, pictureDelay?: () => number) {
  const roads = new Map<string, Road>()
  let toldDelay = -Infinity
  let timer: ReturnType<typeof setInterval> | undefined

  function tellDelay(): void {
    const milliseconds = pictureDelay?.()
    if (milliseconds === undefined || Math.abs(milliseconds - toldDelay) < LEAST_CHANGE) return
    toldDelay = milliseconds
    say({ type: 'picture-delay', milliseconds })
  }

  function openRoad({ output }: EarlyEnd, tell: TellEarly, place?: SoundPlace): EarlyRoad {
    const road = crypto.randomUUID()
    let level = 0
    let isOpen = false
    /** When it may be heard, by the page's clock. */
    let begin = 0

    timer ??= pictureDelay && setInterval(tellDelay, LOOK)
    tellDelay()
    roads.set(road, { output, tell, place })
    say({ type: 'road-open', road, output, ...(place && { place }) })

    function tellGain(milliseconds: number): void {
      const after = Math.max(0, begin - performance.now())
      if (roads.has(road)) say({ type: 'road-gain', road, gain: isOpen ? level : 0, milliseconds, after })
    }
    function set(next: number, milliseconds = 0): void {
      if (next === level) return
      level = next
      if (isOpen) tellGain(milliseconds)
    }
    return {
      set,
      place: set,
      open(on, after) {
        isOpen = on
        begin = performance.now() + after
        tellGain(FADE)
      },
      close() {
        if (roads.delete(road)) say({ type: 'road-close', road })
      },
    }
  }

  return {
    openRoad,
    /** Somebody else listens now, who knows of nothing. */
    openAgain(): void {
      toldDelay = -Infinity
      if (roads.size > 0) tellDelay()
      for (const [road, { output, place }] of roads) say({ type: 'road-open', road, output, ...(place && { place }) })
    },
    /** Nobody listens any more. */
    lose: (): void => roads.forEach(({ tell }) => tell(false)),
    hear: ({ road, plays }: RoadNews): void => roads.get(road)?.tell(plays),
    dispose: (): void => clearInterval(timer),
  }
}
